#include "Wording.h"

#include <map>

namespace {

// Spoken forms, and the words that they stand for. Typed, they may lack their apostrophe.
const std::pair<QString, QString> contractions[] = {{"don't", "do not"}, {"doesn't", "does not"},
    {"didn't", "did not"}, {"isn't", "is not"}, {"aren't", "are not"}, {"wasn't", "was not"},
    {"haven't", "have not"}, {"hasn't", "has not"}, {"can't", "can not"}, {"won't", "will not"},
    {"couldn't", "could not"}, {"shouldn't", "should not"}, {"wouldn't", "would not"},
    {"i'm", "i am"}, {"i've", "i have"}, {"i'd", "i would"}, {"i'll", "i will"},
    {"we're", "we are"}, {"we've", "we have"}, {"it's", "it is"}, {"that's", "that is"},
    {"what's", "what is"}, {"where's", "where is"}, {"there's", "there is"}, {"how's", "how is"},
    {"let's", "let us"}};
// Other ways to write a word. "were" is no "we're" without its apostrophe.
const std::map<QString, QString> spellings = {{"cannot", "can not"}, {"wanna", "want to"},
    {"gonna", "going to"}, {"gotta", "have to"}, {"gimme", "give me"}, {"ok", "okay"},
    {"todo", "to do"}, {"todos", "to do list"}, {"1", "one"}, {"2", "two"}, {"3", "three"},
    {"30", "thirty"}, {"u", "you"}, {"pls", "please"}, {"vs", "versus"}, {"one's", "one is"},
    {"step's", "step is"}, {"bit's", "bit is"}, {"part's", "part is"}, {"task's", "task is"},
    {"plan's", "plan is"}, {"who's", "who is"}, {"something's", "something is"},
    {"everything's", "everything is"}, {"nothing's", "nothing is"}, {"what'd", "what did"},
    {"alright", "all right"}, {"dos", "do list"}, {"were", "were"}};

const QStringList idleWords{"a", "an", "the", "some", "please", "just", "really", "actually",
    "kindly", "quickly", "exactly", "even", "very", "already", "finally", "basically", "totally",
    "honestly", "uh", "um"};

const QString holdingBack =
    "(?:not|no|never|nobody|nothing|nowhere|none|neither|\\S+n't|when|if|unless|until|later|"
    "someday|almost|nearly|forget|cancel) ";
const QString freeWord = "(?:(?!" + holdingBack + ")\\S+ )";
// "The plan is fine" names no project.
const QString namingWord =
    "(?:(?:that|which|who) (?:is|are) |(?!(?:is|are|was|were|shows|says) )" + freeWord + ")";
// What is looked up or asked about may hold any word, as long as the request isn't taken back.
const QString askedWord = "(?:(?!(?:do not|no wait|never mind|forget it|later) )\\S+ )";
// Nobody wants a plan for these.
const QString noProject =
    "(?!(?:it|this|that|you|him|her|them|sure|over|again|now|up|down|with|call|phone call|coffee|"
    "tea|lunch|dinner|breakfast|sandwich|break|more|one thing|door|window|decision|mess|mistake|"
    "note|to (?:bed|sleep|go|leave|my|get)) )";

// "The dog wants to go out" and "Dinner's ready", but not "A robot that wants to go out", "My boss
// wants a report" or "A book my son would like"
const QString noSentence =
    "(?!\\S+ (?:(?!(?:my|our|his|her|their|i|you|he|she|we|they) )\\S+ ){0,2}(?<!that |which |"
    "who )(?:has|had|want(?:s|ed)? (?:to(?! {venture})|you|me|it|something)|needs to|seems|sounds|"
    "smells|tastes|looks|goes|went|comes|came|got|took|says|said|told|does|did|could|would|should|"
    "must|might) )(?!(?:\\S+ ){0,2}\\S+'s (?:(?:ready|here|home|back|late|dead|coming|calling|"
    "crying|ringing) $|getting |at door |on (?:phone|line|way|his|her) ))";

const QString undoing =
    "(?:stop|quit|end|delete|remove|hide|close|pause|skip|keep|leave|drop|avoid|ignore|undo|fewer|"
    "less|without|talk|discuss|abandon|give up|postpone|pass|eat|follow|stick|finish|thank|"
    "thanks) ";

// A word that may describe a thing: "a study plan", but not "do you like the plan".
const QString describingWord =
    "(?:(?!(?:i|you|we|he|she|they|it|to|from) |" + undoing + ")" + freeWord + ")";

// What may stand before and behind any request.
const QString openingWord =
    "(?:okay|all right|so|well|now|then|oh|hey|hi|hello|yes|yeah|yep|great|good|cool|perfect|nice|"
    "right|hmm|sorry|thanks|thank you|today|first|quillfern|i think|i guess|i believe|looks like|"
    "yup|sure|awesome|excellent|fine|anyway|also|but|huh|wait|hang on|hold on|wow|interesting|"
    "wonderful|got it|sounds good|ugh|oops|listen|excuse me|by way|quick question|do me favor and|"
    "go ahead and) ";
const QString opening = "(?:and )?(?:" + openingWord + ")*";
const QString closing =
    "(?:(?:now|right now|for now|then|again|here|too|for me|for us|thanks|thank you|okay|though|"
    "at all|successfully|instead|as well|at last|real quick|right away|for (?:bit|moment|while|"
    "second)|at moment|if you (?:can|could|would|do not mind)|if possible|(?:will|would|can|"
    "could) you|quillfern) )*";

struct List {
    QString pattern;
    QString expression = {}; // of an open list: all that it stands for. A group is the subject.
};

// Each is the name of a list, and all that the list says is read as these words.
const QString plainForms[] = {"can you", "i want to", "i do not know"};

const std::map<QString, List> lists = {
    {"can you",
        {"(could you (maybe|perhaps|possibly)|(can|would) you (maybe|perhaps|possibly)|(maybe|"
         "perhaps) you (can|could)|(i was wondering|i wonder|i am wondering|see|it would (help|"
         "be (great|nice|good|helpful))|i would (like|love|appreciate) it) if (you|we) (could|can)|"
         "(do you think|(is there|) any (chance|way)|i was hoping) (you|we) (could|can)|"
         "(would you be|are you) able to|(is it|would it be) possible to|why do not (you|we)|"
         "how about (you|we)|feel free to)",
            "can you "}},
    {"i want to",
        {"(i (am (keen|eager|determined|aiming)|have (been (meaning|wanting|planning)|"
         "always wanted)|was (hoping|planning)|aim) to|i (think|guess) i want to)",
            "i want to "}},
    {"i do not know",
        {"(i do not know|i (have|have got) no (idea|clue)|i am not (sure|sure|quite sure|certain)|"
         "i am unsure|i (do not|can not) remember|i do not have a clue)",
            "i do not know "}},
    {"please",
        {"(||||||please|can you|can you|could you|(would you|will you|{can you}|{can you}|"
         "i want you to|i need you to|i would like you to|you can|go ahead and|can we|could we|"
         "shall we|let us|let us|help me|can you help me|(it is|) time to))"}},
    {"let us",
        {"({please}|{please}|{please}|{please}|(i want to|i would like to|i need to|can i))"}},
    {"i want",
        {"(i want|i need|i would like|(we need|we want|i would love|i could use|can i have|"
         "can i get|could i have|could i get|may i have|how about|i (want|would like|would love|"
         "need) to (have|see|get)|let me (see|have)|can i see|let us (see|have)|(i|"
         "we) could do with|i would prefer|(it is|) time for))"}},
    {"i mean to",
        {"(i want to|i want to|i would like to|i need to|let us|{please} help me (to||)|(i have to|"
         "i have got to|i would love to|i am (going|trying|planning|hoping|about|looking) to|"
         "i (plan|hope|intend|have decided) to|we (want|need|have|would like|are going) to|"
         "my (goal|aim|dream) is to|i must|can we|we should|{i want to}|(i am|we are) (ready|"
         "planning) to|it is time to|{please} help me (figure|work) out how to))"}},
    {"show",
        {"({please} (show me|show me|give me|show|(tell me|get me|give|display|open|bring up|"
         "pull up|put up|bring back|offer me|offer|find me|pop up|point me to|send me|fetch))|"
         "{i want})"}},
    {"make",
        {"{let us} (make|make|make me|create|(write|write me|draw up|draft|build|build me|prepare|"
         "set up|put together|come up with|work out|map out|lay out|sketch|outline|generate|start|"
         "write down|write up|do|design|develop|devise|figure out|draw me up))"}},
    {"the", {"(the|the|the|this|my|that|(these|those|our|your|all the|all these))"}},
    {"plan",
        {"(plan|plan|plan|steps|(list|checklist|check list|to do list|task list|tasks|roadmap|"
         "list of (steps|tasks)))"}},
    {"guide",
        {"(guide|guide|guide|card|(tutorial|instructions|walkthrough|walk through|how to|manual|"
         "tutorials|guides|directions|(guide|help|instruction) card))"}},
    {"chips",
        {"(chips|chips|suggestions|suggestions|options|(ideas|choices|tips|hints|actions|"
         "quick actions|buttons|recommendations|inspiration|advice|alternatives|(suggestion|hint|"
         "tip|prompts|shortcuts|quick (replies|options|picks)|(suggestion|action) (chips|buttons)|"
         "suggested (actions|replies))))"}},
    {"hide",
        {"{let us} (hide|hide|hide|close|remove|clear|(dismiss|get rid of|put away|take away|"
         "take down|turn off|switch off|minimize|collapse|stop showing|stop showing me|drop|lose|"
         "(shut|exit|ditch|disable|clear away|close (out|down)|fold (up|away)|tuck away|take off|"
         "away with|stop (displaying|giving me|offering))))"}},
    {"panel", {"(||||||||(panel|window|card|view|thing|box))"}},
    {"from sight",
        {"((from|off) {the} (bar|screen)|from (view|sight)|out of (sight|here|(the|my) (way|sight|"
         "face)))"}},
    {"be gone",
        {"({hide} (it|them|that)|{please} (put|take|make|get|turn) (it|them) {away}|(it|"
         "they) can go)"}},
    {"away",
        {"(away|away|down|off|{from sight}|{from sight}|disappear|go away|(vanish|aside|gone|"
         "hidden|closed|removed))"}},
    {"step", {"(step|step|step|task|one|part|(item|bit|thing|point|move))"}},
    {"this step",
        {"(this|that|it|this {step}|that {step}|the (|||first|second|current|last|next) step|(the|"
         "my) (|first|current|last) (task|item|part)|step (one|two|three)|(the|that) (first|"
         "last) (one|thing|bit))"}},
    {"done", {"(done|done|done|finished|finished|(complete|completed))"}},
    {"dealt with",
        {"({done}|{done}|taken care of|sorted|(handled|sorted out|(ticked|checked|crossed) off|"
         "out of the way|all set|wrapped up|over with|dealt with|in the bag|done and (dusted|done)|"
         "behind me|accomplished))"}},
    {"smaller",
        {"(simpler|easier|smaller|(shorter|more detailed|more manageable|less complicated|"
         "less complex|more granular|finer|simple|easy|small|little|tiny|baby|bite (size|sized)|"
         "granular|manageable|detailed|doable|digestible|less (overwhelming|daunting|difficult|"
         "hard)))"}},
    {"pieces",
        {"(steps|steps|pieces|parts|tasks|(bits|chunks|ones|substeps|subtasks|sub (steps|tasks)|"
         "stages))"}},
    {"too big",
        {"(big|hard|complicated|complex|difficult|large|(vague|broad|long|huge|much|ambitious|"
         "general|high level|overwhelming|daunting))"}},
    {"screen", {"(screen|screen|screen|page|window|(display|monitor|desktop|terminal|tab))"}},
    {"shown",
        {"({screen}|error|error|message|error message|code|(warning|dialog|pop up|popup|text|"
         "output|log|bug|problem|issue|mistake|document|file|line|alert|notification|exception|"
         "errors|box|form|email|article|(warnings|stack trace|crash|console|paragraph|function|"
         "site)))"}},
    // "Claude Code" is a name.
    {"code", {"code", "(?<=my |this |that |the )code "}},
    {"machine",
        {"(this|it|this|that|(my|the|this) (code|program|app|page|build|script|test|tests|command|"
         "site|website|server|computer|payment|login|file|download|button|link|thing|install|"
         "function|query|printer|browser|update|upload|form))"}},
    {"fails",
        {"((is|are|does|do|did|will) not (work|working|load|loading|compile|compiling|run|running|"
         "start|starting|open|opening|build|save|connect|install|pass|passing|responding|(do|"
         "doing) (anything|what {more})|look right|let me {more})|(is|are|looks|seems|"
         "went) (broken|failing|stuck|frozen|crashing|off|weird|acting (up|weird|strange))|(keeps|"
         "keep) (crashing|failing|freezing|breaking)|crashed|crashes|failed|fails|broke|froze|"
         "stopped working)"}},
    {"error",
        {"(error|error|error message|(warning|exception|bug|errors|(weird|strange|odd) message|"
         "pop up|popup|dialog|alert))"}},
    {"web", {"(the web|the web|the internet|online|on line|google|on the web|on the internet)"}},
    {"for",
        {"(for {subject}|for {subject}|to {goal}|(on|about|of|to|(around|regarding)) {subject}|"
         "on how to {goal})"}},
    {"venture",
        {"(build|make|write|create|start|learn|(design|redesign|develop|launch|publish|record|"
         "produce|organize|organise|prepare|prepare for|set up|put together|work on|"
         "get started with|get started on|renovate|study|study for|train for|improve|get better at|"
         "become|automate|rebuild|master|host|found|compose|paint|apply for|practice|grow|open|"
         "get going on|get going with|begin|code|program|sell|teach myself|redo|arrange|throw|"
         "(get (into|ready for|organized for|good at)|take up|tackle|fix up|declutter|remodel|"
         "redecorate|restore|revamp|refactor|migrate|implement|deploy|pay off|save (up|) for|edit|"
         "film|shoot|plant|reorganize|overhaul|establish|brush up on|revise for|move to)))"}},

    {"deed",
        {"(learn {skill}|(build|make|write|start|create) {thing}|(build|make|write|start|"
         "create) {thing}|(design|publish|set up|prepare|record|organize|work on|launch) {thing}|"
         "(run a marathon|get fit|save money|find a job|lose weight|clean the house|install linux|"
         "set up claude code))",
            "((?:{venture}" + noProject + freeWord
                + "+|(?:run (?:half )?marathon|get fit|get in shape|save money|find (?:new )?job|"
                  "lose weight|move house|clean house|(?:switch|change) (?:careers?|jobs?)|"
                  "buy (?:house|home|car)|pass (?:\\S+ ){0,2}(?:exam|test)|install \\S+) "
                + freeWord + "*))"}},
    {"goal",
        {"({deed}|{deed}|{deed}|(read|write|exercise|walk|practice|draw|run) every day)",
            "(" + namingWord + "+)"}},
    {"subject", {"({thing}|{thing}|{thing}|{thing} {purpose}|{doing})", "(" + namingWord + "+)"}},
    // The answer to a question for one
    {"named",
        {"{thing}",
            "((?!" + openingWord
                + "|(?:i|you|he|she|it|we|they|there|what|why|how|who|where|when|which|is|are|was|"
                  "were|do|does|did|can|could|will|would|should|let|any|anything|something|"
                  "whatever|same|am|too|only|hardly|half|has|have (?:you|we|they)|\\S+'(?:re|ll|"
                  "ve)) )"
                + noSentence + noProject + "(?:" + namingWord + "){1,8})"}},
    {"project", {"{thing}", "(" + noProject + namingWord + "+)"}},
    {"doing",
        {"(learning {skill}|(building|making|writing|starting|setting up|organizing) {thing}|"
         "(running a marathon|getting fit|saving money|moving house|cleaning the house))",
            "(\\S+ing " + freeWord + "+)"}},
    {"matter", {"{query}", "(" + namingWord + "+)"}},
    {"query",
        {"({thing}|{topic}|the latest (news|{topic} news)|{topic} (books|tools|news)|the (price|"
         "history) of {topic}|the weather in {place}|(a good|the best|a cheap) (restaurant|hotel|"
         "laptop|phone|recipe|flight))",
            "(?!your )(" + askedWord + "+)"}},
    {"sort",
        {"(||||new|daily|thirty day|(fitness|writing|reading|running|coding|drawing))",
            "(?:new |my |our |another |daily |thirty days? |month long )*(" + describingWord
                + "{0,2}?)"}},
    {"kind of", {"(||||||new|simple|good|short)", "(?!this |that )" + describingWord + "{0,3}?"}},
    {"ask",
        {"((can|could|would|will) you|(can|could|shall|should) (we|i)|(i|we) (want|need|would like|"
         "would love|could use|could do with)|let us|how about|what about|help me)"}},
    {"order",
        {"({ask}|{verb} (me|us)|give|get|show|list|make|create|write|put|pull|bring|pop|lay|draw|"
         "set|suggest|offer|display|open|generate|come up with|outline|provide|share)"}},
    {"somehow", {"", "(?:(?!" + undoing + ")" + freeWord + "){0,5}?"}},
    {"verb",
        {"(give|get|make)",
            "(?!" + undoing + "|(?:i|you|he|she|it|we|they|the|do|for|\\S+[^s]s|\\S+ed) )"
                + freeWord}},
    {"question", {"(what|why|where|which|how|is|are|does|do (you|i)|can|could|any)"}},
    {"any deed",
        {"{deed}", "((?!(?:know|feel|look|do|say|get (?:there|home|to)) )" + freeWord + "{2,})"}},
    {"errand", {"({goal}|(call|ask|rehearse with) {people})", "(" + askedWord + "+)"}},
    // Only up to the words behind it: "trip" in "Back to the trip now"
    {"what", {"", "(" + freeWord + "+?)(?<!and |to |you |who )"}},
    {"some", {"({thing}|{topic})", freeWord + "+"}},
    {"more", {"", freeWord + "*"}},
    {"anything", {"", askedWord + "*"}},
    {"whatever", {"", "(?:\\S+ )*"}},

    // What the ear expects in the open lists
    {"thing",
        {"(a|a|my|my|our|the|a {kind}|my {kind}|) (blog|website|website|web site|home page|"
         "portfolio|landing page|video|clip|trailer|app|program|tool|product|startup|presentation|"
         "talk|speech|pitch|interview|job interview|job application|resume|course|exam|book|game|"
         "shop|online shop|newsletter|podcast|garden|kitchen|party|birthday party|wedding|trip|"
         "holiday|vacation|weekend|move|marathon|song|story|report|thesis|essay|budget|project|"
         "business|database|server|team meeting|meeting|workshop|dinner|house|room|photo album|"
         "diary)"}},
    {"kind",
        {"(new|small|little|big|simple|better|personal|short|long|first|next|own|product|travel|"
         "food|photo|company|weather|music|family|summer)"}},
    {"purpose",
        {"(about {topic}|for {people}|with {people}|in {place}|for the {time}|this {time}|"
         "next {time})"}},
    {"people",
        {"(my friends|my family|my company|my team|my mother|beginners|children|students|customers|"
         "our clients|the school)"}},
    {"place", {"(the garden|italy|spain|france|japan|london|paris|the mountains|the city)"}},
    {"time", {"(week|month|weekend|summer|year|winter|evening)"}},
    {"topic",
        {"(cooking|travel|music|gardening|photography|history|science|art|sports|food|books|"
         "animals|programming|computers|space|birds|bread|coffee|fitness|health|money|climate|"
         "movies)"}},
    {"skill",
        {"(spanish|english|french|german|italian|japanese|chinese|piano|guitar|the piano|"
         "the guitar|drawing|cooking|swimming|singing|dancing|programming|python|java|javascript|"
         "math|chess|photography|writing|to swim|to cook|to draw|to write|to code|to drive|to sing|"
         "to dance)"}},
};

// The alternatives in the brackets that open at the place, which moves to where they close.
QStringList alternativesAt(const QString& pattern, qsizetype& place)
{
    QStringList alternatives{""};
    for (int depth = 0; pattern.at(++place) != ')' || depth > 0;) {
        const QChar character = pattern[place];
        depth += (character == '(') - (character == ')');
        if (depth == 0 && character == '|')
            alternatives += "";
        else
            alternatives.last() += character;
    }
    return alternatives;
}

// Puts in the place of each word, list and bracket what the three functions make of it.
QString translated(const QString& pattern, const auto& word, const auto& list, const auto& choice)
{
    static const QRegularExpression wordEnd("[ ({]|$");
    QString result;
    for (qsizetype place = 0; place < pattern.size(); ++place) {
        const qsizetype start = place;
        if (pattern[place] == '(') {
            result += choice(alternativesAt(pattern, place));
        } else if (pattern[place] == '{') {
            place = pattern.indexOf('}', place);
            result += list(lists.at(pattern.mid(start + 1, place - start - 1)));
        } else if (pattern[place] != ' ') {
            place = pattern.indexOf(wordEnd, place) - 1;
            result += word(pattern.mid(start, place + 1 - start));
        }
    }
    return result;
}

QString expressionOf(const QString& pattern)
{
    return translated(
        pattern,
        [](const QString& word) -> QString {
            if (word == "the") return "(?:the )?";
            return idleWords.contains(word) ? QString() : word + ' ';
        },
        [](const List& list) {
            if (list.expression.isEmpty()) return expressionOf(list.pattern);
            return QString(list.expression)
                .replace("{venture}", expressionOf(lists.at("venture").pattern));
        },
        [](QStringList alternatives) -> QString {
            for (QString& alternative : alternatives) alternative = expressionOf(alternative);
            alternatives.removeDuplicates();
            return "(?:" + alternatives.join('|') + ")";
        });
}

QRegularExpression endingIn(const QString& pattern)
{
    return QRegularExpression("(?<!\\S)" + expressionOf(pattern) + "$");
}

QString sentenceOf(const QString& pattern, std::mt19937& random)
{
    return translated(
        pattern, [](const QString& word) -> QString { return word + ' '; },
        [&](const List& list) { return sentenceOf(list.pattern, random); },
        [&](const QStringList& alternatives) {
            // No distribution of the library: they differ from one to the next.
            return sentenceOf(alternatives[random() % std::size_t(alternatives.size())], random);
        });
}

// Of "would you mind hiding it"
QString verbOf(QString word)
{
    static const QRegularExpression doubled("([^ls])\\1$");
    static const QRegularExpression lostItsE("(?:hid|vid|[mt]ak|os|v|ar|eat|writ|z|gl)$");
    word.chop(3);
    return word.contains(lostItsE) ? word + 'e' : word.replace(doubled, "\\1");
}

QString spelledOut(const QString& word)
{
    if (const auto found = spellings.find(word); found != spellings.end()) return found->second;
    for (const auto& [spoken, full] : contractions)
        if (word == spoken || word == QString(spoken).remove('\'')) return full;
    return word;
}

}

