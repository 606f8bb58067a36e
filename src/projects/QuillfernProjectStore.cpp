#include "QuillfernProjectStore.h"

#include "ProjectContext.h"
#include "ProjectLists.h"
#include "ProjectTitles.h"
#include "base/Numbers.h"
#include "base/Text.h"

namespace {

constexpr auto titleLength = 120;

template <typename Record>
std::optional<Record> recordWithID(const std::vector<Record>& records, QUuid id)
{
    const auto found = std::ranges::find(records, id, &Record::id);
    return found == records.end() ? std::nullopt : std::optional(*found);
}

template <typename Record>
void changeRecord(Published<std::vector<Record>>& records, QUuid id, auto change)
{
    if (!recordWithID(records(), id)) return;
    records.change([&](auto& list) { change(*std::ranges::find(list, id, &Record::id)); });
}

template <typename Record, typename Condition>
std::vector<Record> recordsWhere(const std::vector<Record>& records, Condition condition)
{
    std::vector<Record> found;
    std::ranges::copy_if(records, std::back_inserter(found), condition);
    return found;
}

template <typename Record>
void insertFirst(Published<std::vector<Record>>& records, const Record& record)
{
    records.change([&](auto& list) { list.insert(list.begin(), record); });
}

bool isActive(const QuillfernProject& project)
{
    return project.status == QuillfernProjectStatus::Active;
}

bool isActive(const QuillfernProjectSession& session)
{
    return session.status == QuillfernProjectSessionStatus::Active;
}

QuillfernProjectSession newSession(QUuid projectID, const QString& title, QDateTime now)
{
    return {.id = QUuid::createUuid(),
        .projectID = projectID,
        .title = title,
        .status = QuillfernProjectSessionStatus::Active,
        .lastActivityAt = now,
        .createdAt = now,
        .updatedAt = now};
}

void setDetails(QuillfernProject& project, const QuillfernProjectDetails& details)
{
    project.title =
        normalizedSingleLineText(details.title, titleLength).value_or(defaultProjectTitle());
    project.summary = normalizedSingleLineText(details.summary, 1200);
    project.sourceType = details.sourceType;
    project.sourceSlug = normalizedSingleLineText(details.sourceSlug, 120);
    project.context = replacedContext(project.context, details.context);
}

}

std::optional<QuillfernProject> QuillfernProjectStore::project(QUuid id) const
{
    return recordWithID(projects(), id);
}

std::optional<QuillfernProject> QuillfernProjectStore::activeProject(QUuid id) const
{
    const auto found = project(id);
    return found && isActive(*found) ? found : std::nullopt;
}

std::optional<QuillfernProject> QuillfernProjectStore::activeProjectFrom(
    QuillfernProjectSourceType sourceType, const QString& sourceSlug) const
{
    const auto found = std::ranges::find_if(projects(), [&](const QuillfernProject& project) {
        return isActive(project) && project.sourceType == sourceType
            && project.sourceSlug == sourceSlug;
    });
    return found == projects().end() ? std::nullopt : std::optional(*found);
}

std::optional<QuillfernProjectSession> QuillfernProjectStore::session(QUuid id) const
{
    return recordWithID(sessions(), id);
}

std::optional<QuillfernProject> QuillfernProjectStore::selectedProject() const
{
    return selectedProjectID() ? project(*selectedProjectID()) : std::nullopt;
}

std::optional<QuillfernProjectSession> QuillfernProjectStore::selectedSession() const
{
    return selectedSessionID() ? session(*selectedSessionID()) : std::nullopt;
}

std::vector<QuillfernProject> QuillfernProjectStore::activeProjects() const
{
    return inProjectOrder(recordsWhere(
        projects(), [](const QuillfernProject& project) { return isActive(project); }));
}

std::vector<QuillfernProjectSession> QuillfernProjectStore::sessionsForProject(
    QUuid projectID) const
{
    return inSessionOrder(recordsWhere(sessions(), [&](const QuillfernProjectSession& session) {
        return session.projectID == projectID && isActive(session);
    }));
}

std::vector<QuillfernProjectPlanItem> QuillfernProjectStore::planItemsForProject(
    QUuid projectID) const
{
    return inPlanOrder(
        recordsWhere(planItems(), [&](const auto& item) { return item.projectID == projectID; }));
}

std::vector<QuillfernProjectMessage> QuillfernProjectStore::messagesForSession(
    QUuid sessionID) const
{
    return inSequenceOrder(recordsWhere(
        messages(), [&](const auto& message) { return message.sessionID == sessionID; }));
}

bool QuillfernProjectStore::hasResumableActivity(QUuid projectID) const
{
    const auto isOfProject = [&](const auto& record) { return record.projectID == projectID; };
    return std::ranges::any_of(messages(), isOfProject)
        || std::ranges::any_of(liveRuns(), isOfProject);
}

