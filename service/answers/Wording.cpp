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
    {"todo", "to do"}, {"todos", "to do list"}, {"30", "thirty"}, {"u", "you"}, {"pls", "please"},
    {"vs", "versus"}, {"one's", "one is"}, {"step's", "step is"}, {"bit's", "bit is"},
    {"part's", "part is"}, {"task's", "task is"}, {"were", "were"}};

const QStringList idleWords{"a", "an", "the", "some", "please", "just", "really", "actually",
    "kindly", "quickly", "exactly", "even", "very", "uh", "um"};

const QString holdingBack = "(?:not|no|never|nobody|nothing|nowhere|none|neither|\\S+n't|when|if|"
                            "unless|until|later|someday|almost|nearly|forget|cancel) ";
const QString freeWord = "(?:(?!" + holdingBack + ")\\S+ )";
// "The plan is fine" names no project.
const QString namingWord =
    "(?:(?:that|which|who) (?:is|are) |(?!(?:is|are|was|were|shows|says) )" + freeWord + ")";
// What is looked up or asked about may hold any word, as long as the request isn't taken back.
const QString askedWord = "(?:(?!(?:do not|no wait|never mind|forget it|later) )\\S+ )";
// Nobody wants a plan for these.
const QString noProject =
    "(?!(?:it|this|that|you|him|her|them|sure|over|again|now|up|down|with|call|phone "
    "call|coffee|tea|lunch|dinner|breakfast|sandwich|break|more|one "
    "thing|door|window|decision|mess|mistake|note|to (?:bed|sleep|go|leave|my|get)) )";

const QString undoing = "(?:stop|quit|end|delete|remove|hide|close|pause|skip|keep|leave|drop|"
                        "avoid|ignore|undo|fewer|less|without|talk|discuss) ";

// What may stand before and behind any request.
const QString opening =
    "(?:and )?(?:(?:okay|all "
    "right|alright|so|well|now|then|oh|hey|hi|hello|yes|yeah|yep|great|good|cool|perfect|nice|"
    "right|hmm|sorry|thanks|thank you|today|first|quillfern|i think|i guess) )*";
const QString closing =
    "(?:(?:now|right now|for now|then|again|here|too|for me|for us|thanks|thank you|okay) )*";

struct List {
    QString pattern;
    QString expression = {}; // of an open list: all that it stands for. A group is the subject.
};

