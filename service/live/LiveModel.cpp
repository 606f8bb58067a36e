#include "LiveModel.h"

#include "service/answers/Planner.h"
#include "service/answers/Topics.h"
#include "service/answers/Wish.h"

#include <QRegularExpression>
#include <QUrl>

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
const QRegularExpression guideStep("^\\d+\\. (.+?)(?: - |[:.](?: |$)|$)");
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

const char* intentOf(const QString& question)
{
    for (const char* intent : {"research", "debug", "compare"})
        if (question.contains(intent, Qt::CaseInsensitive)) return intent;
    return "answer";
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

std::vector<const char*> LiveModel::phrases() { return Wish::patterns(); }

std::optional<LiveTurn> LiveModel::answer(const QString& text)
{
    // What the user works in may stand before a text: three paragraphs.
    if (text.startsWith("[quillfern current screen context]")) {
        const QString behind = text.section("\n\n", 3);
        return behind.isEmpty() ? std::nullopt : answer(behind);
    }
    if (PlanText plan = PlanText::in(text); !plan.tasks.empty()) m_plan = plan;
    if (!text.startsWith("[quillfern ")) return grant(text);
    for (const MessageRule& rule : messageRules)
        if (text.contains(anyCase(rule.words))) return rule.turn(*this, text);
    return std::nullopt;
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
        if (textOf(response, "result") == "error")
            speech = turn.calls[index].name == "web_search" ? "I could not search the web."
                                                            : "That did not work.";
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

LiveTurn LiveModel::grant(const QString& text)
{
    using enum Wish::Kind;
    const Json question = toJson(text);
    const Topic& topic = Topic::of(text);
    const Wish wish = Wish::in(text);
    switch (wish.kind) {
    case Denial:
    case Nothing:
        return {.speech = "All right."};
    case Greeting:
        return {.speech = "Hello. I am Quillfern's practice voice. Ask me for a plan, for example, "
                          "or what is on your screen."};
    case Thanks:
        return {.speech = "You are welcome."};
    case Help:
        return {.speech = "I can make a plan, show a guide, look at your screen, suggest actions, "
                          "or start a challenge. Say or type what you want."};
    case EndForToday:
        return {.speech = "All right. Press End, and I sum up what we did."};
    case Plan:
        return call("draft_or_update_plan", {{"question", question}, {"planAction", "create"}},
            "One moment, I am working on the plan.");
    case SplitPlan:
        if (!m_plan.current()) return {.speech = "There is no open step that I could split."};
        return call("draft_or_update_plan", {{"question", question}, {"planAction", "rewrite"}},
            "One moment, I am changing the plan.");
    case Steps:
        // Who names no subject means the plan that is there.
        if (!wish.subject.isEmpty()) m_plan = planOf(titleOf(text), stepsFor(text));
        if (m_plan.tasks.empty()) return speakOfNextStep();
        return showPlan("Here are the steps. " + speakOfNextStep().speech);
    case StepDone:
        return finishStep();
    case NextStep:
        return speakOfNextStep();
    case ExplainStep:
        return showCurrentCard();
    case Guide:
        if (wish.subject.isEmpty() && topic.name.isEmpty()) return showCurrentCard();
        return showCard(topic.steps.front().label, topic);
    case Screen:
        return call("analyze_screen_in_detail", {{"question", question}}, "Let me look closely.");
    case Thinking:
        return call("think_in_detail", {{"question", question}, {"intent", intentOf(text)}},
            "Let me check that and think it through.");
    case Chips:
        return call("set_adaptive_bar_quick_actions",
            {{"actions",
                Json::array({{{"id", "next"}}, {{"id", "explainWhy"}, {"labelText", "Why?"}},
                    {{"id", "giveOptions"}}})}},
            "Pick one of these.");
    case Challenge:
        return call("init_challenge", challengeArguments(text),
            "Your challenge has begun: thirty days in four weeks.");
    case ChallengeStepDone:
        return finishChallengeStep();
    case Search:
        return search(subjectOf(text));
    case HidePlan:
        m_plan = {};
        return call("update_live_todo_plan", {{"hidePlan", true}}, "The plan is gone.");
    case HideGuide:
        return call("update_live_guide_overlay", {{"hidePanel", true}}, "The card is gone.");
    case HideChips:
        return call("set_adaptive_bar_quick_actions", {{"hideActions", true}}, "They are gone.");
    case Unknown:
        break;
    }
    if (topic.name.isEmpty())
        return {.speech = "I have no rule for that. Ask me for a plan, for example."};
    return {.speech = "For that I would begin so: " + topic.steps.front().label + ". "
            + topic.steps.front().detail};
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

LiveTurn LiveModel::finishStep()
{
    if (!m_plan.current()) return {.speech = "Well done. What comes next?"};
    m_plan.finishCurrent();
    const auto* next = m_plan.current();
    return showPlan(
        next ? "Well done. Next: " + next->label + "." : "Well done, that was the last step.");
}

LiveTurn LiveModel::finishChallengeStep()
{
    if (m_challengeID.isEmpty() || m_openChallengeSteps.isEmpty())
        return {.speech = "You have no open step in a challenge."};
    return call("update_challenge_progress",
        {{"challengeID", toJson(m_challengeID)},
            {"completedStepIDs", Json::array({toJson(m_openChallengeSteps.takeFirst())})},
            {"phaseInsight", "One step further. Keep the rhythm."}},
        "Well done. I noted one more step of your challenge.");
}

// It has no way to the web but the program's tool. The user's browser has one.
LiveTurn LiveModel::search(const QString& query) const
{
    if (m_tools.contains("web_search"))
        return call("web_search", {{"query", toJson(query)}, {"search_type", "instant"}},
            "I found nothing.");
    const QString link = "https://duckduckgo.com/?q=" + QUrl::toPercentEncoding(query);
    return call("update_live_guide_overlay",
        {{"showPanel", true}, {"titleText", "Search the web"}, {"linkTitleText", toJson(query)},
            {"linkURL", toJson(link)}},
        "I can't search the web myself. This link does it in your browser.");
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
        [](LiveModel& model, const QString& text) -> LiveTurn {
            if (text.contains("a plan under way")) return model.speakOfNextStep();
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