qint64 QuillfernProjectStore::nextMessageSequence(QUuid sessionID) const
{
    std::optional<qint64> highest;
    for (const auto& message : messages())
        if (message.sessionID == sessionID)
            highest = std::max(message.sequence, highest.value_or(message.sequence));
    return highest ? numberAfter(*highest) : 0;
}

QString QuillfernProjectStore::nextSessionTitle(QUuid projectID) const
{
    const auto active = sessionsForProject(projectID);
    qint64 highest = qint64(active.size());
    for (const auto& session : active)
        highest = std::max(highest, sessionNumber(session.title).value_or(0));
    return sessionTitle(numberAfter(highest));
}

QuillfernProjectSelection QuillfernProjectStore::ensureActiveSelection(
    const std::optional<QString>& projectTitle, const std::optional<QString>& sessionTitle,
    QDateTime now)
{
    if (selectedProjectID() && selectedSessionID()) {
        const QuillfernProjectSelection selection{*selectedProjectID(), *selectedSessionID()};
        if (activeProject(selection.projectID) && hasSession(selection)) {
            recordSessionActivity(selection.projectID, selection.sessionID, now);
            return selection;
        }
    }

    if (const auto latest = latestSelection()) {
        select(latest->projectID, latest->sessionID);
        recordSessionActivity(latest->projectID, latest->sessionID, now);
        return *latest;
    }

    return addProject({.title = projectTitle.value_or(QString())}, now, {}, sessionTitle);
}

std::optional<QuillfernProjectSelection> QuillfernProjectStore::selectProject(
    QUuid id, std::optional<QUuid> sessionID)
{
    const auto project = activeProject(id);
    if (!project) return std::nullopt;
    if (!sessionID) sessionID = project->activeSessionID;
    if (!sessionID) {
        const auto active = sessionsForProject(id);
        if (active.empty()) return std::nullopt;
        sessionID = active.front().id;
    }
    const QuillfernProjectSelection selection{project->id, *sessionID};
    if (!hasSession(selection)) return std::nullopt;

    select(selection.projectID, selection.sessionID);
    updateProject(selection.projectID,
        [&](QuillfernProject& project) { project.activeSessionID = selection.sessionID; });
    return selection;
}

std::optional<QuillfernProjectSelection> QuillfernProjectStore::selectExistingProject(
    QuillfernProjectSourceType sourceType, const std::optional<QString>& sourceSlug)
{
    const auto project = sourceSlug ? activeProjectFrom(sourceType, *sourceSlug) : std::nullopt;
    return project ? selectProject(project->id) : std::nullopt;
}

void QuillfernProjectStore::selectFallbackIfNeeded()
{
    if (selectedProjectID()) return;
    if (const auto latest = latestSelection()) select(latest->projectID, latest->sessionID);
}

void QuillfernProjectStore::clearSelection() { select(std::nullopt, std::nullopt); }

QuillfernProjectSelection QuillfernProjectStore::addProject(const QuillfernProjectDetails& details,
    QDateTime now, std::vector<QuillfernProjectPlanItem> plan,
    const std::optional<QString>& sessionTitle)
{
    const auto added = insertProject(details, now, std::move(plan), sessionTitle);
    select(added.projectID, added.sessionID);
    return added;
}

QuillfernProjectSelection QuillfernProjectStore::insertProject(
    const QuillfernProjectDetails& details, QDateTime now,
    std::vector<QuillfernProjectPlanItem> plan, const std::optional<QString>& sessionTitle)
{
    QuillfernProject project{.id = QUuid::createUuid(),
        .status = QuillfernProjectStatus::Active,
        .createdAt = now,
        .updatedAt = now};
    setDetails(project, details);
    const auto session = newSession(project.id,
        normalizedSingleLineText(sessionTitle, titleLength).value_or(firstSessionTitle()), now);
    project.activeSessionID = session.id;
    plan = normalizedPlanItems(std::move(plan));
    for (auto& item : plan) item.projectID = project.id;
    const auto active = std::ranges::find(
        plan, QuillfernProjectPlanItemStatus::Active, &QuillfernProjectPlanItem::status);
    if (active != plan.end()) project.activePlanItemID = active->id;

    insertFirst(projects, project);
    insertFirst(sessions, session);
    if (!plan.empty())
        planItems.change([&](auto& items) { std::ranges::move(plan, std::back_inserter(items)); });
    return {project.id, session.id};
}

