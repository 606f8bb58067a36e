#include "ProjectContext.h"

#include "ProjectLists.h"
#include "base/Localized.h"
#include "base/Slugs.h"
#include "base/Text.h"

namespace {

const QString instructionsKey = "session_instructions";
const QString workflowKey = "session_workflow_id";
const QString launchKey = "launch_id";
const QString summaryKey = "working_summary";
const QString unsummedKey = "said_since_summary";
const QString plannedKey = "planners_note"; // the last one, as it stands in the summary
const QString decisionsKey = "decisions"; // one a line after its day, the newest first
const QString wishesKey = "wishes"; // in the same form

// Most is told to whoever sums up next, and to nobody else.
constexpr qsizetype unsummedLength = 6000;

const char welcome[] =
    "Onboarding first-project mode: freeform.\n\n"
    "Opening: Welcome to your first project with Quillfern. Ask what the user would like to work "
    "on.\n\n"
    "Help the user choose and begin their first Quillfern project. Start from what they say or "
    "what is visible on screen. Keep guidance conversational and concrete, one step at a time.\n\n"
    "If the user names a goal, turn it into a small first project with a clear next action. If the "
    "goal is unclear, ask one short clarifying question. When a todo plan or copyable next action "
    "would help, use the native Quillfern guide and todo tools.\n\n"
    "Do not assume a specific app, tool, account, or project type until the user says it or it is "
    "clearly visible. Do not mention onboarding internals.";

std::optional<QString> valueOf(const ProjectContext& context, const QString& key)
{
    const auto found = context.find(key);
    return found == context.end() ? std::nullopt : std::optional(found->second);
}

QString summaryIn(const ProjectContext& context)
{
    return valueOf(context, summaryKey).value_or(QString()).simplified();
}

QStringList linesOf(const std::optional<QString>& text)
{
    return text.value_or(QString()).split('\n', Qt::SkipEmptyParts);
}

QString decisionIn(const QString& line) { return line.section(": ", 1); }

QString joined(const QStringList& parts)
{
    static const QRegularExpression needless("^(—( |$))+|(?<=— )(— )+|( —)+$");
    return parts.join(" — ").simplified().remove(needless);
}

// What somebody writes, with what they hadn't been told of the `known` text behind it. A sentence
// of which they had been told the beginning stays whole.
QString withUnread(QString text, const QString& known, const QString& told)
{
    if (!known.contains(told)) return joined({text, known}); // it has changed since
    const qsizetype begin = known.indexOf(told);
    QString rest = known.mid(begin + told.size());
    if (!rest.isEmpty()) {
        static const QRegularExpression lastSentence("((?![.;—] ).)*$");
        const QString half = told.mid(told.indexOf(lastSentence));
        if (text.endsWith(told)) text.chop(half.size());
        rest.prepend(half);
    }
    return joined({text, known.left(begin), rest});
}

ProjectContext withLines(
    ProjectContext context, const QString& key, const QStringList& decisions, const QDate& day)
{
    QStringList lines;
    for (const QString& decision : decisions) lines += day.toString(Qt::ISODate) + ": " + decision;
    lines += linesOf(valueOf(context, key));
    std::set<QString> known;
    lines.removeIf(
        [&](const QString& line) { return !known.insert(decisionIn(line).toLower()).second; });
    while (characterCount(lines.join('\n')) > 800) lines.removeLast();
    context[key] = lines.join('\n');
    return normalizedContext(context);
}

}

SessionInstructions sessionInstructions(const QuillfernProject& project)
{
    SessionInstructions instructions{
        .text = valueOf(project.context, instructionsKey).value_or(QString())};
    if (instructions.text.trimmed().isEmpty()) return instructions;
    instructions.workflowID = valueNamed<GeminiLiveSessionWorkflowID>(
        valueOf(project.context, workflowKey).value_or(QString()));
    if (project.sourceType == QuillfernProjectSourceType::GuidedTemplate && project.sourceSlug
        && isSlug(*project.sourceSlug))
        instructions.guide = {project.title, project.summary, *project.sourceSlug,
            valueOf(project.context, launchKey)};
    return instructions;
}

bool hasKnownInstructions(const QuillfernProject& project)
{
    return project.context.contains(instructionsKey);
}

ProjectContext withInstructions(ProjectContext context, const SessionInstructions& instructions)
{
    context[instructionsKey] = instructions.text;
    context.erase(workflowKey);
    if (instructions.workflowID) context[workflowKey] = nameOf(*instructions.workflowID);
    if (instructions.guide && instructions.guide->launchID)
        context[launchKey] = *instructions.guide->launchID;
    return normalizedContext(context);
}

QString welcomeInstructions() { return welcome; }

ProjectContext withoutWelcome(ProjectContext context)
{
    if (const auto own = context.find(instructionsKey); own != context.end())
        own->second.remove(welcome);
    return context;
}

QString welcomeSummary() { return localized("A freeform first Quillfern project."); }

