#include "LiveModel.h"

#include "service/answers/Planner.h"
#include "service/answers/Topics.h"

#include <QRegularExpression>

namespace {

// The rest of the line that begins with the label.
QString lineAfter(const QString& label, const QString& text)
{
    const auto start = text.indexOf(label);
    return start < 0 ? QString() : text.mid(start + label.size()).section('\n', 0, 0).trimmed();
}

PlanText planOf(const QString& title, const QStringList& labels)
{
    PlanText plan{.title = title};
    for (const QString& label : labels)
        plan.tasks.push_back({stepID(label), label, plan.tasks.empty() ? "active" : "pending"});
    return plan;
}

QStringList stepsFor(const QString& subject)
{
    QStringList labels;
    for (const TopicStep& step : Topic::of(subject).steps) labels += step.label;
    return labels;
}

// In a guide's instructions a command may follow the step, in a plan its explanation.
const QRegularExpression guideStep("^\\d+\\. ([^:.]+?)(?: - |[:.]|$)");
const QRegularExpression planStep("^\\d+\\. (.+?)(?: - |$)");

// The steps that a numbered list names.
QStringList stepsIn(const QString& text, const QRegularExpression& step)
{
    QStringList labels;
    for (const QString& line : text.split('\n'))
        if (const auto match = step.match(line); match.hasMatch() && labels.size() < 9)
            labels += match.captured(1);
    return labels;
}

}

void LiveModel::prepare(const QString& instructions, std::set<QString> tools)
{
    m_instructions = instructions;
    m_tools = std::move(tools);
    if (PlanText plan = PlanText::in(instructions); !plan.tasks.empty()) m_plan = plan;
    if (const QString id = lineAfter("- challengeID: ", instructions); !id.isEmpty())
        m_challengeID = id;
    static const QRegularExpression openStep("\\[pending\\] id=(\\S+) — ");
    for (const auto& match : openStep.globalMatch(instructions))
        m_openChallengeSteps += match.captured(1);
}

std::vector<const char*> LiveModel::phrases()
{
    std::vector<const char*> phrases;
    for (const Rule& rule : textRules)
        if (*rule.phrases) phrases.push_back(rule.phrases);
    return phrases;
}

std::optional<LiveTurn> LiveModel::answer(const QString& text)
{
    // What the user works in may stand before a text: three paragraphs.
    if (text.startsWith("[quillfern current screen context]")) {
        const QString behind = text.section("\n\n", 3);
        return behind.isEmpty() ? std::nullopt : answer(behind);
    }
    if (PlanText plan = PlanText::in(text); !plan.tasks.empty()) m_plan = plan;
    const bool isMessage = text.startsWith("[quillfern ");
    const auto answerBy = [&](const auto& rules) -> std::optional<LiveTurn> {
        for (const auto& rule : rules)
            if (text.contains(anyCase(rule.words))) return rule.turn(*this, text);
        return std::nullopt;
    };
    return isMessage ? answerBy(messageRules) : answerBy(textRules);
}

LiveTurn LiveModel::answerSpeech(const QString& words)
{
    LiveTurn turn{.speech = "I didn't catch that. Please say it again, or type it."};
    if (!words.isEmpty()) turn = answer(words).value_or(LiveTurn());
    turn.heard = words;
    if (turn.calls.empty() && !m_hasToldItsLanguage
        && m_instructions.contains("respond in Taiwan Traditional Chinese")) {
        m_hasToldItsLanguage = true;
        turn.speech = "我只聽得懂英文。請說英文，或用打字告訴我。";
    }
    return turn;
}

QString LiveModel::speechAfter(const LiveTurn& turn, const std::vector<Json>& responses)
{
    QString speech = turn.speech;
    for (std::size_t index = 0; index < std::min(turn.calls.size(), responses.size()); ++index) {
        const Json& response = responses[index];
        if (textOf(response, "result") == "error") speech = "That did not work.";
        if (const QString id = textOf(response, "challenge_id"); !id.isEmpty()) {
            m_challengeID = id;
            m_openChallengeSteps.clear();
            for (const Json& week : turn.calls[index].arguments.value("milestones", Json::array()))
                for (const Json& checkpoint : week.value("checkpoints", Json::array()))
                    for (const Json& step : checkpoint.value("steps", Json::array()))
                        m_openChallengeSteps += textOf(step, "id");
        }
        if (const Json sources = response.value("sources", Json::array()); !sources.empty())
            speech = "I found \"" + textOf(sources[0], "title") + "\".";
    }
    return speech;
}

