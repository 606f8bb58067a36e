#include "Planner.h"

#include "PlanText.h"
#include "Topics.h"
#include "Wish.h"

#include "base/Dates.h"
#include "base/JsonText.h"
#include "challenges/ChallengeMilestoneDirective.h"

using namespace std::chrono_literals;

namespace {

constexpr auto phaseTime = 150ms;
const char* const model = "quillfern-local-planner";

Json contextPatch(const QString& goal, const QString& background)
{
    // In a session the program tells here of the former plan.
    static const QRegularExpression formerPlan("(?:Active plan|Working summary)[\\s\\S]*");
    const QString start = QString(background).remove(formerPlan).trimmed();
    return {{"summary_text",
                toJson("Goal: " + goal + (start.isEmpty() ? "." : ". Starting point: " + start))},
        {"recent_events", Json::array({toJson("Planned: " + titleOf(goal))})}};
}

Json directAnswer(const QString& goal)
{
    const Topic& topic = Topic::of(goal);
    QString detail =
        "Without a provider's key I can't look into this. These general steps may help:\n";
    int number = 0;
    for (const TopicStep& step : topic.steps)
        detail += QString("\n%1. %2. %3").arg(++number).arg(step.label, step.detail);
    detail += "\n\nTo read on:\n";
    for (const TopicSource& source : topic.sources)
        detail += "\n- " + source.title + ": " + source.highlight + " " + source.url;
    const TopicStep& first = topic.steps.front();
    return {{"answer_text",
                toJson("I know only a general way to go about it. Begin with this: " + first.label
                    + ". " + first.detail + " After that: " + topic.steps[1].label + ".")},
        {"detail_text", toJson(detail)}};
}

Json guidedProject(const QString& goal, const Json& request, const QDateTime& now)
{
    const QString background = textOf(request, "background"); // it begins with what is planned
    QString instructions = "Goal: " + goal + "\nStarting point: " + background;
    if (const QString limits = textOf(request, "constraints"); !limits.isEmpty())
        instructions += "\nConstraints: " + limits;
    QString summary = asSentence(background.trimmed().section('\n', 0, 0));
    for (const Json& answer : request.value("clarification_answers", Json::array())) {
        instructions += "\n" + textOf(answer, "question") + " " + textOf(answer, "answer");
        summary += " " + asSentence(textOf(answer, "answer"));
    }
    instructions +=
        "\n\nLead through the plan one step at a time. Look at the screen before naming "
        "the next step.\n";
    for (const TopicStep& step : Topic::of(goal).steps)
        instructions += "\n- " + step.label + ". " + step.detail
            + (step.copyable ? " Command: " + *step.copyable : QString());
    if (request.value("stretch_opt_in", Json()) == true)
        instructions += "\n\nWhen all is done, propose one bolder version.";
    return {{"schemaVersion", 1}, {"slug", toJson(stepID(titleOf(goal)))},
        {"name", toJson(titleOf(goal))}, {"category", "Personal"}, {"summary", toJson(summary)},
        {"updatedAt", toJson(now)}, {"sessionInstructions", toJson(instructions)}};
}

// The program names all steps first. Details come behind, and may be cut off.
PlanText planIn(const QString& background)
{
    PlanText told = PlanText::in(background);
    PlanText plan = PlanText::in(background.section("\n\n", 0, 0));
    if (plan.tasks.empty()) return told;
    if (background.endsWith(told.tasks.back().detail)) told.tasks.back().detail.clear();
    const auto lineOf = [](const PlanText::Task& task) {
        return task.detail.isEmpty() ? task.label : task.label + " - " + task.detail;
    };
    for (std::size_t at = 0; at < plan.tasks.size(); ++at) {
        PlanText::Task& task = plan.tasks[at];
        task.label = lineOf(task); // without details a dash belongs to the step
        const bool isTold = at < told.tasks.size() && told.tasks[at].id == task.id;
        task.detail = isTold ? lineOf(told.tasks[at]).section(task.label + " - ", 1) : QString();
    }
    return plan;
}

Json changedPlan(const PlanText& plan)
{
    Json steps = Json::array();
    for (const PlanText::Task& task : plan.tasks) steps.push_back(task.stored());
    return {{"action", "replace"}, {"title_text", toJson(plan.title)}, {"status", "active"},
        {"steps", steps}};
}

// To a finished plan, which is told without its details: a step's name may end before a dash. A
// finished step may have the same name, and so the id that this one would have.
Json addedStep(PlanText::Task step)
{
    step.id.clear();
    return {{"action", "update"}, {"inserted_steps", Json::array({{{"step", step.stored()}}})}};
}

// "Make a plan" doesn't say for what.
bool asksForAnyPlan(const QString& text)
{
    const Wish wish = Wish::in(text);
    return wish.kind == Wish::Kind::Plan && wish.subject.isEmpty();
}

// One turn of the conversation before a plan: takes the last answer and asks the next question.
struct IntakeQuestion {
    const char* slot;
    QString question;
    std::vector<std::pair<const char*, const char*>> chips; // title and text
};
const IntakeQuestion intakeQuestions[] = {
    {"goal", "What would you like to make?",
        {{"A blog", "I want to build a blog."}, {"A website", "I want to build my own website."},
            {"A video", "I want to make a short product video."}}},
    {"starting_point", "Where do you start from?",
        {{"From zero", "I'm starting from zero."}, {"A first draft", "I have a first draft."}}},
    {"time", "How much time do you have for it?",
        {{"This weekend", "I have this weekend."}, {"An hour a day", "I have an hour a day."}}}};

ServiceReply intakeTurn(const Json& request)
{
    Json slots = request.value("slots", Json::object());
    const Json turns = request.value("turns", Json::array());
    QString said;
    if (!turns.empty() && textOf(turns.back(), "role") == "user")
        said = textOf(turns.back(), "text").trimmed();
    if (textOf(slots, "goal").isEmpty() && asksForAnyPlan(said)) said.clear(); // it asks again

    Json reply{{"updated_slots", Json::object()}, {"resolved_project", nullptr},
        {"assistant_message", ""}, {"suggested_chips", Json::array()}, {"ready", false}};
    for (const auto& [slot, question, chips] : intakeQuestions) {
        if (!textOf(slots, slot).isEmpty()) continue;
        if (!said.isEmpty()) {
            slots[slot] = toJson(std::exchange(said, {}));
            continue;
        }
        reply["updated_slots"] = slots;
        reply["assistant_message"] = toJson(question);
        for (const auto& [title, text] : chips)
            reply["suggested_chips"].push_back({{"title", title}, {"text", text}});
        return ServiceReply::json(reply);
    }

    const QString goal = textOf(slots, "goal");
    Json requirements = Json::array();
    for (const TopicStep& step : Topic::of(goal).steps)
        if (requirements.size() < 3) requirements.push_back(toJson(step.label));
    if (request.value("stretch_opt_in", Json()) == true)
        requirements.push_back("Try one bolder version at the end");
    reply["updated_slots"] = slots;
    reply["resolved_project"] = {{"title", toJson(titleOf(goal))},
        {"summary", toJson(asSentence(goal) + " " + asSentence(textOf(slots, "starting_point")))},
        {"requirements", requirements}};
    reply["assistant_message"] = toJson("Good: " + titleOf(goal) + ". I can plan it now.");
    reply["ready"] = true;
    return ServiceReply::json(reply);
}

}

