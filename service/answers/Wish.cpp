#include "Wish.h"

#include "Wording.h"

#include "base/Text.h"

namespace {

using enum Wish::Kind;

constexpr std::size_t longestPair = 24; // words of two requests in one breath
constexpr qsizetype longestText = 600; // characters; of a longer one only the beginning is read

// The ear expects only what narrow patterns say.
enum class Net { Narrow, Wide };

struct Rule {
    Wish::Kind kind;
    std::vector<const char*> patterns; // the first is what most people say
    Net net = Net::Narrow;
};

// The first that fits counts, so what is narrow stands before what is wide.
const std::vector<Rule> rules = {
    {Nothing,
        {"(stop|stop|wait|wait|wait a (moment|second|minute)|{please} stop talking|be quiet|never "
         "mind|hold on|(one|just a) (moment|second)|no|no thanks|not yet|not now|cancel "
         "(that|)|forget it|okay|yes)",
            "(well done|(good|great|nice) ({chips}|plan)|i (like|love) {the} {plan})"}},
    {EndForToday,
        {"(let us stop (|for today)|that is (enough|all|it) for today)",
            "(i (want|would like|need|have) to (stop|quit|finish)|let us (finish|call it a "
            "day|wrap up)|(i am|we are) {done} for (today|the day|tonight))",
            "(i (want|would like) to stop|enough) for today"}},
    {HidePlan,
        {"{hide} ({the}|{the}|) {plan}", "{hide} {the} {plan} from {the} (bar|screen)",
            "{please} (put|take|make|get|turn|move) {the} {plan} {away}",
            "i do not (want|need) to see {the} {plan} (anymore|any more|)"}},
    {HideGuide,
        {"{hide} ({the}|{the}|) {guide}", "{hide} {the} {guide} from {the} (bar|screen)",
            "{please} (put|take|make|get|turn|move) {the} {guide} {away}",
            "i do not (want|need) to see {the} {guide} (anymore|any more|)"}},
    {HideChips,
        {"{hide} ({the}|{the}|) {chips}", "{hide} {the} {chips} from {the} (bar|screen)",
            "{please} (put|take|make|get|turn|move) {the} {chips} {away}",
            "i do not (want|need) to see {the} {chips} (anymore|any more|)"}},
    {ChallengeStepDone,
        {"i (have|just|) (done|did|finished|completed) (a|the|another|one|the next|today's) "
         "(step|step|task) (of|in) (the|my) challenge"}},
    {Challenge,
        {"({let us} (start|start|begin|make|create|(set up|do|try|kick off|launch|take on|make "
         "me|give me|set me|create me|join|sign me up for))|{i want}) a {sort} challenge "
         "({for}|{for}|)",
            "({please} challenge me (to {goal}|)|new challenge ({for}|{goal}|))",
            "{i mean to} (build|form|start|make|get into) (a|the) {sort} habit ({for}|)",
            "{i mean to} {goal} for (thirty days|the next thirty days)"}},
    {StepDone,
        {"(done|done|(okay|all|) {done}|(i am|i am|that is|it is|this is|we are) {done}|i did "
         "(it|that|this))",
            "(i am|we are|) (all|already|finally|||) {done} with {this step}",
            "({this step} is|i am|we are) (all|already|now|finally|) ({done}|{done}|taken care "
            "of|sorted|handled|ticked off|out of the way) (already|||)",
            "(i|i have|i have|we|we have|) (already|just|finally|||) "
            "(did|done|finished|completed|took care of|handled) {this step} (already|||)",
            "((i|i have|we|we have) (already|just|) (finished|completed)|(step|task) {done}|(i|i "
            "have|) got {this step} {done})",
            "{please} (mark {this step} (as|) {done}|mark (as|) {done}|(tick|check|cross|mark) "
            "({this step} off|off {this step}) (|||the list|my list)|tick {this step})",
            "({let us} (move on|(go|go on|move|move on|continue|proceed) to the next {step})|on to "
            "the next {step}|moving on|(that|it) worked next)"}},
    {SplitPlan,
        {"{let us} ((split|split|change|rewrite|simplify) {the} {plan} (into smaller steps||)|make "
         "it (simpler|easier))",
            "{let us} (split|break|divide|chop|cut|slice) (it|this|that|them|these|things|{the} "
            "{plan}|(this|each|every) (step|task)) (up|down|apart|in two|in half|(up|down|) "
            "(into|in) ({smaller}|more|) (steps|pieces|parts|tasks|bits|chunks|ones)) "
            "(|||further|more|a bit|a bit more|a little)",
            "{let us} ((split up|break down|break up|divide|divide up|simplify|refine|split) "
            "(it|this|that|things|{the} {plan}|this step)|simplify)",
            "{please} make (it|this|that|them|things|{the} {plan}|(the|this) step) (|||a bit|a "
            "little) {smaller}",
            "({show}|{please} (go in|use|take|make)) (a|) {smaller} (steps|steps|tasks|plan)",
            "(this is|that is|it is|these are|{the} {plan} (is|are)|this step is|) (|||way|a "
            "bit|far|all) too (big|hard|complicated|complex|difficult|large|vague|much at once)",
            "{please} add more (detail|details|steps) (to {the} {plan}|)"}},
    {NextStep,
        {"(what is next|what is next|what (should|do) i do (now|next)|where do i "
         "(start|begin)|what comes next|what is the next step)",
            "(what|which {step}) (is|comes) (up|) (next|first|after (this|that))",
            "(what is|which is|{show}|{please} (tell me|remind me) what is|{please} "
            "(read|repeat|name)|) (the|my|our) (next|first|current) {step} (|||to do|on the list)",
            "what (do|should|shall|can|must) (i|we) (have to|need to|||) (do|be doing|work "
            "on|start with|tackle|focus on) (next|first|now|today|)",
            "(where|how) (do|should|shall|can) (i|we) (start|begin|get started|go from "
            "here|continue)",
            "(now what|what now|what next|next|what else|what is (left|still open|remaining) (to "
            "do|)|how much is left (to do|)|what is on (my|the) (list|plan|agenda) (today|))",
            "(where (was i|were we|am i|are we)|where did (i|we) (leave off|stop)|(what|which) "
            "{step} (am i|are we|was i) (on|at))",
            "what (was i|were we|am i|are we) (supposed to|meant to||) (do|doing|be doing|working "
            "on) (next|)",
            "({please} (tell|remind|show) me|i (do not know|am not sure|forgot)) (what to do|where "
            "to (start|begin)|what is next|what comes next|where (i was|we were)|what i "
            "(should|need to|have to|am supposed to) (do|be doing)) (next|first|)"}},
    {Help,
        {"(what can you do|what can you do|help|help me|who are you)",
            "(i need help|can you help (me|)|what can i say|what are you|how do you work|how can "
            "you help (me|)|what can you help (me|) with)"}},
    {ExplainStep,
        {"(i do not understand|{please} explain) (this|this|the|that) step",
            "(i (still||) (do not|do not|did not|can not) (quite|||) (understand|get|follow|figure "
            "out) (this|that|it|this {step}|the step|you|)|i can not figure {this step} out)",
            "{please} (explain|clarify|elaborate (on|)|expand on|go over|say more about|tell me "
            "more (about|)|(go into|give me) more (detail|details) (on|about|)) ({this step}|{this "
            "step}|) (|||to me|a bit|in more detail)",
            "i am (|||a bit|a little|totally|so|still) (stuck|stuck|confused|lost) "
            "(|||(on|with|by|about|at) {this step})",
            "(what does (this|that|the) (step|task) (mean|involve)|what do you mean (by {this "
            "step}|)|what is (this|that|the) (step|task) (about|for|))",
            "(how (do|should|can|would) i|how am i supposed to|{please} (show|tell) me how to|i "
            "(do not know|have no idea|am not sure) how to) (do|start|approach|tackle) {this step}",
            "({please} help (me|)|i need help|i am (having trouble|struggling)|i have trouble) "
            "with (this|that|the) {step}",
            "{this step} (is (unclear|confusing|not clear)|makes no sense|does not make sense) (to "
            "me|)",
            "i (do not (know|understand)|am not sure) what {this step} (means|is about)"}},
    {Chips,
        {"{show} (some|some|the|a few|my|more|) {chips}",
            "((do you have|have you got|got|are there|) any (other|good|||) {chips}|{chips})",
            "(what are (my|the|our) {chips}|what {chips} (do i have|are there|do you have))",
            "{please} (suggest|recommend|propose) (something|anything|a few things|some things) "
            "(|||to do|i (can|could) do)",
            "(what (do|would|can) you (suggest|recommend|propose)|what (can|could) i ask (you|))",
            "{please} (put|show) (some|the) {chips} (on|in) the bar"}},
    {Steps,
        {"({show}|what are) (the|the|all|a few) steps {for}",
            "({show}|{make}|{please} list) (a|a|the|my) {kind of} (checklist|check list|to do "
            "list|task list|steps|list of (steps|tasks|things to do)) ({for}|{for}|)",
            "(what|which) (are the steps|steps (do i need|are there|are needed|should i take|does "
            "it take)) ({for}|{for}|)",
            "(steps|checklist|to do list) {for}",
            "{please} (show|show me|open|bring back|bring up) (the|my|our) plan"}},
    {Plan,
        {"({make}|{make}|{show}) a {kind of} plan ({for}|{for}|{for}|)", "{i mean to} {deed}",
            "{i mean to} {deed}",
            "({please}|{i mean to}) (plan|plan|plan out|map out|outline) (for|||) {project}",
            "({make}|{show}) a {kind of} (roadmap|road "
            "map|strategy|schedule|outline|timeline|project) {for}",
            "({please} (start|create|set up) a new project|(a|new) plan {for}|{please} break "
            "{project} down|{please} break down {project})",
            "(i am thinking (about|of)|i need help (with|)|{please} help me with|i am planning on) "
            "{doing}",
            "i am (planning|building|organizing|preparing) {project}"}},
    {Screen,
        {"((what is|what is|what do you see|what can you see) on (my|the) screen|what does "
         "(this|this|that|the) (error|error|message|error message) (say|mean)|what do you see)",
            "{please} (look at|look at|(take|have) a look at|read|check|explain|(read out|read "
            "me|describe|summarize|summarise|sum up|review|inspect|look over|proofread|scan)) "
            "(this|that|it|{the} {kind of} {shown}|{the} {shown}) (|||to me|out loud|on {the} "
            "{screen})",
            "{please} ((take|have) a look|check|look|check this out)",
            "({please} (tell me|read|describe|explain|look at|see|check)|) what (is (on|in) {the} "
            "{screen}|you (can|) see {more}|(this|it|that|{the} {shown}) (says|means|is)|i am "
            "looking at|is wrong {more}|went wrong|is going on)",
            "(do|can) you see (this|that|it|anything {more}|what {more}|(any|{the}) {shown})",
            "what does (this|that|it|{the} {kind of} {shown}) (say|mean|do|show)",
            "what is (this|that|(this|that|the) {shown}) (|||about|for|saying|telling me)",
            "(what is (wrong|the problem|the matter|the issue|going on|going "
            "wrong|happening|broken|failing) (|with {machine}|with {the} {shown})|what "
            "(happened|went wrong)|what (am i|did i) (doing|do) wrong|what am i (looking "
            "at|seeing|missing))",
            "(why|how come|(any idea|do you know|{please} tell me|i do not (know|understand)) why) "
            "(is|does|did|will|do|are|can|) (not|) {machine} (is|does|will|) (not|) "
            "(working|work|load|loading|compile|run|start|fail|failing|broken|crash|crashing|not "
            "{anything})",
            "why (is|does|did|will|do|are) (not|) (this|{the} {shown}|my (app|program|build|test)) "
            "{anything}",
            "why (am i (getting|seeing)|do i (get|see|keep getting)|is there|can not i|can i not) "
            "({the} {shown}|log in|save {this step}|{anything})",
            "({machine}|something|nothing) (still|||) ((is|are|does|do|did|will) not "
            "(work|working|load|loading|compile|compiling|run|running|start|open|build|save|"
            "responding)|(is|looks|seems|went) (broken|failing|stuck|frozen)|keeps "
            "(crashing|failing|freezing)|crashed|crashes|failed|fails|broke|froze)",
            "(something (is|went|looks) wrong {more}|nothing (works|happens))",
            "(i (am getting|get|got|keep getting|see|am seeing|have)|there is|it (shows|gives me)) "
            "(an|this) {kind of} (error|error message|warning|exception|bug) "
            "((in|on|with|about|that|from) {anything}|||)",
            "({please}|how (do|can) i|how to) (fix|solve|debug|resolve|find) (this|that|it|{the} "
            "{shown})",
            "((is there|are there|where is|can you (spot|find)) (a|any|the|) "
            "(error|errors|mistake|mistakes|bug|problem|typo|anything wrong|something wrong) "
            "{more}|(is|does) (this|{the} {shown}) (look|) (right|correct|okay|good) (to "
            "you|)|what do you (think|make) (of|about) (this|{the} {shown}))",
            "({please} help (me|)|i need help) with (this|{the} {shown})",
            "(what|which|where|who|is there) {more} on (my|the|this) (screen|page)"}},
    {Guide,
        {"{show} (a|a|the) {kind of} {guide} ({for}|{for}|)",
            "(how (do|can|would|should) (i|you|we)|how to|{please} (show|teach|tell) me how "
            "to|what is the (best|easiest) way to) {deed}",
            "(is there|do you have|have you got|got) (a|any) {kind of} {guide} ({for}|{for}|)",
            "({please} (walk|guide|take|talk) me through {subject}|{guide} {for})",
            "{show} the (command|link)"}},
    {Thinking,
        {"{let us} compare ({query} (and|with|to) {some}|two (databases|{topic} "
         "(books|tools|apps))|(these|the) two {some}|{query})",
            "{please} (think (|||hard|carefully|deeply) (about|through|over) {query}|think "
            "(it|this|that) (through|over)|(research|analyze|analyse|evaluate|assess|weigh|weigh "
            "up|debug|investigate|look into|dig into) {matter})",
            "(what (is|are)|{show}|{please} (explain|list|do)|) (the|a) (main|||) "
            "(difference|differences|comparison|pros and "
            "cons|advantages|disadvantages|benefits|drawbacks|trade offs|tradeoffs|analysis|deep "
            "dive) (between|of|on|into) {query}",
            "(which|what) (|||one|{some}) (is|would be) (better|best|faster|cheaper) ({some} or "
            "{some}|{more})",
            "(which {some} (should|do|would) (i|we|you) (choose|pick|use|take|buy|recommend) "
            "{more}|(should|shall) (i|we) (use|buy|choose|pick|take|learn|rent|go with|get) "
            "(|{some}) or {some})",
            "({please} help me|i can not|i (need|have) to|i am trying to) (decide|choose|pick) "
            "(between {some}|between {some} and {some}|(whether|which|what) {anything}|)",
            "(how (does|do) {some} (compare|differ) {more}|is {some} better than {some}|{some} "
            "versus {some})"}},
    {Search,
        {"{let us} ((search for|search {web} for|look up) {query}|(search|search|google) {matter})",
            "{please} (find out|find out about|(browse|check|ask|look) {web} (for|about)|(do|run) "
            "a (web|google|internet|) search (for|on|about)|see what {web} says about|find (me|)) "
            "{query}",
            "{please} (look (it|this|that) up ({web}|)|(search|check|look) {web}|look {query} up)",
            "(what (is|are)|{show}|is there|) (the|any|today's|in the) "
            "(latest|latest|current|recent|) (news|headlines) (|today|(about|on|in|from) {query})",
            "((what is|how is|{show}|{please} check) the (weather|forecast) (like|) "
            "(today|tomorrow|in {place}|{more})|what is new (today|in {query})|(will it|is it "
            "going to) (rain|snow) {more})",
            "what (is|are) the (latest|current|newest) {query}"}},
    {Greeting,
        {"(hello|hello|hi|hey) (|||there)",
            "(are you (there|listening)|can you hear me|good (morning|afternoon|evening)|how are "
            "you (doing|) (today|)|how is it going)"}},
    {Thanks,
        {"(thanks|thank you) (|||very much|so much|a lot) (||||for your help)",
            "(bye|bye bye|goodbye|see you|that (was helpful|helps|helped))"}},
    // Wider nets, for what has the form of a question or a request. None of them ticks a step or
    // starts a challenge.
    {SplitPlan,
        {"{ask} {somehow} (steps|step|tasks|plan) {somehow} (simpler|easier|smaller|shorter)",
            "{ask} {somehow} (broken (down|up)|split "
            "up|simplified|(smaller|simpler|easier|shorter) (steps|tasks|pieces|chunks)) {more}",
            "((smaller|simpler|easier|shorter) (steps|tasks|plan)|({the} (steps|tasks|step|plan) "
            "(is|are|feel|feels|seem|seems|look|looks) {somehow} "
            "(huge|big|hard|difficult|complicated|overwhelming))|(this|it|that) is (all|so|) "
            "overwhelming|i am overwhelmed)"},
        Net::Wide},
    {Steps,
        {"({ask}|{verb} (me|us|down|up|out|together)|what are|which are|list) {somehow} "
         "(steps|checklist|to do list|task list|(what|everything) (i|we) (need|have) to do) "
         "(for|to|in|of|involved in) {subject}"},
        Net::Wide},
    {Plan,
        {"({ask}|{verb} (me|us|up|out|together)) {somehow} ((plan|roadmap) {for}|planning "
         "{project})",
            "{ask} (help me|) plan (it|this|that) (out|)"},
        Net::Wide},
    {ExplainStep,
        {"({ask}|) {somehow} (explain|clarify|rephrase) (this|that|it|the step) {somehow}",
            "({question}|{ask}) {more} (this|that|current) (step|task) "
            "(mean|work|involve|about|for|need|)"},
        Net::Wide},
    {NextStep,
        {"((what|which|where) {somehow} (do|tackle|work on|step|task|go|start with|up) "
         "(next|first)|(what|which) {somehow} (next|first|current) {step} {somehow}|(what about|) "
         "after that|then what|what then)"},
        Net::Wide},
    {Screen,
        {"((why|what) {anything}|{question} {more}|({ask}|{verb}) {somehow}) (my|the|this|that) "
         "(screen|error|errors|warning|exception|code|terminal|dialog|pop up|popup|log|output) "
         "(|say|mean|says|means|about|is|comes from)",
            "({question}|{ask}) {somehow} (wrong|broken|failing|crashing|complaining|problem "
            "is|issue is) (about|with {some}|)",
            "i (do not|can not) (understand|get|read|figure out|fix) {the} {shown}"},
        Net::Wide},
    {Guide,
        {"({ask}|{verb} (me|us|up)) {somehow} (guide|tutorial|walkthrough|instructions) {for}",
            "(how (do|can|would|should) (i|you|we|one) go about {doing}|{please} teach me (to "
            "{goal}|{subject}))"},
        Net::Wide},
    {Chips,
        {"({ask}|{verb} (me|us)|what|any|i am open to) {somehow} (chips|suggestions|options|ideas) "
         "(on what to do|for what to do|)",
            "what (else|other things) (can|could|should) (i|we) (do|try)"},
        Net::Wide},
    {Thinking,
        {"((what|which|is|are|would|should|how) {more} (better|best|worse|smarter|cheaper|faster) "
         "{more} or {some}|how (is|are) {some} different {more}|({question}|{ask}) {somehow} (pros "
         "and cons|difference between|differences between|comparison of) {query})"},
        Net::Wide},
    {Search,
        {"({please} (look for|check {web}) {query}|{ask} {somehow} (search|find|check|look up) "
         "{query} {web}|what is (happening|going on|new) in the (world|news) {more})"},
        Net::Wide},

    // The ear has to expect a denial, or it hears the request.
    {Denial,
        {"(i am|i am|it is|that is|this is|we are|) not (|||quite) ({done}|{done}|ready) "
         "(|yet|with {this step})",
            "(i|we) (have not|did not|never|can not|will not) "
            "(done|do|did|finish|finished|complete|completed|start|started) ({this step}|) (yet|)",
            "(please||) (do not|do not|do not|never) (hide|close|remove|show|show "
            "me|make|start|change|split|read|look at|explain) (a|the|the|my) "
            "({plan}|{guide}|{chips}|challenge|screen)",
            "(do not|do not|never|no need to|you do not (need|have) to|i do not want (you|) to) "
            "(search {web}|search for {query}|look (it|that) up|compare (them|that)|think about "
            "it|mark {this step} (as|) {done}|(tick|check) {this step} off|move on|go to the next "
            "step|make it {smaller}|break it down|explain|read this|{deed})",
            "((i|we) do not (need|want)|no|i (did not|never) (ask|asked) for) (a|a|any|the|) "
            "({plan}|{guide}|{chips}|challenge|help) (|||{for})",
            "(i am not (stuck|confused|sure|going to {deed})|let us not (move on|{deed})|{this "
            "step} is not {done}|nothing is wrong|there is no (error|problem))",
            "((i am|it is) (almost|nearly) {done}|when (i am|it is|will {this step} be) {done}|i "
            "will be {done} (soon|later))",
            "((i|we|it|that|this|you|there) {whatever}|) (not|never|no) {whatever}"}},
};

Wish wholeWishIn(const QString& text)
{
    static const auto wordings = [] {
        std::vector<std::pair<Wish::Kind, Wording>> all;
        for (const Rule& rule : rules)
            for (const char* pattern : rule.patterns) all.emplace_back(rule.kind, Wording(pattern));
        return all;
    }();
    const PlainWords words(text);
    // "Done?" reports nothing, but "Can you tick it?" asks for it.
    static const QRegularExpression polite("\\b(can|could|would|will|shall) ");
    const bool isInDoubt = text.trimmed().endsWith('?') && !words.text().contains(polite);
    for (const auto& [kind, wording] : wordings)
        if (const auto subject = wording.subjectIn(words))
            return Wish{kind == StepDone && isInDoubt ? Nothing : kind, *subject};
    return {};
}

bool isCourtesy(const Wish& wish) { return wish.kind == Greeting || wish.kind == Thanks; }

// Speech has no commas: "done with that what's next". Both parts have to be requests.
std::optional<Wish> firstOfTwoIn(const QString& text)
{
    auto starts = PlainWords(text).starts();
    if (starts.empty() || starts.size() > longestPair) return std::nullopt;
    starts.pop_back(); // a last word belongs to what is before it: "I can't get it done"
    for (const qsizetype start : starts) {
        const auto first = wholeWishIn(text.left(start));
        if (!first.isRequest()) continue;
        if (const auto second = wholeWishIn(text.mid(start)); second.isRequest())
            return isCourtesy(first) ? second : first;
    }
    return std::nullopt;
}

// A request may stand among other sentences, if none of them holds it back.
std::optional<Wish> firstAmongOthersIn(const QString& text)
{
    static const QRegularExpression clauseEnd("(?<=[,.;!?])\\s|\n");
    std::optional<Wish> found;
    for (const QString& clause : text.split(clauseEnd)) {
        const auto wish = wholeWishIn(clause);
        if (!wish.isRequest() && PlainWords(clause).holdBack()) return std::nullopt;
        if (wish.isRequest() && (!found || isCourtesy(*found))) found = wish;
    }
    return found;
}

}

Wish Wish::in(const QString& said)
{
    const QString text = firstCharacters(said, longestText);
    const auto whole = wholeWishIn(text);
    if (whole.isRequest()) return whole;
    if (const auto wish = firstOfTwoIn(text)) return *wish;
    if (const auto wish = firstAmongOthersIn(text)) return *wish;
    return whole;
}

std::vector<const char*> Wish::patterns()
{
    constexpr int weightOfFirst = 12;
    constexpr int weightOfDenials = 3;
    std::vector<const char*> patterns;
    for (const Rule& rule : rules) {
        if (rule.net == Net::Wide) continue;
        patterns.insert(patterns.end(), weightOfFirst - 1, rule.patterns.front());
        for (const char* pattern : rule.patterns)
            patterns.insert(patterns.end(), rule.kind == Denial ? weightOfDenials : 1, pattern);
    }
    return patterns;
}