PlainWords::PlainWords(const QString& text) : m_written(text)
{
    static const QRegularExpression word(
        "\\w+(?:['’.]\\w+)*[+#]*", QRegularExpression::UseUnicodePropertiesOption);
    static const QRegularExpression onlyOpening("^" + opening + "$");
    static const auto wouldYouMind = endingIn("(would|do) you mind");
    static const auto roundabouts = [] {
        std::map<QString, QRegularExpression> all;
        for (const QString& form : plainForms) all[form] = endingIn(lists.at(form).pattern);
        return all;
    }();
    for (const auto& match : word.globalMatch(text)) {
        QString plain = spelledOut(match.captured().toLower().replace(u'’', '\''));
        if (plain.endsWith("ing") && readEndAs(wouldYouMind, "can you")) plain = verbOf(plain);
        // At the beginning it tells a thing from an order: "the search took long". "The code" is
        // something else than "Claude Code".
        const bool marksThing = plain == "the"
            && (m_text.contains(onlyOpening)
                || QStringView(text)
                    .sliced(match.capturedEnd())
                    .startsWith(u" code", Qt::CaseInsensitive));
        if (idleWords.contains(plain) && !marksThing) continue;
        m_words.push_back({m_text.size(), match.capturedStart(), match.capturedEnd()});
        m_text += plain + ' ';
        for (const auto& [form, roundabout] : roundabouts) readEndAs(roundabout, form);
    }
}