Planner::Planner(Api& api, Clock& clock, Silence silence)
    : m_clock(clock)
    , m_silence(std::move(silence))
{
    api.route("project-plan",
        [this](const QString&, const ServiceRequest& request) { return plan(request); });
    api.route("project-intake",
        [](const QString&, const ServiceRequest& request) { return intakeTurn(request.json()); });
}

ServiceReply Planner::plan(const ServiceRequest& request) const
{
    const Json body = request.json();
    if (textOf(body, "goal").trimmed().isEmpty())
        return ServiceReply::refusal("A goal is required", "goal_required");
    if (textOf(body, "background").trimmed().isEmpty())
        return ServiceReply::refusal("A starting point is required", "background_required");
    const Json result = resultFor(body);
    if (!request.header("Accept").contains("text/event-stream")) return ServiceReply::json(result);

    return {.contentType = "text/event-stream",
        .stream = [this, result](ServiceReply::Write write, std::stop_token stop) -> Task<> {
            for (const char* phase : {"extracting", "drafting", "routing"}) {
                write("data: " + jsonText({{"phase", phase}}) + "\n\n");
                co_await m_clock.sleep(phaseTime, stop);
            }
            co_await m_silence(stop);
            write("data: " + jsonText({{"phase", "done"}, {"result", result}}) + "\n\n");
        }};
}

