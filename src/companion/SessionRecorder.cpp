#include "SessionRecorder.h"

#include "CompanionTexts.h"
#include "base/Text.h"
#include "projects/EarlierWork.h"
#include "projects/ProjectTitles.h"

#include <ranges>

using namespace std::chrono_literals;

namespace {

constexpr int linesOfBeginning = 3; // of the user
constexpr qint64 endOfTalk = std::numeric_limits<qint64>::max(); // as the id of a line

// From the first id up to the end
QStringList saidByUser(
    const std::vector<GeminiLiveTranscriptEntry>& lines, qint64 first = 0, qint64 end = endOfTalk)
{
    QStringList words;
    for (const GeminiLiveTranscriptEntry& line : lines)
        if (line.speaker == GeminiLiveTranscriptSpeaker::User && line.id >= first && line.id < end)
            words += line.text;
    return words;
}

// What the user said last before a line. It led there, and often tells most.
QString requestBefore(qint64 lineID, const std::vector<GeminiLiveTranscriptEntry>& lines)
{
    const QStringList said = saidByUser(lines, 0, lineID);
    return said.value(said.size() - 1);
}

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

SessionRecorder::SessionRecorder(const CompanionServices& services)
    : m_services(services)
    , m_draftSaving(services.clock, [this] {
        if (m_services.session.state().fullSessionTranscript().entries()
            != m_draft->transcriptEntries)
            saveDraft();
    })
{
    m_transcriptChanges =
        services.session.state().fullSessionTranscript.observeChanges([this](const auto&) {
            if (m_draft) m_draftSaving.scheduleNoLaterThan(3s);
        });
}

void SessionRecorder::forgetUser()
{
    m_parts.clear();
    m_isRunOpen = false;
    m_draft = std::nullopt;
    saveDraft();
}

void SessionRecorder::handleProjectLiveRunEvent(const QString& name, const Json& properties)
{
    if (name == "gemini_live_session_started") {
        m_parts.clear();
        m_isTalking = true;
        m_draft = {.id = QUuid::createUuid(),
            .startedAt = m_services.clock.now(),
            .endReason = "interrupted"};
        beginProjectLiveRun(0, 0);
        return saveDraft();
    }
    const bool hasFailed = name == "gemini_live_session_failed";
    if (!hasFailed && name != "gemini_live_session_ended") return;
    m_isTalking = false;
    const auto reason = properties.find("end_reason");
    endProjectLiveRun(reason != properties.end() && reason->is_string()
            ? fromJson<QString>(*reason)
            : QString(hasFailed ? "failed" : "ended"),
        properties);
    // After a failure the talk may still be summed up. Its entry comes before the end, if at all.
    if (!hasFailed) m_draft = std::nullopt;
    saveDraft();
}

bool SessionRecorder::goOnInProjectAtWork()
{
    if (!m_isTalking) return false; // it begins there
    const bool comesAlong = m_isRunOpen
        && isUntouched(m_services.memory.projects, m_parts.back().place.projectID)
        && hasHardlyBegun(m_parts.back().firstLineID);
    endProjectLiveRun("project_changed", Json::object());
    const auto& lastLine = m_services.session.state().fullSessionTranscript().lastEntry;
    const qint64 arrivalLineID = lastLine ? lastLine->id + 1 : 0;
    qint64 firstLineID = arrivalLineID;
    Messages answers;
    if (comesAlong) {
        firstLineID = m_parts.back().firstLineID;
        answers = std::move(m_parts.back().answers);
        m_parts.pop_back();
    }
    beginProjectLiveRun(firstLineID, arrivalLineID, std::move(answers));
    saveDraft();
    return comesAlong;
}

bool SessionRecorder::hasHardlyBegun(qint64 firstLineID) const
{
    const auto lines = m_services.session.state().fullSessionTranscript().entries();
    return saidByUser(lines, firstLineID).size() <= linesOfBeginning;
}

std::vector<QuillfernProjectSelection> SessionRecorder::placesOfSession() const
{
    std::vector<QuillfernProjectSelection> places;
    if (m_isRunOpen)
        for (const Part& part : m_parts | std::views::reverse | std::views::drop(1))
            places.push_back(part.place);
    return places;
}

void SessionRecorder::keepAnswer(const WorkPlace& asked, const QuillfernProjectMessage& answer)
{
    if (m_parts.empty()) return;
    Part* part = &m_parts.back(); // unless it was asked for in one that hasn't come along
    for (Part& former : m_parts)
        if (asked.selection && former.place.projectID == asked.selection->projectID) part = &former;
    const auto& lastLine = m_services.session.state().fullSessionTranscript().lastEntry;
    part->answers.emplace(lastLine ? lastLine->id : 0, answer);
    saveDraft();
}

std::vector<QuillfernProjectMessage> SessionRecorder::unsavedAnswers() const
{
    if (!m_isRunOpen) return {};
    const auto answers = m_parts.back().answers | std::views::values;
    return {answers.begin(), answers.end()};
}

std::vector<QuillfernProjectMessage> SessionRecorder::unsavedMessages(QUuid sessionID) const
{
    std::vector<QuillfernProjectMessage> unsaved;
    if (!m_draft) return unsaved;
    const auto lines = m_services.session.state().fullSessionTranscript().entries();
    for (std::size_t at = 0; at < m_parts.size(); ++at)
        if (m_parts[at].place.sessionID == sessionID)
            std::ranges::move(transcriptOfPart(at, lines), std::back_inserter(unsaved));
    const QDateTime now = m_services.clock.now();
    for (QuillfernProjectMessage& message : unsaved) message.createdAt = now;
    return unsaved;
}

QString SessionRecorder::readNotes()
{
    QStringList notes;
    const auto lines = m_services.session.state().fullSessionTranscript().entries();
    const bool isShort = saidByUser(lines).size() <= 2;
    for (std::size_t at = 0; at < m_parts.size(); ++at) {
        auto project = m_services.memory.projects.project(m_parts[at].place.projectID);
        if (!project || !isSummedUpIn(at, lines)) continue;
        if (isShort) project->context = withoutSummary(project->context);
        m_parts[at].read = project->context;
        if (const QString known = allNotes(*project); !known.isEmpty())
            notes += project->title + ": " + known;
    }
    return notes.join('\n');
}

void SessionRecorder::beginProjectLiveRun(
    qint64 firstLineID, qint64 arrivalLineID, Messages answers)
{
    const auto place = m_services.memory.atWork.selection();
    if (!place) return;
    const QDateTime now = m_services.clock.now();
    const QuillfernLiveProvider provider = m_services.session.state().liveProvider();
    const QuillfernProjectLiveRun run{.id = QUuid::createUuid(),
        .projectID = place->projectID,
        .sessionID = place->sessionID,
        .provider = provider,
        .model = normalizedSingleLineText(resolvedModelName(provider), 120).value_or("unknown"),
        .startedAt = now,
        .createdAt = now,
        .updatedAt = now};
    m_services.memory.projects.addLiveRun(run);
    m_services.memory.projects.recordSessionActivity(place->projectID, place->sessionID, now);
    const auto project = m_services.memory.projects.project(place->projectID);
    m_parts.push_back({.place = *place,
        .runID = run.id,
        .firstLineID = firstLineID,
        .arrivalLineID = arrivalLineID,
        .answers = std::move(answers),
        .isNew = workingSummary(*project).isEmpty()});
    m_isRunOpen = true;
    m_services.storage.syncProjectLiveRunStart(run, *place);
}

void SessionRecorder::noteRequest()
{
    if (!m_isRunOpen) return;
    const Part& part = m_parts.back();
    const QString request = requestBefore(
        part.firstLineID, m_services.session.state().fullSessionTranscript().entries());
    if (!request.isEmpty())
        m_services.memory.workingContext.applyTurn(
            request, {}, {}, formatUuid(part.place.projectID));
}

void SessionRecorder::endProjectLiveRun(const QString& endReason, const Json& properties)
{
    if (!std::exchange(m_isRunOpen, false)) return;
    Part& part = m_parts.back();
    part.endedAt = m_services.clock.now();
    const auto finished = m_services.memory.projects.finishLiveRun(
        part.runID, *part.endedAt, endReason, liveRunUsageMetrics(properties));
    if (!finished) return; // its project was deleted
    m_services.storage.syncProjectLiveRunEnd(*finished);
    m_services.storage.syncProjectCreation(part.place); // with the time of this activity
}

void SessionRecorder::handleSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry)
{
    if (!m_services.memory.sessionHistory.add(entry)) return;
    m_services.storage.syncSessionHistory(entry);
    recordFinishedSessionInProjects(entry);
    m_draft = std::nullopt;
    saveDraft();
}

