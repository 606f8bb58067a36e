#include "HistoryState.h"

#include "DisplayTexts.h"
#include "base/Localized.h"
#include "memory/GeminiLiveSessionSummary.h"
#include "memory/ScreenQuestionHistoryStore.h"
#include "projects/ProjectLists.h"
#include "projects/ProjectPlan.h"

namespace {

using Message = QuillfernProjectMessage;
using MessagesBySession = std::map<QUuid, std::vector<Message>>;

QString roleText(QuillfernProjectMessageRole role)
{
    switch (role) {
    case QuillfernProjectMessageRole::User:
        return localized("You");
    case QuillfernProjectMessageRole::Assistant:
        return localized("Quillfern");
    case QuillfernProjectMessageRole::System:
        return localized("System");
    case QuillfernProjectMessageRole::Tool:
        return localized("Tool");
    }
    return {};
}

QString kindText(QuillfernProjectMessageKind kind)
{
    switch (kind) {
    case QuillfernProjectMessageKind::UserText:
        return localized("Message");
    case QuillfernProjectMessageKind::AssistantText:
        return localized("Reply");
    case QuillfernProjectMessageKind::LiveTranscript:
        return localized("Live transcript");
    case QuillfernProjectMessageKind::ScreenQuestion:
        return localized("Screen question");
    case QuillfernProjectMessageKind::ScreenAnswer:
        return localized("Screen answer");
    case QuillfernProjectMessageKind::PlanUpdate:
        return localized("Plan update");
    case QuillfernProjectMessageKind::ContextUpdate:
        return localized("Context update");
    case QuillfernProjectMessageKind::SessionSummary:
        return localized("Summary");
    case QuillfernProjectMessageKind::SystemEvent:
        return localized("System event");
    }
    return {};
}

QString metadataValue(const Message& message, const char* key)
{
    const auto found = message.metadata.find(key);
    return found == message.metadata.end() ? QString() : found->second;
}

// What was written for the model names each step's status, "- [done] Dig".
QString readablePlan(QString text)
{
    for (const auto& [status, format] : {std::pair("pending", "%@"),
             {"active", localizable("Now: %@")}, {"done", localizable("Done: %@")},
             {"blocked", localizable("Blocked: %@")}, {"skipped", localizable("Skipped: %@")}})
        text.replace(QString("\n- [%1] ").arg(status), "\n- " + localizedFormat(format, {""}));
    return text;
}

QString displayText(const Message& message)
{
    if (message.kind == QuillfernProjectMessageKind::PlanUpdate) return readablePlan(message.text);
    if (message.kind == QuillfernProjectMessageKind::SessionSummary
        && metadataValue(message, "title") == GeminiLiveSessionSummary::memoryTitle())
        return GeminiLiveSessionSummary{.titleText = GeminiLiveSessionSummary::memoryTitle()}
            .forReading()
            .summaryText;
    return message.wholeText();
}

Json messageObject(const Message& message)
{
    const Json text = toJson(displayText(message));
    return {{"id", toJson(message.id)}, {"roleText", toJson(roleText(message.role))},
        {"kindText", toJson(kindText(message.kind))}, {"text", text},
        {"metadataText", toJson(dateText(message.createdAt))}, {"copyableText", text}};
}

Json sessionObject(const QuillfernProjectSession& session, std::vector<Message> messages,
    bool isCurrent, bool isUnloaded)
{
    Json list = Json::array();
    for (const Message& message : inSequenceOrder(std::move(messages)))
        list.push_back(messageObject(message));
    const QString date = dateText(session.lastActivityAt);
    const QString metadata = isUnloaded
        ? localizedFormat("Updated %@", {date})
        : localizedFormat("Updated %@ - %d %@",
              {date, QString::number(list.size()),
                  localized(list.size() == 1 ? "message" : "messages")});
    return {{"id", toJson(session.id)}, {"titleText", toJson(session.title)},
        {"metadataText", toJson(metadata)}, {"isCurrent", isCurrent}, {"messages", list},
        {"isUnloaded", isUnloaded}, {"sortKey", secondsSince1970(session.lastActivityAt)}};
}

Json projectObject(const QuillfernProject& project, const QuillfernProjectStore& store,
    const std::optional<QuillfernProjectSelection>& atWork, MessagesBySession& messages,
    const std::function<bool(QUuid)>& isUnloaded)
{
    Json sessions = Json::array();
    for (const auto& session : store.sessionsForProject(project.id))
        sessions.push_back(sessionObject(session, std::move(messages[session.id]),
            atWork && atWork->sessionID == session.id, isUnloaded(session.id)));
    return {{"id", toJson(project.id)}, {"titleText", toJson(project.title)},
        {"summaryText", toJson(project.summary)},
        {"metadataText", toJson(localizedFormat("Updated %@", {dateText(project.updatedAt)}))},
        {"isCurrent", atWork && atWork->projectID == project.id},
        {"planProgressText", toJson(planProgressText(store, project.id))},
        {"planItems", planItemsState(store.planItemsForProject(project.id))},
        {"sessions", sessions}, {"sortKey", secondsSince1970(project.updatedAt)}};
}

QString confidenceText(GeminiScreenAnalysisConfidence confidence)
{
    switch (confidence) {
    case GeminiScreenAnalysisConfidence::High:
        return localized("High confidence");
    case GeminiScreenAnalysisConfidence::Medium:
        return localized("Medium confidence");
    case GeminiScreenAnalysisConfidence::Low:
        break;
    }
    return localized("Low confidence");
}

Json questionObject(const ScreenQuestionHistoryEntry& entry)
{
    const QString metadata = dateText(entry.askedAt) + " - " + confidenceText(entry.confidence);
    return {{"id", toJson(entry.id)}, {"questionText", toJson(entry.questionText)},
        {"answerText", toJson(entry.answerText)}, {"detailText", toJson(entry.detailText)},
        {"metadataText", toJson(metadata)},
        {"didUpdateWorkingContext", entry.didUpdateWorkingContext},
        {"didUpdatePlan", entry.didUpdatePlan},
        {"hasDetailBeyondAnswer", entry.hasSeparateDetail()},
        {"copyableText", toJson(entry.copyText())}};
}

Json threadObject(const ScreenQuestionHistoryThreadGroup& thread, bool isCurrent)
{
    Json entries = Json::array();
    for (const auto& entry : thread.entries) entries.push_back(questionObject(entry));
    const ScreenQuestionHistoryEntry& latest = thread.entries.front();
    const QString metadata = localizedFormat("%d %@ - Updated %@",
        {QString::number(entries.size()), localized(entries.size() == 1 ? "question" : "questions"),
            dateText(thread.latestAskedAt())});
    return {{"id", toJson(thread.id)}, {"titleText", toJson(thread.titleText)},
        {"metadataText", toJson(metadata)}, {"latestQuestionText", toJson(latest.questionText)},
        {"latestAnswerText", toJson(latest.answerText)}, {"questionCount", entries.size()},
        {"isCurrent", isCurrent}, {"entries", entries},
        {"sortKey", secondsSince1970(thread.latestAskedAt())}};
}

}

