#include "SessionRecorder.h"

#include "CompanionTexts.h"
#include "base/Text.h"
#include "projects/ProjectLists.h"

namespace {

QuillfernProjectMessage transcriptMessage(const GeminiLiveTranscriptEntry& line)
{
    return {.role = line.speaker == GeminiLiveTranscriptSpeaker::Gemini
            ? QuillfernProjectMessageRole::Assistant
            : QuillfernProjectMessageRole::User,
        .kind = QuillfernProjectMessageKind::LiveTranscript,
        .text = line.text,
        .metadata = {{"speaker", nameOf(line.speaker)}}};
}

QuillfernProjectMessage summaryMessage(
    const GeminiLiveSessionSummary& summary, const QString& endReason)
{
    return {.role = QuillfernProjectMessageRole::Assistant,
        .kind = QuillfernProjectMessageKind::SessionSummary,
        .text = summary.displayText(),
        .metadata = {{"title", summary.titleText}, {"end_reason", endReason}}};
}

}

void SessionRecorder::handleProjectLiveRunEvent(const QString& name, const Json& properties)
{
    if (name == "gemini_live_session_started") {
        const auto pending = std::exchange(m_pending, std::nullopt);
        QuillfernProjectStore& projects = m_services.memory.projects;
        beginProjectLiveRun(
            pending ? *pending : projects.ensureActiveSelection({}, {}, m_services.clock.now()));
        return;
    }
    const bool hasFailed = name == "gemini_live_session_failed";
    if (!hasFailed && name != "gemini_live_session_ended") return;
    if (!m_active) {
        m_pending = std::nullopt;
        return;
    }
    const auto reason = properties.find("end_reason");
    endProjectLiveRun(reason != properties.end() && reason->is_string()
            ? fromJson<QString>(*reason)
            : QString(hasFailed ? "failed" : "ended"),
        properties);
}

void SessionRecorder::beginProjectLiveRun(const QuillfernProjectSelection& selection)
{
    if (m_active) return;
    const QDateTime now = m_services.clock.now();
    const QuillfernLiveProvider provider = m_services.session.liveProvider();
    const QuillfernProjectLiveRun run{.id = QUuid::createUuid(),
        .projectID = selection.projectID,
        .sessionID = selection.sessionID,
        .provider = provider,
        .model = normalizedSingleLineText(resolvedModelName(provider), 120).value_or("unknown"),
        .startedAt = now,
        .createdAt = now,
        .updatedAt = now};
    m_services.memory.projects.addLiveRun(run);
    m_services.memory.projects.recordSessionActivity(selection.projectID, selection.sessionID, now);
    m_active = {run.id, selection};
    m_lastCompleted = std::nullopt;
    m_services.storage.syncProjectLiveRunStart(run, selection);
}

void SessionRecorder::endProjectLiveRun(const QString& endReason, const Json& properties)
{
    const Run run = *std::exchange(m_active, std::nullopt);
    const auto finished = m_services.memory.projects.finishLiveRun(
        run.id, m_services.clock.now(), endReason, liveRunUsageMetrics(properties));
    if (!finished) return; // its project was deleted
    m_lastCompleted = run;
    m_services.storage.syncProjectLiveRunEnd(*finished);
    m_services.storage.syncProjectCreation(run.selection); // with the time of this activity
}

void SessionRecorder::handleSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry)
{
    if (!m_services.memory.sessionHistory.add(entry)) return;
    m_services.storage.syncSessionHistory(entry);
    recordFinishedSessionInProject(entry);
}

void SessionRecorder::recordFinishedSessionInProject(const GeminiLiveSessionHistoryEntry& entry)
{
    QuillfernProjectStore& projects = m_services.memory.projects;
    const std::optional<Run> run = m_active ? m_active : m_lastCompleted;
    m_lastCompleted = std::nullopt;
    const QuillfernProjectSelection selection =
        run ? run->selection : projects.ensureActiveSelection({}, {}, m_services.clock.now());
    if (!projects.project(selection.projectID)) return; // deleted while the session ran

    std::vector<QuillfernProjectMessage> messages;
    for (const auto& line : entry.transcriptEntries) messages.push_back(transcriptMessage(line));
    const auto summary = entry.summary ? entry.summary->normalized() : std::nullopt;
    if (summary) messages.push_back(summaryMessage(*summary, entry.endReason));
    if (messages.empty()) return;

    qint64 sequence = projects.nextMessageSequence(selection.sessionID);
    for (QuillfernProjectMessage& message : messages) {
        message.id = QUuid::createUuid();
        message.projectID = selection.projectID;
        message.sessionID = selection.sessionID;
        message.text = firstCharacters(message.text.trimmed(), 16000);
        message.metadata = normalizedMetadata(message.metadata);
        if (run) message.liveRunID = run->id;
        message.sequence = sequence++;
        message.createdAt = message.updatedAt = entry.endedAt;
    }
    projects.addMessages(messages);
    projects.recordSessionActivity(selection.projectID, selection.sessionID, entry.endedAt);
    if (summary) {
        if (const auto renamed =
                projects.autoRenameIfNeeded(selection, summary->titleText, entry.endedAt)) {
            m_services.storage.syncProject(renamed->project);
            m_services.storage.syncProjectSession(renamed->session);
        }
    }
    m_services.storage.syncProjectMessages(selection.projectID, selection.sessionID, messages);
}

void SessionRecorder::deleteSessionHistoryEntry(QUuid id)
{
    if (m_services.memory.sessionHistory.remove(id))
        m_services.storage.syncSessionHistoryDeletion(id);
}

void SessionRecorder::clearSessionHistory()
{
    m_services.memory.sessionHistory.clear();
    m_services.storage.syncSessionHistoryClearing();
}

void SessionRecorder::forgetProject(QUuid id)
{
    if (m_pending && m_pending->projectID == id) m_pending = std::nullopt;
}

void SessionRecorder::forgetUser()
{
    m_pending = std::nullopt;
    m_active = std::nullopt;
    m_lastCompleted = std::nullopt;
}