LiveTurn LiveModel::call(const char* tool, Json arguments, const QString& speech) const
{
    if (!m_tools.contains(tool)) return {.speech = "I have no tool for that in this session."};
    return {.calls = {{tool, std::move(arguments)}}, .speech = speech};
}

LiveTurn LiveModel::showPlan(const QString& speech)
{
    return call("update_live_todo_plan", m_plan.toolArguments(), speech);
}

// A step as a card, with what can be copied or opened for it. The command stands in the session's
// instructions or belongs to the topic.
LiveTurn LiveModel::showCard(const QString& label, const Topic& topic) const
{
    QString command = lineAfter(label + ": ", m_instructions);
    QString detail;
    const auto known = std::ranges::find(topic.steps, label, &TopicStep::label);
    if (known != topic.steps.end()) {
        detail = known->detail;
        if (command.isEmpty()) command = known->copyable.value_or(QString());
    }
    Json arguments{{"showPanel", true}, {"titleText", toJson(label)}};
    if (!detail.isEmpty()) arguments["bodyText"] = toJson(detail);
    if (!command.isEmpty()) {
        arguments["copyableTitleText"] = "Command";
        arguments["copyableText"] = toJson(command);
    } else {
        arguments["linkTitleText"] = toJson(topic.sources.front().title);
        arguments["linkURL"] = toJson(topic.sources.front().url);
    }
    return call("update_live_guide_overlay", arguments, (label + ". " + detail).trimmed());
}

LiveTurn LiveModel::showCurrentCard()
{
    const Topic& topic = Topic::of(m_plan.title);
    const auto* task = m_plan.current();
    return showCard(task ? task->label : topic.steps.front().label, topic);
}

LiveTurn LiveModel::speakOfNextStep()
{
    if (const auto* task = m_plan.current()) return {.speech = "Next: " + task->label + "."};
    return {.speech = "Tell me what you want to make, and I will name the first step."};
}

const std::vector<LiveModel::MessageRule> LiveModel::messageRules = {
    {"^\\[quillfern end-of-session context supplement request\\]",
        [](LiveModel& model, const QString&) {
            Json notes = Json::array();
            if (const auto* task = model.m_plan.current())
                notes.push_back(toJson("The work stopped at \"" + task->label + "\"."));
            return model.call("present_working_session_context_supplement",
                {{"visualContextNotes", notes}, {"implicitDecisions", Json::array()},
                    {"unrecordedBlockers", Json::array()}, {"confidence", "medium"}},
                {});
        }},
    {"^\\[quillfern starter nudge\\]",
        [](LiveModel&, const QString& text) -> LiveTurn {
            return {.speech = text.contains("hold-to-talk")
                    ? "Hold the shortcut and tell me what you want to work on."
                    : "What do you want to work on?"};
        }},
    {"^\\[quillfern guide start request\\]",
        [](LiveModel& model, const QString& text) {
            const QString name = lineAfter("Name: ", text);
            const QStringList steps = stepsIn(model.m_instructions, guideStep);
            if (model.m_plan.tasks.empty())
                model.m_plan = planOf(name, steps.size() < 2 ? stepsFor(name) : steps);
            LiveTurn turn = model.showPlan("Let us begin. " + model.speakOfNextStep().speech);
            const LiveTurn card = model.showCurrentCard();
            turn.calls.insert(turn.calls.end(), card.calls.begin(), card.calls.end());
            return turn;
        }},
    {"^\\[quillfern silent next-step request\\]",
        [](LiveModel& model, const QString&) { return model.speakOfNextStep(); }},
    {"^\\[quillfern silent next-card request\\]",
        [](LiveModel& model, const QString&) { return model.showCurrentCard(); }},
    {"^\\[quillfern adaptive-bar quick action\\][\\s\\S]*\nAction id: next\n",
        [](LiveModel& model, const QString&) {
            if (!model.m_plan.current()) return model.speakOfNextStep();
            model.m_plan.finishCurrent();
            return model.showPlan(model.speakOfNextStep().speech);
        }},
    {"^\\[quillfern adaptive-bar quick action\\]",
        [](LiveModel& model, const QString& text) -> LiveTurn {
            const auto* task = model.m_plan.current();
            const Topic& topic = Topic::of(task ? task->label : text.section('\n', 8));
            return {.speech = topic.steps.front().detail + " "
                    + (task ? "It belongs to: " + task->label + "." : "That is the short of it.")};
        }},
    {"^\\[quillfern delegated [\\w ]+ result\\]",
        [](LiveModel& model, const QString& text) -> LiveTurn {
            if (const QString title = lineAfter("\nPlan: ", text); !title.isEmpty())
                model.m_plan = planOf(title, stepsIn(text, planStep));
            return {.speech = text.section("Speakable answer: ", 1).section("\nSay only", 0, 0)};
        }},
    {"^\\[quillfern delegated [\\w ]+ status\\]",
        [](LiveModel&, const QString& text) -> LiveTurn {
            return {.speech = text.section('\n', 1).trimmed()};
        }},
};