const std::map<QString, List> lists = {
    {"please",
        {"(||||||please|can you|can you|could you|(would you|will you|could you maybe|i want you "
         "to|i need you to|i would like you to|you can|go ahead and|can we|could we|shall we|let "
         "us|let us|help me|can you help me|time to))"}},
    {"let us",
        {"({please}|{please}|{please}|{please}|(i want to|i would like to|i need to|can i))"}},
    {"i want",
        {"(i want|i need|i would like|(we need|we want|i would love|i could use|can i have|can i "
         "get|could i have|could i get|may i have|how about|i (want|would like|would love|need) to "
         "(have|see|get)|let me (see|have)|can i see|let us (see|have)))"}},
    {"i mean to",
        {"(i want to|i want to|i would like to|i need to|let us|{please} help me (to||)|(i have "
         "to|i have got to|i would love to|i am (going|trying|planning|hoping|about|looking) to|i "
         "(plan|hope|intend|have decided) to|we (want|need|have|would like|are going) to|my "
         "(goal|aim|dream) is to|i must|can we))"}},
    {"show",
        {"({please} (show me|show me|give me|show|(tell me|get me|give|display|open|bring up|pull "
         "up|put up|bring back|offer me|offer|find me))|{i want})"}},
    {"make",
        {"{let us} (make|make|make me|create|(write|write me|draw up|draft|build|build "
         "me|prepare|set up|put together|come up with|work out|map out|lay "
         "out|sketch|outline|generate|start|write down|write up|do))"}},
    {"the", {"(the|the|the|this|my|that|(these|those|our|your|all the|all these))"}},
    {"plan", {"(plan|plan|plan|steps|(list|checklist|to do list|task list|tasks))"}},
    {"guide",
        {"(guide|guide|guide|card|(tutorial|instructions|walkthrough|walk through|how "
         "to|manual))"}},
    {"chips",
        {"(chips|chips|suggestions|suggestions|options|(ideas|choices|tips|hints|actions|quick "
         "actions|buttons|recommendations|inspiration|advice|alternatives))"}},
    {"hide",
        {"{let us} (hide|hide|hide|close|remove|clear|(dismiss|get rid of|put away|take away|take "
         "down|turn off|switch off|minimize|collapse|stop showing|stop showing me|drop|lose))"}},
    {"away",
        {"(away|away|down|off|out of the way|out of sight|off the (screen|bar)|off my "
         "screen|disappear|go away|vanish)"}},
    {"step", {"(step|step|step|task|one|part|(item|bit|thing|point))"}},
    {"this step",
        {"(this|that|it|this {step}|that {step}|the (|||first|second|current|last|next) "
         "step|(the|my) (|first|current|last) (task|item|part)|step (one|two|three))"}},
    {"done", {"(done|done|done|finished|finished|(complete|completed))"}},
    {"smaller",
        {"(simpler|easier|smaller|(shorter|more detailed|more manageable|less complicated|less "
         "complex|more granular|finer|simple|easy|small|little|tiny|baby))"}},
    {"screen", {"(screen|screen|screen|page|window|(display|monitor|desktop|terminal|tab))"}},
    {"shown",
        {"({screen}|error|error|message|error message|code|(warning|dialog|pop "
         "up|popup|text|output|log|bug|problem|issue|mistake|document|file|line|alert|notification|"
         "exception|errors|box|form|email|article))"}},
    {"machine",
        {"(this|it|this|that|(my|the|this) "
         "(code|program|app|page|build|script|test|tests|command|site|website|server|computer|"
         "payment|login|file|download|button|link|thing|install))"}},
    {"web", {"(the web|the web|the internet|online|on line|google|on the web|on the internet)"}},
    {"for",
        {"(for {subject}|for {subject}|to {goal}|(on|about|of|to) {subject}|on how to {goal})"}},
    {"venture",
        {"(build|make|write|create|start|learn|(design|redesign|develop|launch|publish|record|"
         "produce|organize|organise|prepare|prepare for|set up|put together|work on|get started "
         "with|get started on|renovate|study|study for|train for|improve|get better "
         "at|become|automate|rebuild|master|host|found|compose|paint|apply "
         "for|practice|grow|open|get going on|get going with|begin|code|program|sell|teach "
         "myself|redo|arrange|throw))"}},

    {"deed",
        {"(learn {skill}|(build|make|write|start|create) {thing}|(build|make|write|start|create) "
         "{thing}|(design|publish|set up|prepare|record|organize|work on|launch) {thing}|(run a "
         "marathon|get fit|save money|find a job|lose weight|clean the house|install linux|set up "
         "claude code))",
            "((?:{venture}" + noProject + freeWord
                + "+|(?:run (?:half )?marathon|get fit|get in shape|save money|find (?:new "
                  ")?job|lose weight|move house|clean house|install \\S+) "
                + freeWord + "*))"}},
    {"goal",
        {"({deed}|{deed}|{deed}|(read|write|exercise|walk|practice|draw|run) every day)",
            "(" + namingWord + "+)"}},
    {"subject", {"({thing}|{thing}|{thing}|{thing} {purpose}|{doing})", "(" + namingWord + "+)"}},
    {"project", {"{thing}", "(" + noProject + namingWord + "+)"}},
    {"doing",
        {"(learning {skill}|(building|making|writing|starting|setting up|organizing) "
         "{thing}|(running a marathon|getting fit|saving money|moving house|cleaning the house))",
            "(\\S+ing " + freeWord + "+)"}},
    {"matter", {"{query}", "(" + namingWord + "+)"}},
    {"query",
        {"({thing}|{topic}|the latest (news|{topic} news)|{topic} (books|tools|news)|the "
         "(price|history) of {topic}|the weather in {place}|(a good|the best|a cheap) "
         "(restaurant|hotel|laptop|phone|recipe|flight))",
            "(" + askedWord + "+)"}},
    {"sort",
        {"(||||new|daily|thirty day|(fitness|writing|reading|running|coding|drawing))",
            "(?:new |my |our |another |daily |thirty days? )*(" + freeWord + "{0,2}?)"}},
    {"kind of", {"(||||||new|simple|good|short)", "(?!this |that )" + freeWord + "{0,3}?"}},
    {"ask",
        {"((can|could|would|will) you|(can|could|shall|should) (we|i)|(i|we) (want|need|would "
         "like|would love|could use|could do with)|let us|how about|what about|is it possible "
         "to|would you mind|do you mind|help me)"}},
    {"somehow", {"", "(?:(?!" + undoing + ")" + freeWord + "){0,5}?"}},
    {"verb",
        {"(give|get|make)",
            "(?!" + undoing + "|(?:i|you|he|she|it|we|they|the|do|for|\\S+[^s]s|\\S+ed) )"
                + freeWord}},
    {"question", {"(what|why|where|which|how|is|are|does|do (you|i)|can|could|any)"}},
    {"some", {"({thing}|{topic})", freeWord + "+"}},
    {"more", {"", freeWord + "*"}},
    {"anything", {"", askedWord + "*"}},
    {"whatever", {"", "(?:\\S+ )*"}},

    // What the ear expects in the open lists
    {"thing",
        {"(a|a|my|my|our|the|a {kind}|my {kind}|) (blog|website|web site|home "
         "page|portfolio|landing "
         "page|video|clip|trailer|app|program|tool|product|startup|presentation|talk|speech|pitch|"
         "interview|job interview|job application|resume|course|exam|book|game|shop|online "
         "shop|newsletter|podcast|garden|kitchen|party|birthday "
         "party|wedding|trip|holiday|vacation|weekend|move|marathon|song|story|report|thesis|essay|"
         "budget|project|business|database|server|team "
         "meeting|meeting|workshop|dinner|house|room|photo album|diary)"}},
    {"kind",
        {"(new|small|little|big|simple|better|personal|short|long|first|next|own|product|travel|"
         "food|photo|company|weather|music|family|summer)"}},
    {"purpose",
        {"(about {topic}|for {people}|with {people}|in {place}|for the {time}|this {time}|next "
         "{time})"}},
    {"people",
        {"(my friends|my family|my company|my team|my "
         "mother|beginners|children|students|customers|our clients|the school)"}},
    {"place", {"(the garden|italy|spain|france|japan|london|paris|the mountains|the city)"}},
    {"time", {"(week|month|weekend|summer|year|winter|evening)"}},
    {"topic",
        {"(cooking|travel|music|gardening|photography|history|science|art|sports|food|books|"
         "animals|programming|computers|space|birds|bread|coffee|fitness|health|money|climate|"
         "movies)"}},
    {"skill",
        {"(spanish|english|french|german|italian|japanese|chinese|piano|guitar|the piano|the "
         "guitar|drawing|cooking|swimming|singing|dancing|programming|python|java|javascript|math|"
         "chess|photography|writing|to swim|to cook|to draw|to write|to code|to drive|to sing|to "
         "dance)"}},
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
    for (const auto& match : word.globalMatch(text)) {
        const QString plain = spelledOut(match.captured().toLower().replace(u'’', '\''));
        // At the beginning it tells a thing from an order: "the search took long".
        const bool marksThing = plain == "the" && m_text.contains(onlyOpening);
        if (idleWords.contains(plain) && !marksThing) continue;
        m_words.push_back({m_text.size(), match.capturedStart(), match.capturedEnd()});
        m_text += plain + ' ';
    }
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