ProjectNotes projectNotes(const QuillfernProject& project, qsizetype length)
{
    const auto sizeOf = [](const QString& text) { // with the dash beside it
        return text.isEmpty() ? 0 : characterCount(text) + 3;
    };
    const auto listed = [](const QString& heading, const QStringList& lines) {
        return lines.isEmpty() ? QString() : heading + lines.join("; ");
    };
    const QStringList wishes = linesOf(valueOf(project.context, wishesKey));
    const QString summary = summaryIn(project.context);
    const auto decidedBeside = [&](const QString& told) {
        QStringList earlier = linesOf(valueOf(project.context, decisionsKey));
        earlier.removeIf([&](const QString& line) { // those that are told already
            return wishes.contains(line) || told.contains(line)
                || (told.contains("As of " + line.section(": ", 0, 0))
                    && told.contains(decisionIn(line)));
        });
        return listed("Decided before (where two disagree, the newer one holds): ", earlier);
    };
    ProjectNotes notes{
        .wished = listed("Wanted from the beginning, unless changed since: ", wishes),
        .summary = summary,
        .decided = decidedBeside(summary)};
    qsizetype room = length - sizeOf(notes.wished);
    const QString heading = "Said by the user and not summed up yet: ";
    const qsizetype left = room - sizeOf(heading) - sizeOf(summary) - sizeOf(notes.decided);
    notes.said = lastCharacters(unsummedWords(project), std::max({room / 2, left, qsizetype(0)}));
    if (!notes.said.isEmpty()) notes.said.prepend(heading);
    room -= sizeOf(notes.said);
    // The newest decisions may stand where a long summary is cut.
    const qsizetype half = std::max<qsizetype>(room, 0) / 2;
    while (characterCount(notes.summary) > half
        && characterCount(notes.summary) + sizeOf(notes.decided) > room) {
        notes.summary = firstCharacters(summary, std::max(half, room - sizeOf(notes.decided)));
        notes.decided = decidedBeside(notes.summary);
    }
    notes.decided = firstCharacters(notes.decided, room - sizeOf(notes.summary));
    return notes;
}

QString workingSummary(const QuillfernProject& project, qsizetype length)
{
    const ProjectNotes notes = projectNotes(project, length);
    return firstCharacters(
        joined({notes.wished, notes.said, notes.summary, notes.decided}), length);
}

ProjectContext withWorkingSummary(
    ProjectContext context, const QString& summary, const std::optional<ProjectContext>& known)
{
    const QString old = summaryIn(context);
    const QString read = summaryIn(known.value_or(context));
    context.erase(unsummedKey);
    if (read == old) context.erase(plannedKey);
    context[summaryKey] = withUnread(summary, old, read);
    return normalizedContext(context);
}

ProjectNotes plannersNotes(const std::optional<QuillfernProject>& project, const QString& told)
{
    const QString last =
        project ? valueOf(project->context, plannedKey).value_or(QString()) : QString();
    return {.summary = told.contains(last) ? last : QString(), .arePlanners = true};
}

ProjectContext withNotedSummary(ProjectContext context, QString summary, const ProjectNotes& told)
{
    summary = summary.simplified();
    for (const QString& copy : {told.wished, told.said, told.decided})
        summary.remove(copy.trimmed()); // is kept beside it
    summary = joined({summary});
    QString known = summaryIn(context);
    QString read = told.summary.trimmed();
    if (told.arePlanners) { // the words of their note may stand in another sentence, too
        context[plannedKey] = summary;
        const QString dash = " — ";
        known = dash + known + dash;
        known.replace(dash + read + dash, dash);
        read.clear();
    }
    context[summaryKey] = withUnread(summary, known, read);
    return normalizedContext(context);
}

QString unsummedWords(const QuillfernProject& project)
{
    return valueOf(project.context, unsummedKey).value_or(QString());
}

ProjectContext withUnsummedWords(ProjectContext context, const QString& words, const QDate& day)
{
    QString& said = context[unsummedKey];
    const QString date = " (" + day.toString(Qt::ISODate) + ")";
    said = lastCharacters((said + ' ' + words).simplified(), unsummedLength - date.size()) + date;
    return normalizedContext(context);
}

QString allNotes(const QuillfernProject& project)
{
    QStringList notes{unsummedWords(project), summaryIn(project.context)};
    notes.removeAll(QString());
    return notes.join(" — ");
}

ProjectContext withoutSummary(ProjectContext context)
{
    context.erase(summaryKey);
    return context;
}

ProjectContext withDecisions(ProjectContext context, const QStringList& decisions, const QDate& day)
{
    return withLines(std::move(context), decisionsKey, decisions, day);
}

ProjectContext withWishes(ProjectContext context, const QStringList& wishes, const QDate& day)
{
    return withLines(withDecisions(std::move(context), wishes, day), wishesKey, wishes, day);
}

ProjectContext normalizedContext(const ProjectContext& context)
{
    ProjectContext normalized = normalizedMetadata(context);
    if (const auto text = valueOf(context, instructionsKey))
        normalized[instructionsKey] = firstCharacters(*text, SessionInstructions::maximumLength);
    if (const auto words = valueOf(context, unsummedKey))
        normalized[unsummedKey] = firstCharacters(*words, unsummedLength);
    return normalized;
}

ProjectContext replacedContext(const ProjectContext& old, const ProjectContext& replacement)
{
    ProjectContext context = normalizedContext(replacement);
    const bool bringsInstructions = context.contains(instructionsKey);
    for (const auto& [key, value] : old)
        if (key == summaryKey || key == unsummedKey || key == plannedKey || key == decisionsKey
            || key == wishesKey
            || (!bringsInstructions && (key == instructionsKey || key == workflowKey)))
            context.try_emplace(key, value);
    return context;
}