Json Planner::resultFor(const Json& request) const
{
    const QString goal = textOf(request, "goal");
    const QString kind = textOf(request, "result_kind");
    const QDateTime now = m_clock.now();
    Json result{{"model", model}, {"mode", toJson(kind)}};

    const bool isVague = (goal.split(' ').size() < 3 || asksForAnyPlan(goal))
        && !request.contains("clarification_answers");
    if (isVague && kind != "answer" && request.value("force_plan", Json()) != true) {
        result["mode"] = "clarify";
        result["clarifying_questions"] = Json::array(
            {{{"id", "outcome"},
                 {"question", toJson("What should exist when \"" + goal + "\" is done?")}},
                {{"id", "audience"}, {"question", "Who is it for?"}}});
        return result;
    }

    if (kind == "answer") {
        result.update(directAnswer(goal));
    } else if (kind == "challenge") {
        result["challenge"] = toJson(*fromInitChallengeArguments(challengeArguments(goal), now));
    } else {
        const QString background = textOf(request, "background");
        const PlanText before = planIn(background);
        PlanText plan = before;
        const auto answer = before.tasks.empty() ? std::nullopt : plan.grant(Wish::in(goal));
        if (answer && plan == before) {
            result["mode"] = "clarify";
            result["clarifying_questions"] =
                Json::array({{{"id", "plan"}, {"question", toJson(*answer)}}});
            return result;
        }
        const bool goesOn = !before.current() && plan.tasks.size() > before.tasks.size();
        result["plan_patch"] = !answer ? planPatch(goal)
            : goesOn                   ? addedStep(plan.tasks.back())
                                       : changedPlan(plan);
        if (!answer) result["context_patch"] = contextPatch(goal, background);
    }
    if (kind == "guided_project") result["session_template"] = guidedProject(goal, request, now);
    if (kind == "guided_project" || kind == "challenge")
        result["profile_facts_delta"] = Json::array({{{"id", "current-goal"}, {"kind", "goal"},
            {"key", "Current goal"}, {"value", toJson(goal)}, {"confidence", 0.8},
            {"provenance", "intake"}, {"updated_at", toJson(now)}}});
    return result;
}

Json planPatch(const QString& goal)
{
    Json steps = Json::array();
    for (const TopicStep& step : Topic::of(goal).steps)
        steps.push_back({{"id", toJson(stepID(step.label))}, {"label_text", toJson(step.label)},
            {"detail_text", toJson(step.detail)},
            {"status", steps.empty() ? "active" : "pending"}});
    return {{"action", "replace"}, {"title_text", toJson(titleOf(goal))}, {"status", "active"},
        {"active_step_id", steps[0]["id"]}, {"steps", steps}};
}

Json challengeArguments(const QString& goal)
{
    const std::vector<TopicStep>& steps = Topic::of(goal).steps;
    const auto checkpoint = [&steps](std::size_t number) -> Json {
        const TopicStep& step = steps[number % steps.size()];
        const QString id = stepID(step.label) + "-" + QString::number(number + 1);
        const auto part = [&id](int index, const QString& text) -> Json {
            return {{"id", toJson(id + "-" + QString::number(index))}, {"text", toJson(text)}};
        };
        return {{"id", toJson(id)}, {"title", toJson(step.label)},
            {"outcomeSummary", toJson(step.detail)}, {"estimatedMinutes", 120},
            {"steps",
                Json::array({part(1, "Collect what you need for it."), part(2, step.label + "."),
                    part(3, "Write down what you learned.")})}};
    };

    struct Week {
        const char* title;
        const char* summary;
        int firstDay;
        int lastDay;
    };
    Json milestones = Json::array();
    for (const auto& [title, summary, firstDay, lastDay] :
        {Week{"Foundation", "Know what you make and for whom.", 1, 7},
            {"First version", "Have something that works, however small.", 8, 14},
            {"Feedback", "Let others use it and listen.", 15, 21},
            {"Launch", "Finish it and show it to everybody.", 22, 30}}) {
        const std::size_t number = milestones.size();
        milestones.push_back({{"milestoneNumber", number + 1}, {"title", title},
            {"summary", summary}, {"dayStart", firstDay}, {"dayEnd", lastDay},
            {"checkpoints", Json::array({checkpoint(2 * number), checkpoint(2 * number + 1)})}});
    }
    return {{"title", toJson(titleOf(goal))}, {"totalDays", 30}, {"milestones", milestones}};
}