bool PlainWords::readEndAs(const QRegularExpression& end, const QString& words)
{
    const qsizetype place = m_text.indexOf(end);
    if (place < 0) return false;
    const auto first = std::ranges::lower_bound(m_words, place, {}, &Word::place);
    if (first == m_words.end() || first->place != place) return false; // within a contraction
    first->end = m_words.back().end;
    m_words.erase(first + 1, m_words.end());
    m_text = m_text.left(place) + words + ' ';
    return true;
}

QString PlainWords::written(qsizetype start, qsizetype end) const
{
    const auto first = std::ranges::lower_bound(m_words, start, {}, &Word::place);
    const auto behind = std::ranges::lower_bound(m_words, end, {}, &Word::place);
    if (first == behind) return {};
    return m_written.mid(first->start, std::prev(behind)->end - first->start);
}

bool PlainWords::holdBack() const
{
    static const QRegularExpression word("(?:^| )" + holdingBack);
    return m_text.contains(word);
}

std::vector<qsizetype> PlainWords::starts() const
{
    std::vector<qsizetype> starts;
    for (const Word& word : m_words) starts.push_back(word.start);
    return starts;
}

Wording::Wording(const QString& pattern)
    : m_expression("^" + opening + expressionOf(pattern) + closing + "$")
{
}

std::optional<QString> Wording::subjectIn(const PlainWords& words) const
{
    const auto match = m_expression.match(words.text());
    if (!match.hasMatch()) return std::nullopt;
    // The last says most: "a fitness challenge to run every day".
    for (int group = match.lastCapturedIndex(); group > 0; --group)
        if (match.capturedLength(group) > 0)
            return words.written(match.capturedStart(group), match.capturedEnd(group));
    return QString();
}

QStringList Wording::example(const QString& pattern, std::mt19937& random)
{
    QString sentence = ' ' + sentenceOf(pattern, random);
    for (const auto& [spoken, full] : contractions)
        if (random() % 4 > 0) sentence.replace(' ' + full + ' ', ' ' + spoken + ' ');
    return sentence.split(' ', Qt::SkipEmptyParts);
}