void SessionRecorder::saveDraft()
{
    m_draftSaving.cancel();
    m_services.storage.replaceDraft([this] {
        const QDateTime now = m_services.clock.now();
        draftTranscript(now);
        if (!m_isRunOpen) return;
        const auto& runs = m_services.memory.projects.liveRuns();
        const auto open =
            std::ranges::find(runs, m_parts.back().runID, &QuillfernProjectLiveRun::id);
        if (open == runs.end()) return;
        auto run = *open;
        run.endedAt = run.updatedAt = now;
        run.endReason = "interrupted";
        m_services.storage.syncProjectLiveRunEnd(run);
    });
}

void SessionRecorder::draftTranscript(QDateTime now)
{
    if (!m_draft) return;
    m_draft->transcriptEntries = m_services.session.state().fullSessionTranscript().entries();
    const auto& lines = m_draft->transcriptEntries;
    // A greeting alone is no talk.
    if (saidByUser(lines).isEmpty()) return;
    std::map<QUuid, QuillfernProject> projects;
    for (std::size_t at = 0; at < m_parts.size(); ++at) {
        const auto& place = m_parts[at].place;
        const auto known = m_services.memory.projects.project(place.projectID);
        if (!known) continue;
        if (const QString words = wordsToKeep(at, lines); !words.isEmpty()) {
            auto& project = projects.try_emplace(place.projectID, *known).first->second;
            project.context = withUnsummedWords(project.context, words, now.toLocalTime().date());
        }
        auto messages = transcriptOfPart(at, lines);
        if (messages.empty()) continue;
        complete(m_parts[at], messages, m_draft->startedAt);
        // The same each time, so that only new lines are written. They get their numbers when they
        // are sent.
        for (qint64 number = 0; QuillfernProjectMessage & message : messages) {
            message.id = QUuid::createUuidV5(m_parts[at].runID, QString::number(number));
            message.sequence = number++;
        }
        m_services.storage.syncProjectMessages(place.projectID, place.sessionID, messages);
    }
    for (const auto& [id, project] : projects) m_services.storage.syncProject(project);
    auto entry = *m_draft;
    entry.endedAt = now;
    entry.durationSeconds = double(entry.startedAt.msecsTo(now)) / 1000;
    m_services.storage.syncSessionHistory(entry);
}