const std::vector<LiveModel::Rule> LiveModel::textRules = {
    {"\\bstop talking\\b|^((please|okay|no|stop|wait|be|quiet|never mind|a moment)\\W*)+$",
        "(stop|stop|wait|wait a moment|{please} stop talking|be quiet please|never mind)",
        [](LiveModel&, const QString&) -> LiveTurn { return {.speech = "All right."}; }},
    {"\\b(stop|enough|all) for today\\b|\\blet's stop\\b",
        "(let's stop|let's stop for today|that's enough for today|that's all for today)",
        [](LiveModel&, const QString&) -> LiveTurn {
            return {.speech = "All right. Press End, and I sum up what we did."};
        }},
    {"\\b(hide|close|clear|remove)\\b.*\\b(plan|steps)\\b",
        "{please} (hide|close|clear|remove) (the|my|this|) (plan|steps)",
        [](LiveModel& model, const QString&) {
            model.m_plan = {};
            return model.call("update_live_todo_plan", {{"hidePlan", true}}, "The plan is gone.");
        }},
    {"\\b(hide|close|clear|remove)\\b.*\\b(guide|card)\\b",
        "{please} (hide|close|clear|remove) (the|this|) (guide|card)",
        [](LiveModel& model, const QString&) {
            return model.call(
                "update_live_guide_overlay", {{"hidePanel", true}}, "The card is gone.");
        }},
    {"\\b(hide|close|clear|remove)\\b.*\\b(chips|suggestions|actions)\\b",
        "{please} (hide|close|clear|remove) (the|these|) (chips|suggestions|actions)",
        [](LiveModel& model, const QString&) {
            return model.call(
                "set_adaptive_bar_quick_actions", {{"hideActions", true}}, "They are gone.");
        }},
    {"\\b(done|finished|completed|progress)\\b.*\\bchallenge\\b|\\bchallenge\\b.*\\b(done|"
     "progress)",
        "i (have|just|) (done|finished|completed) (a|the|another|one|the next) step (of|in) "
        "(the|my) challenge",
        [](LiveModel& model, const QString&) -> LiveTurn {
            if (model.m_challengeID.isEmpty() || model.m_openChallengeSteps.isEmpty())
                return {.speech = "You have no open step in a challenge."};
            return model.call("update_challenge_progress",
                {{"challengeID", toJson(model.m_challengeID)},
                    {"completedStepIDs",
                        Json::array({toJson(model.m_openChallengeSteps.takeFirst())})},
                    {"phaseInsight", "One step further. Keep the rhythm."}},
                "Well done. I noted one more step of your challenge.");
        }},
    {"\\bchallenge\\b",
        "(start|begin|make|create|i want|give me) (a|a new|my) challenge ({goal}|to {deed}|)",
        [](LiveModel& model, const QString& text) {
            return model.call("init_challenge", challengeArguments(text),
                "Your challenge has begun: thirty days in four weeks.");
        }},
    {"\\b(done|finished|completed)\\b|\\bi did (it|that|this)\\b",
        "(done|done|(okay|) i did (it|that|this)|"
        "(i am|i'm|that is|that's|it's|it is|this is|okay|all|i have|i've|we are) "
        "(done|done|finished|completed) (|||||with this|with that|this|that|it|the step|this "
        "step|what is next))",
        [](LiveModel& model, const QString&) -> LiveTurn {
            if (!model.m_plan.current()) return {.speech = "Well done. What comes next?"};
            model.m_plan.finishCurrent();
            const auto* next = model.m_plan.current();
            return model.showPlan(next ? "Well done. Next: " + next->label + "."
                                       : "Well done, that was the last step.");
        }},
    {"\\b(change|rewrite|split)\\b.*\\b(plan|steps)\\b|\\bmake it (simpler|easier)\\b",
        "{please} (change|rewrite|split) (the|my|this) (plan|steps) (into smaller steps||)",
        [](LiveModel& model, const QString& text) {
            return model.call("draft_or_update_plan",
                {{"question", toJson(text)}, {"planAction", "rewrite"}},
                "One moment, I am changing the plan.");
        }},
    {"\\b(explain|understand)\\b.*\\bsteps?\\b|\\bi('m| am) stuck\\b",
        "((explain|can you explain|i don't understand) (this|the|that) step|i'm stuck|i am stuck)",
        [](LiveModel& model, const QString&) { return model.showCurrentCard(); }},
    {"\\bplan\\b|\\bbreak\\b.*\\bdown\\b|"
     "\\bi('d like| would like| want) to (?!see|know|look|read this|compare|search|ask|talk)",
        "({please} (make|draw up|write|create|give|show) (me|) (a|the|a new|) plan {goal}|"
        "i (need|want|would like) a plan {goal}|(i want|i would like|i'd like) to {deed}|help me "
        "(to|) plan {thing}|{please} plan {thing}|"
        "{please} make a plan|{please} break {thing} down)",
        [](LiveModel& model, const QString& text) {
            return model.call("draft_or_update_plan",
                {{"question", toJson(text)}, {"planAction", "create"}},
                "One moment, I am working on the plan.");
        }},
    {"\\b(steps|to-?do|checklist)\\b",
        "({please} (show|give|tell) me (the|a few|all|) steps {goal}|what are the steps {goal}|"
        "{please} (make|show|write|give) me a (checklist|to-do list) {goal})",
        [](LiveModel& model, const QString& text) {
            model.m_plan = planOf(titleOf(text), stepsFor(text));
            return model.showPlan("Here are the steps. " + model.speakOfNextStep().speech);
        }},
    {"\\b(guide|card|command|link)\\b|\\bhow (do|can) i\\b",
        "({please} (show|give) me (a|the) (guide|card) {goal}|"
        "{please} (show|give) me (a|the) (guide|card|command|link)|how (do|can) i {deed})",
        [](LiveModel& model, const QString& text) {
            const Topic& topic = Topic::of(text);
            return topic.name.isEmpty() ? model.showCurrentCard()
                                        : model.showCard(topic.steps.front().label, topic);
        }},
    {"\\bscreen\\b|\\bread this\\b|\\bdo you see\\b|\\berror\\b|\\bwhat does\\b.*\\b(say|mean)\\b",
        "((what's|what is|what do you see|what can you see|read what is) on (my|the) screen|"
        "{please} (look at|read|check) (my|the) screen|what do you see|"
        "(do|can) you see (my|the) screen|what does (this|that|it) (say|mean)|"
        "what does (this|that|the) (error|error message|message|window) (say|mean)|"
        "{please} (read|explain) (this|the|that) error (message|)|{please} read this (for me|))",
        [](LiveModel& model, const QString& text) {
            return model.call(
                "analyze_screen_in_detail", {{"question", toJson(text)}}, "Let me look closely.");
        }},
    {"\\b(chips|suggestions|quick actions|options)\\b",
        "({please} (show|give) me (some|the|a few|my|) (chips|suggestions|quick actions|options)|"
        "what are my options|any suggestions)",
        [](LiveModel& model, const QString&) {
            return model.call("set_adaptive_bar_quick_actions",
                {{"actions",
                    Json::array({{{"id", "next"}}, {{"id", "explainWhy"}, {"labelText", "Why?"}},
                        {{"id", "giveOptions"}}})}},
                "Pick one of these.");
        }},
    {"\\b(search|look up|latest|news|today|current)\\b",
        "({please} (search for|look up) (the latest|) {thing}|"
        "{please} search (the web|the internet|online) for {thing}|"
        "(what is|what's|search|show me|tell me) the latest (news|) (about|on|in) {topic}|"
        "what is the latest news|what's new today)",
        [](LiveModel& model, const QString& text) -> LiveTurn {
            const QString query = subjectOf(text);
            if (model.m_tools.contains("web_search"))
                return model.call("web_search",
                    {{"query", toJson(query)}, {"search_type", "instant"}}, "I found nothing.");
            if (!model.m_tools.contains("googleSearch"))
                return {.speech = "I can't search the web in this session."};
            return {.speech = "I found \"" + Topic::of(text).sources.front().title + "\".",
                .searches = {query}};
        }},
    {"\\b(think|compare|debug|research|trade-?offs?)\\b",
        "({please} compare {thing} (and|with|to) {thing}|"
        "{please} compare two {topic} (books|tools|apps)|{please} think about {thing}|"
        "{please} (debug this|debug {thing}|research {thing}|research {topic}))",
        [](LiveModel& model, const QString& text) {
            const char* intent = "answer";
            for (const char* other : {"compare", "debug", "research"})
                if (text.contains(other, Qt::CaseInsensitive)) intent = other;
            return model.call("think_in_detail", {{"question", toJson(text)}, {"intent", intent}},
                "Let me check that and think it through.");
        }},
    {"\\bnext\\b|\\bwhat (do|should|shall) i do\\b|\\bwhere (do|should) i (even )?(start|begin)\\b|"
     "\\bfirst step\\b|\\bwhat were we doing\\b|\\bleft to do\\b",
        "(what should i do now|where do i (start|begin)|{please} (give|tell) me the first step|"
        "what were we doing|what is left to do|(what is|what's|what comes|what do i do|what should "
        "i do|what shall i do|"
        "tell me what is|go to the) next (step|) (please|))",
        [](LiveModel& model, const QString&) { return model.speakOfNextStep(); }},
    {"\\b(what can (you|i)|who are you|help)\\b",
        "(what can you do|what can you do for me|who are you|help|help me|i need help|"
        "can you help me|what can i say)",
        [](LiveModel&, const QString&) -> LiveTurn {
            return {.speech = "I can make a plan, show a guide, look at your screen, suggest "
                              "actions, or start a challenge. Say or type what you want."};
        }},
    {"\\b(hello|hi|hey)\\b|\\b(are you (there|listening)|can you hear me)\\b",
        "((hello|hi|hey) (|||there|can you hear me|how are you)|are you (there|listening))",
        [](LiveModel&, const QString&) -> LiveTurn {
            return {.speech = "Hello. I am Quillfern's practice voice. Ask me for a "
                              "plan, for example, or what is on your screen."};
        }},
    {"\\b(thanks|thank you|(good)?bye)\\b",
        "(thanks|thank you|thank you very much|bye|bye bye|goodbye|thanks a lot|okay thank you)",
        [](LiveModel&, const QString&) -> LiveTurn { return {.speech = "You are welcome."}; }},
    {"", "",
        [](LiveModel&, const QString& text) -> LiveTurn {
            const Topic& topic = Topic::of(text);
            if (topic.name.isEmpty())
                return {.speech = "I have no rule for that. Ask me for a plan, for example."};
            return {.speech = "For that I would begin so: " + topic.steps.front().label + ". "
                    + topic.steps.front().detail};
        }},
};