std::optional<QuillfernProjectSession> QuillfernProjectStore::createSession(
    QUuid projectID, const std::optional<QString>& title, QDateTime now)
{
    if (!activeProject(projectID)) return std::nullopt;
    const auto givenTitle = normalizedSingleLineText(title, titleLength);
    const auto session =
        newSession(projectID, givenTitle ? *givenTitle : nextSessionTitle(projectID), now);
    insertFirst(sessions, session);
    select(projectID, session.id);
    updateProject(projectID, [&](QuillfernProject& project) {
        project.activeSessionID = session.id;
        project.updatedAt = now;
    });
    return session;
}

void QuillfernProjectStore::updateProject(
    QUuid id, const std::function<void(QuillfernProject&)>& change)
{
    changeRecord(projects, id, change);
}

std::optional<QuillfernProject> QuillfernProjectStore::updateProjectDetails(
    QUuid id, const QuillfernProjectDetails& details, QDateTime now)
{
    updateProject(id, [&](QuillfernProject& project) {
        setDetails(project, details);
        project.updatedAt = now;
    });
    return project(id);
}

std::optional<QuillfernProject> QuillfernProjectStore::renameProject(
    QUuid id, const QString& title, QDateTime now)
{
    const auto newTitle = normalizedSingleLineText(title, titleLength);
    if (!newTitle) return std::nullopt;
    updateProject(id, [&](QuillfernProject& project) {
        project.title = *newTitle;
        project.updatedAt = now;
    });
    return project(id);
}

void QuillfernProjectStore::recordSessionActivity(QUuid projectID, QUuid sessionID, QDateTime time)
{
    updateProject(projectID, [&](QuillfernProject& project) {
        project.activeSessionID = sessionID;
        project.updatedAt = time;
    });
    changeRecord(sessions, sessionID, [&](auto& session) {
        session.lastActivityAt = time;
        session.updatedAt = time;
    });
}

void QuillfernProjectStore::completeMessages(std::vector<QuillfernProjectMessage>& added,
    const QuillfernProjectSelection& place, const QDateTime& time) const
{
    qint64 sequence = nextMessageSequence(place.sessionID);
    for (QuillfernProjectMessage& message : added) {
        message.id = QUuid::createUuid();
        message.projectID = place.projectID;
        message.sessionID = place.sessionID;
        message.text = firstCharacters(message.text.trimmed(), 16000);
        const QString detail = message.metadata["detail"];
        message.metadata = normalizedMetadata(message.metadata);
        // A long answer is kept whole, as a text is.
        if (message.metadata.contains("detail"))
            message.metadata["detail"] = firstCharacters(detail.trimmed(), 16000);
        message.sequence = sequence++;
        message.createdAt = message.updatedAt = time;
    }
}

void QuillfernProjectStore::addMessages(std::vector<QuillfernProjectMessage> added)
{
    messages.changeInPlace([&](auto& list) { std::ranges::move(added, std::back_inserter(list)); });
}

void QuillfernProjectStore::addLiveRun(const QuillfernProjectLiveRun& run)
{
    insertFirst(liveRuns, run);
}

std::optional<QuillfernProjectLiveRun> QuillfernProjectStore::finishLiveRun(QUuid id,
    QDateTime endedAt, const QString& endReason, const std::map<QString, double>& usageMetrics)
{
    changeRecord(liveRuns, id, [&](auto& run) {
        run.endedAt = endedAt;
        run.endReason = normalizedSingleLineText(endReason, 80);
        run.usageMetrics = usageMetrics;
        run.updatedAt = endedAt;
    });
    const auto run = recordWithID(liveRuns(), id);
    if (run) recordSessionActivity(run->projectID, run->sessionID, endedAt);
    return run;
}

std::optional<QuillfernProjectAutoRenameResult> QuillfernProjectStore::autoRenameIfNeeded(
    QuillfernProjectSelection selection, const QString& sourceText, QDateTime now)
{
    const auto title = normalizedSingleLineText(sourceText, titleLength);
    if (!title || isGenericAutoTitle(*title)) return std::nullopt;
    const auto project = activeProject(selection.projectID);
    if (!project || project->sourceType != QuillfernProjectSourceType::Blank
        || (project->title != defaultProjectTitle() && project->title != firstProjectTitle()))
        return std::nullopt;
    const auto active = sessionsForProject(selection.projectID);
    if (active.size() != 1 || active.front().id != selection.sessionID
        || active.front().title != firstSessionTitle())
        return std::nullopt;

    const auto rename = [&](auto& record) {
        record.title = *title;
        record.updatedAt = now;
    };
    changeRecord(projects, selection.projectID, rename);
    changeRecord(sessions, selection.sessionID, rename);
    const auto renamedProject = this->project(selection.projectID);
    const auto renamedSession = recordWithID(sessions(), selection.sessionID);
    if (!renamedProject || !renamedSession) return std::nullopt;
    return QuillfernProjectAutoRenameResult{*renamedProject, *renamedSession};
}