void SessionRecorder::recordFinishedSessionInProjects(const GeminiLiveSessionHistoryEntry& entry)
{
    for (std::size_t at = 0; at < m_parts.size(); ++at) recordPart(at, entry);
    if (entry.summary && !m_parts.empty())
        nameIfUntitled(m_parts.back().place, entry.summary->titleText, entry.endedAt);
}

void SessionRecorder::nameIfUntitled(
    const QuillfernProjectSelection& place, const QString& title, QDateTime now)
{
    const auto renamed = m_services.memory.projects.autoRenameIfNeeded(place, title, now);
    if (!renamed) return;
    m_services.storage.syncProject(renamed->project);
    m_services.storage.syncProjectSession(renamed->session);
}

qint64 SessionRecorder::endOfPart(std::size_t at) const
{
    return at + 1 == m_parts.size() ? endOfTalk : m_parts[at + 1].firstLineID;
}

std::vector<QuillfernProjectMessage> SessionRecorder::transcriptOfPart(
    std::size_t at, const std::vector<GeminiLiveTranscriptEntry>& lines) const
{
    Messages messages;
    for (const auto& line : lines)
        if (line.id >= m_parts[at].firstLineID && line.id < endOfPart(at))
            messages.emplace(line.id, transcriptMessage(line));
    messages.insert(m_parts[at].answers.begin(), m_parts[at].answers.end());
    const auto inOrder = messages | std::views::values;
    return {inOrder.begin(), inOrder.end()};
}

