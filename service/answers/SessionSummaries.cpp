#include "SessionSummaries.h"

#include "PlanText.h"
#include "Topics.h"

#include "base/Dates.h"

namespace {

// The milestones of the guided workflows, by the tasks that reach them.
const std::pair<const char*, const char*> milestones[] = {
    {"claude-code-installed", "install claude code"},
    {"remotion-project-created", "create a remotion project"},
    {"remotion-deps-installed", "install (its|the) dependencies"},
    {"remotion-skills-installed", "install the remotion skills"},
    {"claude-launched-in-project", "start claude code in the project"},
    {"first-video-rendered", "render (it|the video)"}};

struct FactPattern {
    const char* kind;
    const char* key;
    const char* words;
};
const FactPattern facts[] = {{"identity", "Role", "\\bI(?:'m| am) an? ([\\w ]{3,40})"},
    {"environment", "Uses", "\\bI use ([\\w ]{2,40})"},
    {"preference", "Prefers", "\\bI prefer ([\\w ]{3,60})"}};

QStringList textsIn(const Json& object, const char* key)
{
    return fromJson<QStringList>(object.value(key, Json::array()));
}

// One or two words answer something, or come from a chip: "Give options" is no subject.
QString subjectOf(const QStringList& said)
{
    const auto isSubject = [](const QString& text) { return text.simplified().count(' ') >= 2; };
    const auto found = std::ranges::find_if(said, isSubject);
    return found == said.end() ? "Session summary" : *found;
}

Json summarize(const Json& request, const QDateTime& now)
{
    PlanText plan = PlanText::in(textOf(request, "currentTodoPlanSummaryText"));
    const Json supplement = request.value("liveContextSupplement", Json::object());

    QStringList said, answered;
    for (const QString& line : textOf(request, "fullSessionTranscriptText").split('\n')) {
        const QString speaker = line.section(": ", 0, 0);
        const QString text = line.section(": ", 1).trimmed();
        if (!text.isEmpty()) (speaker == "Quillfern" ? answered : said) += text;
    }
    // Nothing happened, so there is nothing to tell.
    if (said.isEmpty() && answered.isEmpty() && plan.tasks.empty()) return Json::object();

    QStringList sentences;
    if (!said.isEmpty()) sentences += "You began with " + quotedAtEnd(said.first());
    if (!answered.isEmpty()) sentences += "The last answer was " + quotedAtEnd(answered.last());
    sentences += textsIn(supplement, "visualContextNotes");

    if (sentences.isEmpty()) sentences += "You worked on your plan.";

    const QStringList completed = plan.labelsWith("done");
    constexpr qsizetype mostItems = 6; // of a list; what was done last counts
    const QStringList next = plan.labelsWith("active") + plan.labelsWith("pending");
    Json reached = Json::array();
    for (const auto& [id, words] : milestones)
        if (completed.join('\n').contains(anyCase(words))) reached.push_back(id);
    Json memory{{"completedMilestoneIDs", reached}};
    if (!next.isEmpty()) memory["nextStepText"] = toJson(next.first());

    // Earlier talks may stand there that were not summed up, before former summaries.
    static const QRegularExpression formerSummaries("As of \\d.*");
    const QString allSaid = said.join('\n') + '\n'
        + textOf(request, "currentWorkflowMemoryText").remove(formerSummaries);
    Json profile = Json::array();
    for (const auto& [kind, key, words] : facts)
        if (const auto match = anyCase(words).match(allSaid); match.hasMatch())
            profile.push_back({{"id", toJson(stepID(key))}, {"kind", kind}, {"key", key},
                {"value", toJson(match.captured(1).trimmed())}, {"confidence", 0.7},
                {"provenance", "session_summary"}, {"updated_at", toJson(now)}});

    const QString title = plan.tasks.empty() ? titleOf(subjectOf(said)) : plan.title;
    return {{"titleText", toJson(title)}, {"summaryText", toJson(sentences.join(' '))},
        {"completedItems",
            toJson(completed.mid(std::max<qsizetype>(0, completed.size() - mostItems)))},
        {"decisions", toJson(textsIn(supplement, "implicitDecisions"))},
        {"blockers",
            toJson(plan.labelsWith("blocked") + textsIn(supplement, "unrecordedBlockers"))},
        {"nextSteps", toJson(next)}, {"memoryUpdate", memory}, {"profileFacts", profile}};
}

}

SessionSummaries::SessionSummaries(Api& api, Clock& clock)
{
    api.openRoute("working-session-summary", [&clock](const ServiceRequest& request) {
        return ServiceReply::json(summarize(request.json(), clock.now()));
    });
}
