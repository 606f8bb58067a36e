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

// The steps that a numbered list names, without their commands and explanations.
QStringList stepsIn(const QString& text)
{
    static const QRegularExpression step("^\\d+\\. ([^:.]+?)(?: - |[:.]|$)");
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

QString LiveModel::wordsHeard()
{
    static const QStringList words{
        "Hello, can you hear me?", "What can you do?", "What should I do next?"};
    return words[m_utterances++ % words.size()];
}

std::optional<LiveTurn> LiveModel::answer(const QString& text)
{
    if (PlanText plan = PlanText::in(text); !plan.tasks.empty()) m_plan = plan;
    const bool isMessage = text.startsWith("[quillfern ");
    for (const Rule& rule : isMessage ? messageRules : textRules)
        if (text.contains(anyCase(rule.words))) return rule.turn(*this, text);
    return std::nullopt;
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
    QString speech = label + ".";
    const auto known = std::ranges::find(topic.steps, label, &TopicStep::label);
    if (known != topic.steps.end()) {
        speech += " " + known->detail;
        if (command.isEmpty()) command = known->copyable.value_or(QString());
    }
    Json arguments{
        {"showPanel", true}, {"titleText", "Next step"}, {"bodyText", toJson(label + ".")}};
    if (!command.isEmpty()) {
        arguments["copyableTitleText"] = "Command";
        arguments["copyableText"] = toJson(command);
    } else {
        arguments["linkTitleText"] = toJson(topic.sources.front().title);
        arguments["linkURL"] = toJson(topic.sources.front().url);
    }
    return call("update_live_guide_overlay", arguments, speech);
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

const std::vector<LiveModel::Rule> LiveModel::messageRules = {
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
            const QStringList steps = stepsIn(model.m_instructions);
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
                model.m_plan = planOf(title, stepsIn(text));
            return {.speech = text.section("Speakable answer: ", 1).section("\nSay only", 0, 0)};
        }},
    {"^\\[quillfern delegated [\\w ]+ status\\]",
        [](LiveModel&, const QString& text) -> LiveTurn {
            return {.speech = text.section('\n', 1).trimmed()};
        }},
};

const std::vector<LiveModel::Rule> LiveModel::textRules = {
    {"\\b(hide|close|clear|remove)\\b.*\\b(plan|steps)\\b",
        [](LiveModel& model, const QString&) {
            model.m_plan = {};
            return model.call("update_live_todo_plan", {{"hidePlan", true}}, "The plan is gone.");
        }},
    {"\\b(hide|close|clear|remove)\\b.*\\b(guide|card)\\b",
        [](LiveModel& model, const QString&) {
            return model.call(
                "update_live_guide_overlay", {{"hidePanel", true}}, "The card is gone.");
        }},
    {"\\b(hide|close|clear|remove)\\b.*\\b(chips|suggestions|actions)\\b",
        [](LiveModel& model, const QString&) {
            return model.call(
                "set_adaptive_bar_quick_actions", {{"hideActions", true}}, "They are gone.");
        }},
    {"\\b(done|finished|completed|progress)\\b.*\\bchallenge\\b|\\bchallenge\\b.*\\b(done|"
     "progress)",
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
        [](LiveModel& model, const QString& text) {
            return model.call("init_challenge", challengeArguments(text),
                "Your challenge has begun: thirty days in four weeks.");
        }},
    {"\\b(done|finished|completed)\\b",
        [](LiveModel& model, const QString&) -> LiveTurn {
            if (!model.m_plan.current()) return {.speech = "Well done. What comes next?"};
            model.m_plan.finishCurrent();
            const auto* next = model.m_plan.current();
            return model.showPlan(next ? "Well done. Next: " + next->label + "."
                                       : "Well done, that was the last step.");
        }},
    {"\\b(change|rewrite|split)\\b.*\\b(plan|steps)\\b",
        [](LiveModel& model, const QString& text) {
            return model.call("draft_or_update_plan",
                {{"question", toJson(text)}, {"planAction", "rewrite"}},
                "One moment, I am changing the plan.");
        }},
    {"\\bplan\\b|\\bbreak\\b.*\\bdown\\b",
        [](LiveModel& model, const QString& text) {
            return model.call("draft_or_update_plan",
                {{"question", toJson(text)}, {"planAction", "create"}},
                "One moment, I am working on the plan.");
        }},
    {"\\b(steps|to-?do|checklist)\\b",
        [](LiveModel& model, const QString& text) {
            model.m_plan = planOf(titleOf(text), stepsFor(text));
            return model.showPlan("Here are the steps. " + model.speakOfNextStep().speech);
        }},
    {"\\b(guide|card|command|link)\\b|\\bhow (do|can) i\\b",
        [](LiveModel& model, const QString& text) {
            const Topic& topic = Topic::of(text);
            return topic.name.isEmpty() ? model.showCurrentCard()
                                        : model.showCard(topic.steps.front().label, topic);
        }},
    {"\\bscreen\\b|\\bdo you see\\b",
        [](LiveModel& model, const QString& text) {
            return model.call(
                "analyze_screen_in_detail", {{"question", toJson(text)}}, "Let me look closely.");
        }},
    {"\\b(chips|suggestions|quick actions|options)\\b",
        [](LiveModel& model, const QString&) {
            return model.call("set_adaptive_bar_quick_actions",
                {{"actions",
                    Json::array({{{"id", "next"}}, {{"id", "explainWhy"}, {"labelText", "Why?"}},
                        {{"id", "giveOptions"}}})}},
                "Pick one of these.");
        }},
    {"\\b(search|look up|latest|news|today|current)\\b",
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
        [](LiveModel& model, const QString& text) {
            const char* intent = "answer";
            for (const char* other : {"compare", "debug", "research"})
                if (text.contains(other, Qt::CaseInsensitive)) intent = other;
            return model.call("think_in_detail", {{"question", toJson(text)}, {"intent", intent}},
                "Let me check that and think it through.");
        }},
    {"\\bnext\\b", [](LiveModel& model, const QString&) { return model.speakOfNextStep(); }},
    {"\\b(what can you|who are you|help)\\b",
        [](LiveModel&, const QString&) -> LiveTurn {
            return {.speech = "I can make a plan, show a guide, look at your screen, suggest "
                              "actions, or start a challenge. Type what you want."};
        }},
    {"\\b(hello|hi|hey)\\b",
        [](LiveModel&, const QString&) -> LiveTurn {
            return {.speech = "Hello. I am Quillfern's practice voice. I hear that you speak, but "
                              "not your words, so please type them."};
        }},
    {"\\b(thanks|thank you|bye)\\b",
        [](LiveModel&, const QString&) -> LiveTurn { return {.speech = "You are welcome."}; }},
    {"",
        [](LiveModel&, const QString& text) -> LiveTurn {
            const Topic& topic = Topic::of(text);
            if (topic.name.isEmpty())
                return {.speech = "I have no rule for that. Ask me for a plan, for example."};
            return {.speech = "For that I would begin so: " + topic.steps.front().label + ". "
                    + topic.steps.front().detail};
        }},
};