QString SessionRecorder::wordsToKeep(
    std::size_t at, const std::vector<GeminiLiveTranscriptEntry>& lines) const
{
    const QuillfernProjectStore& projects = m_services.memory.projects;
    const QuillfernProject project = *projects.project(m_parts[at].place.projectID);
    QStringList words{requestBefore(m_parts[at].firstLineID, lines)};
    words.removeAll(QString());
    words += saidByUser(lines, m_parts[at].firstLineID, endOfPart(at));
    const bool isBegun =
        project.title != defaultProjectTitle() || !projects.planItemsForProject(project.id).empty();
    return isBegun || words.size() > linesOfBeginning ? words.join(" / ") : QString();
}

bool SessionRecorder::isSummedUpIn(
    std::size_t at, const std::vector<GeminiLiveTranscriptEntry>& lines) const
{
    if (m_parts.size() == 1) return true;
    std::ptrdiff_t saidThere = 0;
    bool isNew = false; // when the talk first came there
    for (std::size_t each = 0; each < m_parts.size(); ++each) {
        if (m_parts[each].place.projectID != m_parts[at].place.projectID) continue;
        if (each > at) return false; // it came back
        isNew |= m_parts[each].isNew;
        saidThere += saidByUser(lines, m_parts[each].arrivalLineID, endOfPart(each)).size();
    }
    if (!isNew) return saidThere > 2;
    return at + 1 == m_parts.size() || saidThere > 1; // one thing is the request that led away
}

void SessionRecorder::recordPart(std::size_t at, const GeminiLiveSessionHistoryEntry& entry)
{
    const Part& part = m_parts[at];
    const auto [projectID, sessionID] = part.place;
    QuillfernProjectStore& projects = m_services.memory.projects;
    if (!projects.project(projectID)) return;
    const QDateTime time = part.endedAt.value_or(entry.endedAt);
    const bool isSummedUp = isSummedUpIn(at, entry.transcriptEntries);
    const auto summary = isSummedUp ? entry.summary : std::nullopt;
    const bool hasBeenRead = entry.summary && entry.summary->isWritten();
    QString words;
    // What was said in a new project has led away, or is summed up with a later part.
    if (hasBeenRead && !isSummedUp && part.isNew)
        words = requestBefore(part.arrivalLineID, entry.transcriptEntries);
    else if (!hasBeenRead || !isSummedUp)
        words = wordsToKeep(at, entry.transcriptEntries);

    auto messages = transcriptOfPart(at, entry.transcriptEntries);
    if (summary) messages.push_back(summaryMessage(*summary, entry.endReason));
    if (messages.empty() && words.isEmpty()) return;
    complete(part, messages, time);
    projects.addMessages(messages);
    projects.updateProject(projectID, [&](QuillfernProject& project) {
        project.context = withoutWelcome(project.context);
        if (project.summary == welcomeSummary()) project.summary.reset();
        const QDate day = time.toLocalTime().date();
        if (!words.isEmpty()) project.context = withUnsummedWords(project.context, words, day);
        if (!hasBeenRead || !summary) return;
        project.context = withWorkingSummary(project.context, summary->memoryText(day), part.read);
        project.context = withDecisions(project.context, summary->decisions, day);
    });
    projects.recordSessionActivity(projectID, sessionID, time);
    if (messages.empty()) return m_services.storage.syncProjectCreation(part.place);
    m_services.storage.syncProjectMessages(projectID, sessionID, messages); // and the project
}

void SessionRecorder::complete(
    const Part& part, std::vector<QuillfernProjectMessage>& messages, QDateTime time) const
{
    m_services.memory.projects.completeMessages(messages, part.place, time);
    for (QuillfernProjectMessage& message : messages) message.liveRunID = part.runID;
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
