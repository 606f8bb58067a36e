#include "Wish.h"

#include "Wording.h"

#include "base/Text.h"

#include <ranges>

namespace {

using enum Wish::Kind;

constexpr std::size_t longestPair = 24; // words of two requests in one breath
constexpr qsizetype longestText = 600; // characters; of a longer one only the beginning is read

// The ear expects only what narrow patterns say, and seldom what few people say.
enum class Net { Narrow, Rare, Wide };

struct Rule {
    Wish::Kind kind;
    std::vector<std::string> patterns; // the first is what most people say
    Net net = Net::Narrow;
};

// The ways to send away what is shown, behind those that only this thing has.
std::vector<std::string> hiding(const std::string& name, std::vector<std::string> others)
{
    const std::string thing = "{the} (|||||(little|whole)) " + name + " {panel} ";
    others.insert(others.begin(),
        {"{hide} ({the}|{the}|) " + name, "{hide} " + thing + "(|{from sight})",
            "({let us} (put|take|make|get|turn|move|(tuck|switch|send|clear|fold))|i (want|need)|"
            "can) "
                + thing + "{away}",
            "i do not (want|need) (to (see|look at) " + thing + "(anymore|any more|)|" + thing
                + "(on {the} (bar|screen)|(showing|up|open) (anymore|any more|)))",
            thing
                + "(can go (away|)|off|(is|are) (in (the|my) way|distracting (me|)|(blocking|"
                  "covering) (my|the) (view|screen)))",
            "(i (do not (want|need)|have (read|seen)|am {done} with)|) " + thing
                + "{more} {be gone}"});
    return others;
}

std::string noLongerNeeding(const std::string& name)
{
    return "(i|we) (do not (want|need) {the} " + name
        + " (anymore|any more)|no longer (want|need) {the} " + name + ")";
}

// The first that fits counts, so what is narrow stands before what is wide.
const std::vector<Rule> rules = {
    {Nothing,
        {"(stop|stop|wait|wait|wait a (moment|second|minute)|{please} stop talking|be quiet|"
         "never mind|hold on|(one|just a) (moment|second)|no|no thanks|not yet|not now|"
         "cancel (that|)|forget it|okay|yes)",
            "(well done|(good|great|nice) ({chips}|plan)|i (like|love) {the} {plan})"}},
    {LookAway,
        {"(((do not|never|(can|could|would) you not) (look|watch|listen|record|film|spy)|"
         "stop (looking|watching|listening|recording|filming|spying)) (at|to|on|) (me|us|this|that|"
         "here|anything|{the} ({screen}|password|voice|conversation|meeting|call)|)|look away) "
         "(now|anymore|) ((while|until|because|i) {whatever}|)"},
        Net::Wide},
    {EndForToday,
        {"(let us stop (|for today)|that is (enough|all|it) for today)",
            "(i (want|would like|need|have) to (stop|quit|finish)|let us (finish|call it a day|"
            "wrap up)|(i am|we are) {done} for (today|the day|tonight))",
            "(i (want|would like) to stop|enough) for today"}},
    {EndForToday,
        {"((i am|we are|) {done}|(that is|) (enough|all|it)) for (now|the moment|a while)"},
        Net::Wide},
    {HidePlan, hiding("{plan}", {})},
    {HideGuide,
        hiding("{guide}",
            {"((i am|we are|) {done} (with|reading) {the} {guide}|"
             "i do not need {the} {guide} anymore)"})},
    {HideChips,
        hiding("{chips}",
            {"((no more|(that is|) enough (with|of|) ({the}|)|{please} stop (with|) {the}) {chips}|"
             "{please} stop suggesting (things|stuff|)|i do not (need|"
             "want) {the} {chips} anymore)"})},
    {HidePlan, {noLongerNeeding("(plan|list|checklist)")}, Net::Wide},
    {HideGuide, {noLongerNeeding("{guide}")}, Net::Wide},
    {HideChips, {noLongerNeeding("{chips}")}, Net::Wide},
    {ChallengeStepDone,
        {"i (have|just|) (done|did|finished|completed) (a|the|another|one|the next|today's) (step|"
         "step|task) (of|in) (the|my) challenge"}},
    {Challenge,
        {"({let us} (start|start|begin|make|create|(set up|do|try|kick off|launch|take on|make me|"
         "give me|set me|create me|join|sign me up for|(put me on|start me on|come up with|design|"
         "set|build|take up|go for|turn (this|that|it) into|make (this|that|it))))|{i want}|(i am|"
         "we are) (up|ready) for) a {sort} challenge ({for}|{for}|)",
            "({please} challenge me (to {goal}|)|{i mean to} challenge myself ({for}|)|(new|"
            "thirty day) challenge ({for}|{goal}|)|{let us} get a {sort} challenge (going|"
            "started))",
            "{i mean to} (build|form|start|make|get into) (a|the) {sort} habit ({for}|)",
            "{i mean to} ({goal} (for (thirty days|the next thirty days)|(every day|"
            "daily) for a month)|(try|do) (a month|thirty days) of {subject})"}},
    {StepDone,
        {"(done|done|(okay|all|) {done}|(i am|i am|that is|it is|this is|we are) {done}|i did (it|"
         "that|this))",
            "((i am|we are|) (all|already|finally|||) {done}|(i am|we are) through|"
            "(i|) got done) with {this step} (|||next)",
            "({this step} (is|is|is|has been)|i am|we are|that is (it|been|that|this one)) (all|"
            "already|now|finally|) {dealt with} (already|||next)",
            "(i|i have|i have|we|we have|) (already|just|finally|||) (did|done|finished|completed|"
            "(took care of|taken care of|handled|sorted|dealt with|wrapped up|finished (up|off|"
            "doing)|nailed|managed (to (do|finish)|))) ({this step}|{this step}|{this step}|"
            "what you (said|asked|told me)) (already|||next)",
            "((i|i have|we|we have) (already|just|) (finished|completed)|(step|task|(this|"
            "that) {step}) {done} (||next)|(i|i have|) got {this step} {dealt with}|(i|"
            "i have|) (wrapped {this step} up|knocked {this step} out|(ticked|checked|"
            "crossed) {this step} off)|(that is|) (one|another one) down)",
            "{please} ((mark|mark|(consider|count|set|call)) {this step} (as|to|) {done}|"
            "mark (as|) {done}|(tick|check|cross|mark|(scratch|strike)) ({this step} off|"
            "off {this step}) (|||the list|my list)|(tick|complete) {this step})",
            "(({let us}|{let us}|we can|(i am|we are|) ready to) (move on|(go|go on|move|move on|"
            "continue|proceed) to the next {step})|(on to|onto|(i am|"
            "we are|) ready for) the next {step}|moving on|(that|it) worked next)"}},
    {ShortenPlan,
        {"(({ask}|{verb}|) {somehow} (plan|list|checklist) {somehow} shorter|({ask}|"
         "{verb}|) {somehow} (shorter (plan|list|checklist)|fewer (steps|tasks))|{the} (plan|list|"
         "checklist) is (way|far|much|) too long|{somehow} too many (steps|tasks)|"
         "{please} make it {somehow} shorter)"},
        Net::Wide},
    {SplitPlan,
        {"{let us} ((split|split|change|rewrite|simplify) {the} {plan} (into smaller steps||)|"
         "make it (simpler|easier))",
            "{let us} (split|break|divide|chop|cut|slice) (it|this|that|them|these|things|"
            "{the} {plan}|(this|each|every) (step|task)|{this step}) (up|down|apart|in two|in half|"
            "further|(up|down|) (into|in) ({smaller}|{smaller}|more|(two|three|a few|"
            "several)|) {pieces}) (|||further|more|a bit|a bit more|a little (more|))",
            "{let us} ((split up|break down|break up|divide|divide up|simplify|refine|split|"
            "(subdivide|chunk)) (it|this|that|things|{the} {plan}|{this step}) (||||more|further|"
            "a bit)|simplify|dumb (it|this|that) down)",
            "{let us} (make|make|make|keep) (it|this|that|them|these|things|{the} {plan}|(the|this|"
            "each) step) (|||a bit|a little|much|more) {smaller} (||||to (follow|do))",
            "({show}|{please} (go in|use|take|make)) (a|) {smaller} (steps|steps|tasks|plan|"
            "version)",
            "(this is|that is|it is|(these|those|they) are|{the} {plan} (is|are)|{this step} (is|"
            "feels|seems)|) (|||way|a bit|a little|far|all|still) (too {too big}|too {too big}|"
            "too much (at once|for me|for one step)|a bit much)",
            "{please} add more (detail|details|steps) (to {the} {plan}|)"}},
    {SkipStep,
        {"{let us} skip ({this step}|{this step}|)",
            "((i|we) (will|) skip {this step}|{let us} (leave {this step} out|"
            "pass on {this step}))"},
        Net::Rare},
    {ReopenStep,
        {"({please} undo (that|it|{this step}|)|{please} take (that|it) back)",
            "{please} ((reopen|untick|uncheck) {this step}|(mark|set) {this step} (as|to) (open|"
            "not {done}|undone|unfinished)|go back (a|one) step|go back to the (last|"
            "previous) {step})",
            "i (ticked|checked|marked) {this step} (off|) (by (mistake|accident)|too early)"},
        Net::Rare},
    {StartOver,
        {"{let us} (start|begin) ({the} {plan}|) (over|again|anew|from scratch|"
         "from the beginning)"},
        Net::Wide},
    {AddStep,
        {"{please} add (a|another|one more) (step|step|task|item) ((to|called|for|"
         "about|) {errand}|)",
            "{please} (add|put) {errand} (to|on|in) {the} {plan}"},
        Net::Rare},
    {AddStep,
        {"({i mean to}|(i|we) (should|(still|also) (need|have) to)) {what} (and|) {please} "
         "(add|put) (it|this|that|them|those) (one|) (too|as well|) (to|on|in) {the} {plan}",
            "{please} add a {sort} (step|task|item)"},
        Net::Wide},
    {RemoveStep,
        {"{please} (remove|delete|drop|leave out|take out|cross out) ((this|that) (step|task|item)|"
         "the ({subject} (step|task|item)|(step|task|item) (about|with|for|called|to) {subject}))"},
        Net::Rare},
    {Progress,
        {"(how far (along|) (am i|are we) (along|in|with (it|this|{the} {plan})|)|"
         "what is my progress)",
            "(how many {pieces} (are|do i have|have i) (left|{done}|done|to go|"
            "still open) (to do|)|how am i doing|how much (have i done|"
            "of {the} {plan} is {done}))"},
        Net::Rare},
    {NextStep,
        {"(what is next|what is next|what (should|do) i do (now|next)|where do i (start|begin)|"
         "what comes next|what is the next step)",
            "(what|(which|what) {step}) (is|comes) (up|) (next|first|after (this|that))",
            "(what is|what was|which is|{show}|{please} (tell me|remind me) (what is|of|about)|"
            "{please} (read|read me|repeat|name)|) (the|my|our) (next|first|current) {step} (|||"
            "to do|on (the|my) list|in the plan|i (should|need to|have to) do)",
            "what (do|should|shall|can|must) (i|we) (have to|need to|||) (do|be doing|work on|"
            "start (with|on)|begin with|tackle|focus on|be working on) (next|first|now|today|"
            "(from here|after (this|that))|)",
            "(where|how) (do|should|shall|can) (i|we) (start|begin|get started|go from here|"
            "continue|(proceed|go on|pick up|carry on))",
            "(now what|what now|what next|next|what else|what is (left|still open|remaining|"
            "coming up) (to do|next|)|how much is left (to do|)|what is (still|next|"
            "left|||) on (my|the) ({plan}|agenda) (today|))",
            "(what (else|still|) (needs|has) (doing|to be done|to happen) (next|first|)|"
            "(is there|) anything (else|left|more) to do|what is the plan (now|for today|"
            "from here)|what (else|) (do i have|have i got) (left|to do|left to do)|what remains)",
            "(where (was i|were we|am i|are we) (|||at|up to|in the plan)|where did (i|"
            "we) (leave off|stop)|(what|which) {step} (am i|are we|was i) (on|at))",
            "what (was i|were we|am i|are we) (supposed to|meant to||) (do|doing|be doing|"
            "working on) (next|)",
            "({please} ((tell|remind|show) me|let me know)|{i do not know}|i (forgot|"
            "want to know)) (what to (do|work on)|(where|how) to (start|begin|continue)|"
            "what is next|what comes next|where (i was|we were|(i|we) left off)|(what|"
            "which) {step} (i am|we are) on|what (i|we) (should|need to|have to|(am|was|"
            "are) supposed to) (do|be doing|work on)|what (i am|i was|we are|we were) (doing|"
            "working on)) (next|first|)"}},
    {Help,
        {"(what can you do|what can you do|help|help me|who are you)",
            "(i need help|can you help (me|)|what can i say|what are you|how do you work|"
            "how can you help (me|)|what can you help (me|) with)"}},
    {ExplainStep,
        {"(i do not understand|{please} explain) (this|this|the|that) step",
            "(i (still||) (do not|do not|did not|can not) (quite|||) (understand|get|follow|"
            "figure out) (this|that|it|{this step}|you|what (you mean|to do|{this step} means)|)|"
            "i am not (following|getting (it|this))|{i do not know} i (understand|follow|get it)|"
            "you (have|) lost me|i can not figure {this step} out)",
            "{please} (explain|clarify|elaborate (on|)|expand on|go over|say more about|"
            "tell me more (about|)|(go into|give me) more (detail|details) (on|about|)|(walk|talk|"
            "take|guide) me through|help me understand) ({this step}|{this step}|) (|||to me|a bit|"
            "in more detail|(more|further|better|to me again))",
            "({please} (be (more specific|clearer)|spell {this step} out|(say|put|"
            "explain) {this step} (more (simply|clearly)|differently|another way|in (plain english|"
            "(other|simple|simpler) (words|terms))))|({show}|) (an example|an explanation|"
            "clarification|more (detail|details|explanation)) (|(on|of|about|for) {this step}))",
            "i am (|||a bit|a little|totally|so|still) (stuck|stuck|confused|lost|(unclear|puzzled|"
            "stumped)) (|||(on|with|by|about|at) {this step})",
            "(what does ((this|that|the) {step} mean|{this step} (involve|entail))|"
            "what (do you mean|is meant) (by {this step}|)|what is (this|that|the) (step|"
            "task) (about|for|asking (for|me to do|)|))",
            "(how (do|should|can|would) i|how am i supposed to|{please} (show|tell) me how to|"
            "{i do not know} how to) (do|do|start|approach|tackle|go about) {this step}",
            "({please} help (me|)|i need help|i am (having trouble|struggling)|"
            "i have trouble) with (this|that|the) {step}",
            "{this step} (is (a bit|) (unclear|confusing|not clear)|makes no sense|"
            "does not make (any|) sense|confuses) (to me|me|)",
            "({i do not know}|i do not understand) what {this step} (means|is about|wants|"
            "is asking (for|))"}},
    {Chips,
        {"{show} (some|some|the|a few|my|more|a couple of|) {chips} (|||||to (click|click on|tap|"
         "pick from|choose from))",
            "((do you have|have you got|got|are there|) any (other|good|||) {chips}|{chips})",
            "(what are (my|the|our) {chips}|what {chips} (do i have|are there|do you have))",
            "{please} (suggest|recommend|propose) (something|anything|a few things|"
            "some things) (|||to do|i (can|could) do)",
            "(what (do|would|can) you (suggest|recommend|propose)|what (can|could) i ask (you|)|"
            "i (am|have run|ran) out of ideas)",
            "({show}|what are|any thoughts on) ((something|things|a few things) (to|i (can|could))|"
            "what i (can|could)) (click|click on|tap|pick|pick from|choose|choose from|ask|try|do)",
            "({please} ((put|show) (some|the) {chips} (on|in) the bar|(bring|"
            "put) the {chips} (back|up))|some {chips} would (help|be (nice|good|great|helpful)))"}},
    {Steps,
        {"({show}|what are) (the|the|all|a few) steps {for}",
            "({please} ((walk|talk|run|take) me through|break down|go (over|through))|"
            "what is) the (steps|process|procedure) {for}",
            "({show}|{make}|{please} list) (a|a|the|my) {kind of} (checklist|check list|to do list|"
            "task list|steps|list of (steps|tasks|things to do)) ({for}|{for}|)",
            "(what|which) (are the steps|steps (do i need|are there|are needed|should i (take|"
            "follow)|does it take)) ({for}|{for}|)",
            "what ((do i (need|have) to do|does it take) to {goal}|would the steps be {for}|"
            "is involved in {doing})",
            "(steps|checklist|to do list) {for}",
            "{please} (show|show me|open|bring back|bring up) (the|my|our) plan"}},
    {Plan, {"{i mean to} {what} ({make}|{show}) a plan for (it|this|that) (one|)"}, Net::Wide},
    {Plan,
        {"({make}|{make}|{show}) a {kind of} plan ({for}|{for}|{for}|)",
            "(a plan|{i mean to} (choose|pick|find|start|begin|do|work on) (my own|a new|another|"
            "a different) (project|project|goal|idea)|(i have|start from|"
            "start with|) my own (project|goal|idea))",
            "{i mean to} {deed}", "{i mean to} {deed}",
            "({please}|{i mean to}) (plan|plan|plan out|map out|outline) (for|||) {project}",
            "({make}|{show}) a {kind of} (roadmap|road map|strategy|schedule|outline|timeline|"
            "project) {for}",
            "({please} (start|create|set up) a new project|(a|new) plan {for}|"
            "{please} put a plan together ({for}|)|what is a good (plan|strategy) {for}|"
            "how (should|do|can) i plan {project}|my (new|next|) (project|goal) is (to|) {project}|"
            "{please} break {project} down|{please} break down {project})",
            "(i am thinking (about|of)|i (need|want|would like|could use) help (with|)|"
            "{please} help me (with|out with)|i am planning on) {doing}",
            "i am (planning|building|organizing|preparing) {project}"}},
    {Screen,
        {"((what is|what is|what do you see|what can you see) on (my|the) screen|what does (this|"
         "this|that|the) (error|error|message|error message) (say|mean)|what do you see)",
            "{please} (look at|look at|(take|have) a look at|read|check|explain|(read out|read me|"
            "describe|summarize|summarise|sum up|review|inspect|look over|proofread|scan)) (this|"
            "that|it|{the} {kind of} {shown}|{the} {shown}) (|||to me|out loud|on {the} {screen})",
            "{please} ((take|have) a look|check|look|check (this|it) out|(check out|"
            "make sense of) (this|{the} {shown})|((take|have) a look at|look (at|over)|check|"
            "read) what i (have|have got|wrote|did|am doing))",
            "({please} (tell me|read|describe|explain|look at|see|check)|) what (is (on|"
            "in) {the} {screen}|you (can|) see {more}|(this|it|that|{the} {shown}) (says|means|is)|"
            "i am looking at|is wrong (|with {machine}|with (this|my) {some})|went wrong|"
            "is going on)",
            "((do|can) you see|are you seeing) (this|that|it|anything {more}|what {more}|(any|"
            "{the}) {shown})",
            "what does (this|that|it|{the} {kind of} {shown}) (say|mean|do|show)",
            "what is (this|that|(this|that|the) {shown}) (|||about|for|saying|telling me)",
            "(what is (wrong|the problem|the matter|the issue|going on|going wrong|happening|"
            "broken|failing) (|with {machine}|with {the} {shown})|what is up with {machine}|"
            "what (happened|went wrong|broke|do i have open)|(what|where) (am i|did i|"
            "have i) (doing|do|done|go|going) wrong|(did i do|am i doing|see) (something|"
            "anything) wrong|what am i (looking at|seeing|missing))",
            "(why|how come|(any idea|do you know|{please} tell me|i do not (know|"
            "understand)) why) (is|does|did|will|do|are|can|) (not|) {machine} (is|does|"
            "will|) (not|) (working|work|load|loading|compile|run|start|fail|failing|broken|crash|"
            "crashing|not {anything})",
            "why (is|does|did|will|do|are) (not|) (this|{the} {shown}|my (app|program|build|test|"
            "tests|script)|it (say|saying|show|showing|do|doing|keep|giving)) {anything}",
            "why (am i (getting|seeing)|do i (get|see|keep getting)|is there|can not i|"
            "can i not) ({the} {shown}|log in|save {this step}|{anything})",
            "({machine}|something|nothing) (still|||) {fails}",
            "(something (is|went|looks|has gone) wrong {more}|nothing (works|happens|is (working|"
            "happening))|i can not get {machine} (to (work|run|load|compile)|working))",
            "(i (am getting|get|got|have got|keep getting|see|am seeing|have|ran into|hit|"
            "am stuck on)|there is|{machine} (shows|gives me|is (showing|giving me)|throws|threw|"
            "keeps (throwing|showing|giving me))) (an|this) {kind of} {error} ((in|on|with|about|"
            "that|from|saying) {anything}|||)",
            "((an|this) {kind of} {error} (popped up|came up|appeared|showed up|keeps (popping|"
            "coming) up)|it (says|is saying) {more} (error|denied|failed|invalid|"
            "not found) {more})",
            "({please}|how (do|can) i|how to) (fix|solve|debug|resolve|find) (this|that|it|"
            "{the} {shown})",
            "((is there|are there|where is|can you (spot|find)) (a|any|the|) (error|errors|mistake|"
            "mistakes|bug|problem|typo|anything wrong|something wrong) {more}|(is|does) (this|"
            "{the} {shown}) (look|) (right|correct|okay|good) (to you|)|what do you (think|"
            "make) (of|about) (this|{the} {shown}))",
            "({please} help (me|)|i need help) with (this|{the} {shown})",
            "(what|which|where|who|is there) {more} on (my|the|this) (screen|page)"}},
    {Guide,
        {"{show} (a|a|the) {kind of} {guide} ({for}|{for}|)",
            "(how (do|can|would|should) (i|you|we)|how to|{please} (show|teach|tell) me how to|"
            "what is the (best|easiest) way to|how does one) {deed}",
            "((is there|are there|do you have|have you got|got|do you know|where (can|"
            "do) i find) (a|any)|any) {kind of} {guide} ({for}|{for}|)",
            "({please} (walk|guide|take|talk) me through {subject}|{guide} {for})",
            "(({show}|what is) the (command|link) (|{for})|(what|which) (command|link) (do i (need|"
            "use|run|type)|should i (use|run|type)) (|{for}))"}},
    {Thinking,
        {"{let us} compare ({query} (and|with|to) {some}|two (databases|{topic} (books|tools|"
         "apps))|(these|the) two {some}|{query})",
            "{please} (think (|||hard|carefully|deeply) (about|through|over) {query}|think (it|"
            "this|that) (through|over)|(research|analyze|analyse|evaluate|assess|weigh|weigh up|"
            "debug|investigate|look into|dig (deeper|) into|contrast|reason (through|"
            "about)) {matter}|give (it|this|that) some thought)",
            "(what (is|are)|{show}|{please} (explain|list|do)|) (the|a) (main|||) (difference|"
            "differences|comparison|pros and cons|advantages|disadvantages|benefits|drawbacks|"
            "downsides|upsides|risks|trade offs|tradeoffs|analysis|deep dive) (between|of|on|"
            "into) {query}",
            "(which|what) (|||one|{some}) (is|would be) (better|best|faster|"
            "cheaper) ({some} or {some}|{more})",
            "(which (one|{some}|) (should|do|would) (i|we|you) (choose|pick|use|take|buy|get|"
            "go with|recommend) {more}|((should|shall) (i|we) (use|buy|choose|pick|take|learn|rent|"
            "go with|get)|would you (go with|choose|pick|recommend)) (|{some}) or {some})",
            "({please} help me|i can not|i (need|have) to|i am trying to) (decide|choose|"
            "pick) (between {some}|between {some} and {some}|(whether|which|what) {anything}|)",
            "(i am (torn|deciding|choosing|undecided|stuck) between {some}|"
            "{i do not know} (whether (to|i should)|if i should) {some} or {some}|"
            "is it worth {doing})",
            "(how (does|do) {some} (compare|differ|stack up) {more}|is {some} better than {some}|"
            "{some} versus {some})"}},
    {Search,
        {"{let us} ((search for|search {web} for|look up) {query}|(search|search|google) {matter})",
            "{please} (find out|find out about|(browse|check|ask|look) {web} (for|about)|(do|"
            "run) a (web|google|internet|quick|) search (for|on|about)|see what {web} says about|"
            "find (me|)|go {web} and (find|look for)|(hunt|track) down|web search (for|)) {query}",
            "{please} (look (it|this|that) up ({web}|)|(search|check|look) {web}|look {query} up)",
            "(what (is|are)|{show}|{please} (check|read me)|is there|) (the|any|today's|"
            "in the) (latest|latest|current|recent|) (news|headlines|updates) (|today|(about|on|in|"
            "from) {query})",
            "((what is|how is|{show}|{please} check) the (weather|forecast) (like|) (today|"
            "tomorrow|in {place}|{more})|what is new (today|in {query})|(will it|"
            "is it going to) (rain|snow) {more})",
            "(what (is|are) the (latest|current|newest|price of|exchange rate)|"
            "what does {web} say about|({show}|) (information|info) (on|about)) {query}"}},
    {Greeting,
        {"(hello|hello|hi|hey) (|||there)",
            "(are you (there|listening)|can you hear me|good (morning|afternoon|evening)|"
            "how are you (doing|) (today|)|how is it going)"}},
    {Thanks,
        {"(thanks|thank you) (|||very much|so much|a lot) (||||for your help)",
            "(bye|bye bye|goodbye|see you|that (was helpful|helps|helped))"}},
    // Wider nets, for what has the form of a question or a request. None of them ticks a step or
    // starts a challenge.
    {Nothing, {"(shut up|go away|leave me alone)"}, Net::Wide},
    {SayAgain,
        {"(i did not (hear|catch) (that|you|it)|pardon (me|)|come again|what did you say)",
            "(i did not (hear|catch) (that|you|it)|) {please} (repeat|(say|repeat) (it|that) "
            "(again|once more|)) (|(more|) (slowly|slower|clearly|loudly|louder))"},
        Net::Wide},
    {EndForToday,
        {"({please} (quit|exit|quit quillfern|(end|close|quit|exit|leave|stop) (the|this|"
         "our) (session|conversation|call|talk)|stop (listening|recording)|hang up))"},
        Net::Wide},
    {SplitPlan,
        {"{ask} {somehow} (steps|step|tasks|plan) {somehow} (simpler|easier|smaller|shorter)",
            "({order}|turn|is there|can (this|it|that|they) be) {somehow} (broken (down|up|into)|"
            "split (up|into)|simplified|substeps|subtasks|sub (steps|tasks)|(smaller|simpler|"
            "easier|shorter|bite (size|sized)|manageable) ({pieces}|version)) {more}",
            "((smaller|simpler|easier|more (granular|detailed)) ({pieces}|plan|)|shorter (steps|"
            "plan)|({the} (steps|tasks|step|plan) (is|are|feel|feels|seem|seems|look|"
            "looks) {somehow} (huge|big|hard|difficult|complicated|overwhelming))|(this|it|"
            "that) is (all|so|) overwhelming|i am overwhelmed)"},
        Net::Wide},
    {Steps,
        {"({order}|{verb} (down|up|out|together)|what|which) {somehow} (steps|step by step (list|)|"
         "checklist|tasks|to do list|task list|(what|everything) (i|we) (need|have) to do) (for|to|"
         "in|of|involved in|how to|(are|do i need|i need|are needed) (for|to)) {subject}"},
        Net::Wide},
    {Plan,
        {"({order}|{verb} (up|out|together)) {somehow} ((plan|roadmap|road map|strategy) {for}|"
         "planning {project})",
            "((my|our) (goal|aim|dream) is to {any deed}|{please} help me get (started|"
            "going) (with|on) {subject}|(i am|we are) (working on|starting|building|"
            "writing) {project} and (i|we|) (need|want|could use) a plan)",
            "{ask} (help me|) plan (it|this|that) (out|)"},
        Net::Wide},
    {ExplainStep,
        {"({ask} {somehow}|) (explain|clarify|rephrase|elaborate on) {this step} {somehow}",
            "({question}|{ask}) {more} (this|that|current) (step|task) (mean|means|work|works|"
            "involve|involves|about|for|need|)"},
        Net::Wide},
    {NextStep,
        {"((what|which|where) {somehow} (do|tackle|work on|step|task|go|start with|up) (next|"
         "first)|what (should|do|shall) {somehow} (next|first)|(what|which|"
         "{order}) {somehow} (next|first|current) {step} {somehow}|(what about|) after that|"
         "then what|what then)",
            "{let us} (go on|continue|carry on|keep going|resume|pick up) (with (it|this|that|"
            "{the} {plan})|(from||) (where (i|we) (left off|stopped|were)|there|here)|)"},
        Net::Wide},
    {Screen,
        {"((why|what) {anything}|{question} {more}|({ask}|{verb}) {somehow}) (my|the|this|"
         "that) (screen|error|errors|warning|exception|{code}|terminal|dialog|pop up|popup|log|"
         "output) (|say|mean|says|means|about|is|comes from)",
            "({question}|{ask}) {somehow} (wrong|broken|failing|crashing|complaining|problem is|"
            "issue is) (about|with {machine}|with (this|my) {some}|)",
            "i (do not|can not) (understand|get|read|figure out|fix|"
            "make sense of) {the} {kind of} {shown}",
            "({question}|{order}) {more} (on (my|the) (screen|display|monitor)|(this|that|"
            "the) {shown} (says|means|is (saying|about|telling me)|mean|say))"},
        Net::Wide},
    {Guide,
        {"({order}|{verb} up|find) {somehow} (guide|tutorial|walkthrough|instructions|link|"
         "command) {for}",
            "((how (do|can|would|should) (i|one)|how to|{please} ((show|teach|tell) me|"
            "explain) how (to|i can)|{i do not know} how to|i (want|need|"
            "would like) to know how to) {any deed}|{please} (show me how|guide me (on|in|"
            "with)) {query})",
            "(how (do|can|would|should) (i|you|we|one) go about {doing}|"
            "{please} teach me (to {goal}|{subject}))"},
        Net::Wide},
    {Chips,
        {"({order}|what|any|(do you have|have you got|got) (any|some)|"
         "i am open to) {somehow} (chips|suggestions|options|ideas|choices|buttons|actions|"
         "recommendations) ((on|for|about|of) what {more}|(to|i can|i could) {somehow}|"
         "on the bar|)",
            "what (else|other things) (can|could|should) (i|we) (do|try)"},
        Net::Wide},
    {Thinking,
        {"((what|which|is|are|would|should|how) {more} (better|best|worse|smarter|cheaper|"
         "faster) {more} or {some}|({please} tell me|) how {some} (different|differ|differs|"
         "compare|compares) {more}|({question}|{order}) {somehow} (pros and cons|(difference|"
         "differences|choice|comparison) between|comparison of) {query})",
            "(should (i|we) {some} or {some}|{some} or {some} (which (one|)|(which|"
            "what) (one|) (is better|should i {more}|would you {more}))|(which {some} is|"
            "is {some} or {some}) (better|best) {more}|{please} help me (choose|pick) {some})"},
        Net::Wide},
    {Search,
        {"({please} (look for|check {web}) {query}|{ask} {somehow} (search|find|check|"
         "look up) {query} {web}|what is (happening|going on|new) in the (world|news) {more})",
            "({please} google (how|what|who|where|why) {query}|{please} look {web} {query}|"
            "i am looking for a (good|cheap) {some}|who (won|invented) {query}|how much (does|"
            "do) {some} cost {more}|what is (trending|the exchange rate) {more})"},
        Net::Wide},

    // The ear has to expect a denial, or it hears the request.
    {Denial,
        {"(i am|i am|it is|that is|this is|we are|) not (|||quite) ({done}|{done}|ready) (|yet|"
         "with {this step})",
            "(i|we) (have not|did not|never|can not|will not) (done|do|did|finish|finished|"
            "complete|completed|start|started) ({this step}|) (yet|)",
            "(please||) (do not|do not|do not|never) (hide|close|remove|show|show me|make|start|"
            "change|split|read|look at|explain) (a|the|the|my) ({plan}|{guide}|{chips}|challenge|"
            "screen)",
            "(do not|do not|never|no need to|you do not (need|have) to|"
            "i do not want (you|) to) (search {web}|search for {query}|look (it|that) up|"
            "compare (them|that)|think about it|mark {this step} (as|) {done}|(tick|"
            "check) {this step} off|move on|go to the next step|make it {smaller}|break it down|"
            "explain|read this|{deed})",
            "((i|we) do not (need|want)|no|i (did not|never) (ask|asked) for) (a|a|any|"
            "the|) ({plan}|{guide}|{chips}|challenge|help) (|||{for})",
            "(i am not (stuck|confused|going to {deed})|let us not (move on|{deed})|"
            "{this step} is not {done}|nothing is wrong|there is no (error|problem))",
            "((i am|it is) (almost|nearly) {done}|when (i am|it is|will {this step} be) {done}|"
            "i will be {done} (soon|later))",
            "((i|we|it|that|this|you|there) {whatever}|) (not|never|no) {whatever}"}},
};

// "second" in "I finished the second step"
QString placeIn(const QString& words)
{
    static const QRegularExpression place(
        "\\b(?|(first|second|third|last) (?:step|task|item|part|one|thing|bit)|step (one|two|"
        "three)) ");
    return place.match(words).captured(1);
}

Wish wholeWishIn(const QString& text)
{
    static const auto wordings = [] {
        std::vector<std::pair<Wish::Kind, Wording>> all;
        for (const Rule& rule : rules)
            for (const std::string& pattern : rule.patterns)
                all.emplace_back(rule.kind, Wording(QString::fromStdString(pattern)));
        return all;
    }();
    const PlainWords words(text);
    // "Done?" reports nothing, but "Can you tick it?" asks for it.
    static const QRegularExpression polite("\\b(can|could|would|will|shall) ");
    const bool isInDoubt = text.trimmed().endsWith('?') && !words.text().contains(polite);
    for (const auto& [kind, wording] : wordings)
        if (const auto subject = wording.subjectIn(words)) {
            const bool isStep = kind == StepDone || kind == SkipStep || kind == ReopenStep
                || kind == ExplainStep || kind == SplitPlan;
            return Wish{kind == StepDone && isInDoubt ? Nothing : kind,
                isStep ? placeIn(words.text()) : *subject};
        }
    return {};
}

bool isCourtesy(const Wish& wish)
{
    return wish.kind == Greeting || wish.kind == Thanks || wish.kind == Help;
}

// Whether a request behind these words still stands. "I have never done this" only gives a reason.
bool leadsUpToRequest(const QString& text)
{
    static const Wording reason(
        "(no|(i|we) (do not (know|understand|like|see)|can not|have never|am not (good|"
        "familiar)) {more})");
    const PlainWords words(text);
    return !words.holdBack() || reason.subjectIn(words);
}

// "Make a plan for it" is about what was said before, and so is "Put that on the list, too".
Wish withSubject(Wish wish, const QString& before)
{
    static const QRegularExpression noSubject(
        "^(?:(?:it|this|that|them|those|me|us)(?: one)?(?:,? too| as well)?)?$",
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression end("[\\s,.;:!?]+$");
    // "I should probably put that on the list" names no step. But a plan may be for Go.
    static const QRegularExpression fillers("^(?:(?:probably|maybe|really|just|also|go|do)\\b ?)+",
        QRegularExpression::CaseInsensitiveOption);
    const bool isStep = wish.kind == AddStep && !wish.subject.isEmpty();
    const QString subject = isStep ? QString(wish.subject).remove(fillers) : wish.subject;
    if ((wish.kind == Plan || isStep) && subject.contains(noSubject))
        wish.subject = QString(before).remove(end);
    return wish;
}

QStringList clausesOf(const QString& text)
{
    static const QRegularExpression end(
        "(?<=[,.;:!?])\\s|\n|\\s[-–—]\\s|\\s(?=because\\s|so (?:that|i|we)\\s)");
    return text.split(end);
}

// "I haven't done that", but not "I haven't done the dishes".
bool deniesDeed(const QString& text)
{
    static const Wording denial(
        "(no|no wait|) ((i|we) (have not|did not) (yet|) (do|done|finish|finished|complete|"
        "completed|start|started|(mean to|) (do|say|tick)|mean (to|)|) ({this step} (all|)|"
        "all of {this step}|anything|{done}|(that|) i (am|was) {done}|) (yet|)|(i|"
        "we) have not {some} (it|that|this|them|any) yet|((i am|i was|we are|it is|that is|this is|"
        "{this step} is)|) not ((quite|) (({done}|ready) (with {this step}|) (yet|)|yet)|"
        "yet {done}|quite|completely|entirely|all of {this step})|(i am|"
        "we are|) not (quite|) ((there|through) yet|that far (yet|))|(that|it|"
        "this) (was (a mistake|wrong|not {done})|is not (true|right|correct))|that is wrong)");
    return std::ranges::any_of(clausesOf(text),
        [](const QString& clause) { return denial.subjectIn(PlainWords(clause)).has_value(); });
}

// The thing or the deed that somebody names when asked for one
std::optional<QString> goalIn(const QString& text)
{
    static const Wording goal(
        "((it is|it is about|maybe|) {named}|(i|we) ((want|need|would like|would love) (to|)|"
        "have to|(will|would|) (choose|chose|pick|picked)) {project})");
    static const Wording errand(
        "(i|we) (want|need|would like|would love|have) (to|) ((think|go|see|be|know|leave|wait|ask|"
        "tell|say|call|answer|hear|check|charge|look at|(talk|speak) (to|with)|take (break|shower|"
        "nap)|get (going|sleep)) {whatever}|(little|bit of|) (minute|moment|second|"
        "time) {whatever}|start|begin|get started|try|work|play|talk|run|rest|pause|relax|sleep|"
        "shower|hurry|exit|(your|) help|eat (|breakfast|lunch|dinner)|(use|) (bathroom|toilet)|"
        "{whatever} (it|this|something|you) {whatever})");
    static const Wording toOthers(
        "((give|get|bring|show|tell|remind) me {whatever}|(turn|switch|put|take) {whatever} (on|"
        "off|up|down|away|out)|(turn|switch) (on|off) {whatever}|(check|look at|see you|(watch|"
        "mind) your|come (here|in|on)) {whatever}|sit down|have nice (day|evening|weekend|time)|"
        "question|idea|night|luck|it is (raining|snowing|working|for you|your turn|"
        "(getting|) (cold|hot|late|dark) (in|))|{please} (choose|pick|name|suggest) (one|"
        "something) {whatever}|minute|moment|(good|nice|pleased) to (know|meet you)|and you|"
        "(thanks|thank you) for {whatever}|(just|) testing|me too|guide|challenge|(speak|"
        "talk) (louder|slower|up))");
    static const Wording toProgram(
        "(({i mean to}|) ((change|open|close|hide|start|stop|mute|unmute) (my|your|this|) (voice|"
        "language|sound|volume|microphone|mic|settings|window|program|app|bar|browser|firefox|"
        "youtube)|set (timer|alarm) {whatever}|delete {whatever} project)|play (music|song))");
    const PlainWords words(text);
    for (const Wording* const other : {&errand, &toOthers, &toProgram})
        if (other->subjectIn(words)) return std::nullopt;
    return goal.subjectIn(words);
}

// "Undo" is about what was done last and not taken back yet. A changed list of steps stays.
bool isUndoOfChange(const QStringList& answersBefore)
{
    static const QRegularExpression change(
        "^(?:One moment, I am|I added|I removed|The steps are smaller)|(?:is|are) gone\\.$");
    static const QRegularExpression closing("^(?:Well done|Skipped)");
    int takenBack = 0;
    QString later;
    for (const QString& answer : answersBefore | std::views::reverse) {
        if (answer.contains(change)) return true;
        if (answer == std::exchange(later, answer)) continue; // it was said again
        if (answer.startsWith("I took that back")) ++takenBack;
        if (answer.contains(closing) && --takenBack < 0) return false;
    }
    return false;
}

// What the answers before it make of a text. After "Well done" a denial takes the step back, and
// after the question for a goal a thing or a deed is one.
Wish meantAfter(const QStringList& answersBefore, const QString& text, Wish wish)
{
    const QString answerBefore = answersBefore.isEmpty() ? QString() : answersBefore.last();
    static const QRegularExpression ofStep(
        "step|task|tick|check|mark|open", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression ofPlan("\\bplan", QRegularExpression::CaseInsensitiveOption);
    if (wish.kind == ReopenStep && !text.contains(ofStep) && isUndoOfChange(answersBefore))
        return {UndoChange};
    if (!wish.isRequest() && answerBefore.startsWith("Well done") && deniesDeed(text))
        return {ReopenStep};
    // "How to cook" is no question for a guide here.
    static const Wording lesson(
        "((i (want|would like) to know|teach me|) how to|teach me (to|)) {project}");
    const bool isForChallenge = answerBefore.contains(Wish::askingForChallenge);
    if (isForChallenge || answerBefore.contains(Wish::askingForGoal)) {
        std::optional<QString> subject;
        if (wish.kind == Unknown || wish.kind == Guide)
            subject = lesson.subjectIn(PlainWords(text));
        if (wish.kind == Unknown && !subject) subject = goalIn(text);
        if (subject) wish = {Plan, *subject};
    }
    if (isForChallenge && wish.kind == Plan && !wish.subject.isEmpty() && !text.contains(ofPlan))
        wish.kind = Challenge;
    return wish;
}

// Speech has no commas: "done with that what's next". Both parts have to be requests, unless the
// second begins as only a request does: "my exam is in May can you make a plan".
std::optional<Wish> firstOfTwoIn(const QString& text)
{
    static const Wording asking(
        "((can|could|would) you|(what|where|how) (should|do) i) {anything}");
    static const Wording quoting("{whatever} (say|says|said|ask|asks|asked) (me|)");
    auto starts = PlainWords(text).starts();
    if (starts.empty() || starts.size() > longestPair) return std::nullopt;
    starts.pop_back(); // a last word belongs to what is before it: "I can't get it done"
    for (const qsizetype start : starts) {
        const QString before = text.left(start), behind = text.mid(start);
        const auto first = wholeWishIn(before);
        if (!first.isRequest()
            && (!asking.subjectIn(PlainWords(behind)) || !leadsUpToRequest(before)
                || quoting.subjectIn(PlainWords(before))))
            continue;
        if (const auto second = wholeWishIn(behind); second.isRequest())
            return first.isRequest() && !isCourtesy(first)
                ? first
                : withSubject(second, first.isRequest() ? QString() : before);
    }
    return std::nullopt;
}

// A request may stand among other sentences, if none of them holds it back.
std::optional<Wish> firstAmongOthersIn(const QString& text)
{
    std::optional<Wish> found;
    QString before;
    for (const QString& clause : clausesOf(text)) {
        const auto wish = wholeWishIn(clause);
        if (wish.kind == Unknown) before = clause;
        if (wish.isRequest()) {
            if (!found || isCourtesy(*found)) found = withSubject(wish, before);
        } else if (found ? PlainWords(clause).holdBack() : !leadsUpToRequest(clause)) {
            return std::nullopt;
        }
    }
    return found;
}

}

Wish Wish::in(const QString& said, const QStringList& answersBefore)
{
    const QString text = firstCharacters(said, longestText);
    Wish wish = withSubject(wholeWishIn(text), {});
    if (!wish.isRequest()) {
        auto part = firstOfTwoIn(text);
        if (!part) part = firstAmongOthersIn(text);
        wish = part.value_or(wish);
    }
    wish = meantAfter(answersBefore, text, wish);
    // "I'd like to start something new" doesn't say what.
    static const QRegularExpression anything(
        "^(?:\\w+ )?something(?: (?:new|else|different|now|today|instead))*$",
        QRegularExpression::CaseInsensitiveOption);
    if (wish.kind == Plan && wish.subject.contains(anything)) wish.subject.clear();
    // Nor does "Add an extra step"
    static const Wording nameless(
        "(extra|additional|further|other|different|separate|similar|better|important|longer|bigger|"
        "final|missing|quick|next|last|first|second|third|{smaller}|{too big})");
    if (wish.kind == AddStep && nameless.subjectIn(PlainWords(wish.subject))) wish.subject.clear();
    return wish;
}

std::vector<const char*> Wish::patterns()
{
    constexpr int weightOfFirst = 14;
    constexpr int weightOfRare = 3;
    constexpr int weightOfDenials = 3;
    std::vector<const char*> patterns;
    for (const Rule& rule : rules) {
        if (rule.net == Net::Wide) continue;
        patterns.insert(patterns.end(), (rule.net == Net::Rare ? weightOfRare : weightOfFirst) - 1,
            rule.patterns.front().c_str());
        for (const std::string& pattern : rule.patterns)
            patterns.insert(
                patterns.end(), rule.kind == Denial ? weightOfDenials : 1, pattern.c_str());
    }
    return patterns;
}