Json planItemsState(const std::vector<QuillfernProjectPlanItem>& items)
{
    Json list = Json::array();
    for (const auto& item : items)
        list.push_back({{"id", toJson(item.id)}, {"titleText", toJson(item.title)},
            {"detailText", toJson(item.detail)}, {"status", toJson(item.status)},
            {"kind", toJson(item.kind)}});
    return list;
}

Json projectsSection(const QuillfernProjectStore& store,
    const std::optional<QuillfernProjectSelection>& atWork, bool canClear,
    const std::function<bool(QUuid)>& isUnloaded)
{
    MessagesBySession messages;
    for (const Message& message : store.messages()) messages[message.sessionID].push_back(message);
    Json entries = Json::array();
    for (const auto& project : store.activeProjects())
        entries.push_back(projectObject(project, store, atWork, messages, isUnloaded));

    const auto sessionCount = std::ranges::count(
        store.sessions(), QuillfernProjectSessionStatus::Active, &QuillfernProjectSession::status);
    const QString status = entries.empty()
        ? localized("No projects yet")
        : localizedFormat("%d %@ - %d %@",
              {QString::number(entries.size()),
                  localized(entries.size() == 1 ? "project" : "projects"),
                  QString::number(sessionCount),
                  localized(sessionCount == 1 ? "session" : "sessions")});
    return {{"statusText", toJson(status)}, {"entries", entries}, {"canClear", canClear}};
}

Json screenQuestionsSection(const std::vector<ScreenQuestionHistoryEntry>& entries,
    std::optional<QUuid> activeThreadID, bool canClear)
{
    Json threads = Json::array();
    for (const auto& thread : ScreenQuestionHistoryStore::threadGroups(entries))
        threads.push_back(threadObject(thread, activeThreadID == thread.id));
    const QString status = threads.empty()
        ? localized("No saved tasks yet")
        : localizedFormat("%d %@ - %d %@",
              {QString::number(threads.size()), localized(threads.size() == 1 ? "task" : "tasks"),
                  QString::number(entries.size()),
                  localized(entries.size() == 1 ? "question" : "questions")});
    return {{"statusText", toJson(status)}, {"threads", threads}, {"canClear", canClear}};
}