void QuillfernProjectStore::applyServerProjects(std::vector<QuillfernProject> serverProjects,
    std::vector<QuillfernProjectSession> serverSessions,
    std::vector<QuillfernProjectPlanItem> serverPlanItems,
    std::vector<QuillfernProjectLiveRun> serverLiveRuns)
{
    std::set<QUuid> planless;
    serverProjects = normalizedProjects(std::move(serverProjects));
    for (const auto& project : serverProjects) planless.insert(project.id);
    for (const auto& item : serverPlanItems) planless.erase(item.projectID);
    for (const auto& item : planItems())
        if (planless.contains(item.projectID)) serverPlanItems.push_back(item);

    projects.set(std::move(serverProjects));
    sessions.set(normalizedSessions(std::move(serverSessions)));
    removeMessagesWithoutSession();
    planItems.set(normalizedPlanItems(std::move(serverPlanItems)));
    liveRuns.set(inLiveRunOrder(std::move(serverLiveRuns)));

    if (selectedProjectID() && !activeProject(*selectedProjectID())) clearSelection();
    clearSelectedSessionUnlessActive();
    selectFallbackIfNeeded();
}

void QuillfernProjectStore::replaceSessions(
    std::vector<QuillfernProjectSession> loadedSessions, QUuid projectID)
{
    auto all = recordsWhere(
        sessions(), [&](const auto& session) { return session.projectID != projectID; });
    std::ranges::move(normalizedSessions(std::move(loadedSessions)), std::back_inserter(all));
    sessions.set(inSessionOrder(std::move(all)));
    removeMessagesWithoutSession();
}

void QuillfernProjectStore::replaceMessages(
    std::vector<QuillfernProjectMessage> loadedMessages, QUuid sessionID)
{
    if (!recordWithID(sessions(), sessionID)) return; // deleted while they were on their way
    auto all = recordsWhere(
        messages(), [&](const auto& message) { return message.sessionID != sessionID; });
    std::ranges::move(normalizedMessages(std::move(loadedMessages)), std::back_inserter(all));
    messages.set(inMessageListOrder(std::move(all)));
}

bool QuillfernProjectStore::removeProject(QUuid id)
{
    if (!project(id)) return false;
    projects.change(
        [&](auto& list) { std::erase_if(list, [&](auto& record) { return record.id == id; }); });
    const auto removeFrom = [&](auto& records) {
        records.change([&](auto& list) {
            std::erase_if(list, [&](auto& record) { return record.projectID == id; });
        });
    };
    removeFrom(sessions);
    removeFrom(messages);
    removeFrom(planItems);
    removeFrom(liveRuns);

    if (selectedProjectID() == id) clearSelection();
    clearSelectedSessionUnlessActive();
    selectFallbackIfNeeded();
    return true;
}

std::vector<QUuid> QuillfernProjectStore::clearAllProjects()
{
    std::vector<QUuid> ids;
    for (const auto& project : projects()) ids.push_back(project.id);
    if (ids.empty()) return ids;
    projects.set({});
    sessions.set({});
    messages.set({});
    planItems.set({});
    liveRuns.set({});
    clearSelection();
    return ids;
}

void QuillfernProjectStore::select(std::optional<QUuid> projectID, std::optional<QUuid> sessionID)
{
    selectedSessionID.setSilently(sessionID);
    selectedProjectID.set(projectID);
    selectedSessionID.announce();
}

std::optional<QuillfernProjectSelection> QuillfernProjectStore::latestSelection() const
{
    const auto active = activeProjects();
    if (active.empty()) return std::nullopt;
    const auto latest = sessionsForProject(active.front().id);
    if (latest.empty()) return std::nullopt;
    return QuillfernProjectSelection{active.front().id, latest.front().id};
}

bool QuillfernProjectStore::hasSession(const QuillfernProjectSelection& selection) const
{
    return std::ranges::any_of(sessions(), [&](const QuillfernProjectSession& session) {
        return session.id == selection.sessionID && session.projectID == selection.projectID;
    });
}

void QuillfernProjectStore::clearSelectedSessionUnlessActive()
{
    const auto session = selectedSession();
    if (selectedSessionID() && !(session && isActive(*session))) selectedSessionID.set({});
}

void QuillfernProjectStore::removeMessagesWithoutSession()
{
    std::set<QUuid> sessionIDs;
    for (const auto& session : sessions()) sessionIDs.insert(session.id);
    messages.change([&](auto& list) {
        std::erase_if(list, [&](auto& message) { return !sessionIDs.contains(message.sessionID); });
    });
}
