#include "LateRecords.h"

#include "memory/WorkingContextNormalization.h"

using namespace StorageRoutes;

namespace {

template <typename Value>
const Value* find(const std::vector<Value>& values, QUuid id)
{
    const auto found = std::ranges::find(values, id, &Value::id);
    return found == values.end() ? nullptr : &*found;
}

template <typename Value>
void put(std::vector<Value>& values, const Value& value)
{
    std::erase_if(values, [&](const Value& other) { return other.id == value.id; });
    values.push_back(value);
}

template <typename Value>
void removeOfProject(std::vector<Value>& values, QUuid projectID)
{
    std::erase_if(values, [&](const Value& value) { return value.projectID == projectID; });
}

// Dates are stored in whole seconds.
template <typename Value>
bool hasNewer(const std::vector<Value>& values, const std::vector<Value>& known)
{
    std::map<QUuid, qint64> dates;
    for (const Value& value : known) dates[value.id] = value.updatedAt.toSecsSinceEpoch();
    return std::ranges::any_of(values,
        [&](const Value& value) { return value.updatedAt.toSecsSinceEpoch() > dates[value.id]; });
}

bool isPlanNewer(const UnsentRecord& record, const ProjectBundleResponse& stored)
{
    return std::ranges::any_of(stored.planItems, [&](const QuillfernProjectPlanItem& item) {
        return item.projectID == QUuid(record.key) && item.updatedAt > record.date;
    });
}

std::optional<QByteArray> creationForNow(
    const UnsentRecord& record, const ProjectBundleResponse& stored)
{
    auto body = bodyOf(record, projectsCreate);
    const auto* project = find(stored.projects, body.project.id);
    const auto* session = find(stored.sessions, body.session.id);
    const bool isProjectNewer = project && project->updatedAt > record.date;
    if (isProjectNewer && session) return std::nullopt;
    if (isProjectNewer) body.project = *project;
    if (session && session->updatedAt > record.date) body.session = *session;
    if (isPlanNewer(record, stored)) body.planItems.clear();
    return jsonText(toJson(body));
}

// Calls `use` with each record of a project.
void forProjectRecords(const std::vector<UnsentRecord>& records, const auto& use)
{
    for (const UnsentRecord& record : records) {
        try {
            if (record.kind == StorageKind::Projects) use(record);
        } catch (const JsonError& error) {
            qWarning("⚠️ Could not show a record that waits: %s", error.what());
        }
    }
}

struct WaitingQuestions {
    std::vector<ScreenQuestionHistoryEntry> asked;
    std::vector<QUuid> removedIDs;

    void add(const UnsentRecord& record)
    {
        if (record.route == screenQuestionHistorySync.path)
            put(asked, bodyOf(record, screenQuestionHistorySync).entries.at(0));
        else if (record.route == screenQuestionHistoryDelete.path)
            removedIDs.push_back(QUuid(record.key));
        else
            asked.clear();
    }
};

void show(const UnsentRecord& record, SessionHistory& history)
{
    if (record.route == sessionHistoryClear.path) {
        history.clear();
    } else if (record.route == sessionHistoryDelete.path) {
        history.remove(QUuid(record.key));
    } else {
        const auto& entries = history.entries();
        if (std::ranges::none_of(
                entries, [&](const auto& entry) { return entry->id == QUuid(record.key); }))
            history.add(bodyOf(record, sessionHistorySync).entries.at(0));
    }
}

// Only the latest state of each: its project would follow the ones before, too.
struct WaitingChallenges {
    std::map<QString, ChallengeRecord> latest;

    void add(const UnsentRecord& record)
    {
        const auto waiting = bodyOf(record, challengeSync).record;
        const auto [known, isNew] = latest.try_emplace(waiting.id, waiting);
        if (!isNew && known->second.updatedAt <= waiting.updatedAt) known->second = waiting;
    }
    void show(ChallengeMilestoneManager& challenges) const
    {
        std::vector<ChallengeRecord> newer;
        for (const auto& [id, waiting] : latest) {
            const auto known = challenges.record(id);
            if (!known || known->updatedAt < waiting.updatedAt) newer.push_back(waiting);
        }
        if (!newer.empty()) challenges.loadRecords(std::move(newer));
    }
};

}

std::optional<QByteArray> bodyForNow(
    const UnsentRecord& record, const ProjectBundleResponse& stored)
{
    const auto* project = find(stored.projects, QUuid(record.key));
    if (!project && record.isOfStoredProject && record.route != projectsDelete.path)
        return std::nullopt;

    bool isNewerStored = false;
    if (record.route == projectsCreate.path) {
        return creationForNow(record, stored);
    } else if (record.route == projectsDelete.path) {
        isNewerStored =
            project && (project->updatedAt > record.date || isPlanNewer(record, stored));
    } else if (record.route == projectsUpdate.path) {
        isNewerStored = project && project->updatedAt > record.date;
    } else if (record.route == projectSessionsCreate.path) {
        const auto* session =
            find(stored.sessions, bodyOf(record, projectSessionsCreate).session.id);
        isNewerStored = session && session->updatedAt > record.date;
    } else if (record.route == projectPlanUpdate.path) {
        isNewerStored = isPlanNewer(record, stored);
    } else if (record.route == projectLiveRunsStart.path) {
        isNewerStored = find(stored.liveRuns, bodyOf(record, projectLiveRunsStart).liveRun.id);
    }
    return isNewerStored ? std::nullopt : std::optional(record.body);
}

void applyRecord(ProjectBundleResponse& projects, const UnsentRecord& record)
{
    const QUuid id(record.key);
    const auto setPlan = [&](const std::vector<QuillfernProjectPlanItem>& items) {
        removeOfProject(projects.planItems, id);
        projects.planItems.insert(projects.planItems.end(), items.begin(), items.end());
    };
    if (record.route == projectsCreate.path) {
        const auto body = bodyOf(record, projectsCreate);
        if (!std::ranges::count(projects.planItems, id, &QuillfernProjectPlanItem::projectID))
            setPlan(body.planItems);
        put(projects.projects, body.project);
        put(projects.sessions, body.session);
    } else if (record.route == projectsDelete.path) {
        std::erase_if(projects.projects, [&](const auto& each) { return each.id == id; });
        removeOfProject(projects.sessions, id);
        removeOfProject(projects.planItems, id);
        removeOfProject(projects.liveRuns, id);
    } else if (!find(projects.projects, id)) {
        return; // a part of it alone can't be shown
    } else if (record.route == projectsUpdate.path) {
        put(projects.projects, bodyOf(record, projectsUpdate).project);
    } else if (record.route == projectSessionsCreate.path) {
        put(projects.sessions, bodyOf(record, projectSessionsCreate).session);
    } else if (record.route == projectPlanUpdate.path) {
        setPlan(bodyOf(record, projectPlanUpdate).planItems);
    } else if (record.route == projectLiveRunsStart.path
        || record.route == projectLiveRunsEnd.path) {
        put(projects.liveRuns, bodyOf(record, projectLiveRunsStart).liveRun);
    }
}

ProjectBundleResponse withWaiting(
    ProjectBundleResponse stored, const std::vector<UnsentRecord>& records)
{
    forProjectRecords(records, [&](UnsentRecord record) {
        const auto body = bodyForNow(record, stored);
        if (!body) return;
        record.body = *body;
        applyRecord(stored, record);
    });
    return stored;
}

bool hasNews(const ProjectBundleResponse& projects, const QuillfernProjectStore& known,
    const std::set<QUuid>& storedIDs)
{
    const auto isDeleted = [&](const QuillfernProject& project) {
        return storedIDs.contains(project.id) && !find(projects.projects, project.id);
    };
    return hasNewer(projects.projects, known.projects())
        || hasNewer(projects.sessions, known.sessions())
        || hasNewer(projects.planItems, known.planItems())
        || std::ranges::any_of(known.projects(), isDeleted);
}

bool lacksProjectOfTalk(const ProjectBundleResponse& stored,
    const std::vector<UnsentRecord>& waiting, const ProjectAtWork& atWork)
{
    const auto here = atWork.selection();
    return here && atWork.isInSession()
        && !find(withWaiting(stored, waiting).projects, here->projectID);
}

QuillfernWorkingContextSnapshot withChanges(QuillfernWorkingContextSnapshot stored,
    const QuillfernWorkingContextSnapshot& changes, Work work)
{
    using Event = QuillfernWorkingContextEvent;
    const std::size_t storedCount = stored.recentEvents.size();
    std::set<QString> knownIDs;
    for (const Event& event : stored.recentEvents) knownIDs.insert(event.id);
    for (const Event& event : changes.recentEvents)
        if (knownIDs.insert(event.id).second) stored.recentEvents.push_back(event);
    const bool hasNewEvents = stored.recentEvents.size() > storedCount;
    std::ranges::stable_sort(stored.recentEvents, {}, &Event::createdAt);
    if (work == Work::Known && stored.updatedAt <= changes.updatedAt) {
        stored.summaryText = changes.summaryText;
        if (changes.activePlan || !isPlanWithoutProject(stored.activePlan))
            stored.activePlan = changes.activePlan;
    }
    if (hasNewEvents) stored.updatedAt = std::max(stored.updatedAt, changes.updatedAt);
    return normalizedSnapshot(std::move(stored));
}

QuillfernUserProfileSnapshot withFacts(
    const QuillfernUserProfileSnapshot& stored, const QuillfernUserProfileSnapshot& added)
{
    return stored.mergingFacts(
        added.facts, std::nullopt, std::max(stored.updatedAt, added.updatedAt));
}

void showWaitingProjects(const std::vector<UnsentRecord>& records, QuillfernProjectStore& store)
{
    const ProjectBundleResponse known{
        store.projects(), store.sessions(), store.planItems(), store.liveRuns()};
    auto all = known;
    std::vector<QuillfernProjectMessage> messages;
    forProjectRecords(records, [&](const UnsentRecord& record) {
        // The memory is ahead of what it has told, and may be of an earlier sign-in.
        if (record.route != projectsDelete.path && find(known.projects, QUuid(record.key))) return;
        applyRecord(all, record);
        if (record.route == projectMessagesAppend.path)
            for (const auto& message : bodyOf(record, projectMessagesAppend).messages)
                put(messages, message);
    });
    if (all == known) return;
    std::erase_if(messages, [&](const auto& each) { return !find(all.sessions, each.sessionID); });
    store.applyServerProjects(std::move(all.projects), std::move(all.sessions),
        std::move(all.planItems), std::move(all.liveRuns));
    if (!messages.empty()) store.addMessages(std::move(messages));
}

void showWaiting(const std::vector<UnsentRecord>& records, CompanionMemory& memory,
    const StorageCallbacks& callbacks)
{
    WaitingQuestions questions;
    WaitingChallenges challenges;
    for (const UnsentRecord& record : records) {
        try {
            if (record.kind == StorageKind::SessionHistory)
                show(record, memory.sessionHistory);
            else if (record.kind == StorageKind::Challenges)
                challenges.add(record);
            else if (record.kind == StorageKind::ScreenQuestions)
                questions.add(record);
            else if (record.route == workflowMemorySync.path)
                callbacks.onWorkflowMemoryLoaded(bodyOf(record, workflowMemorySync).entries);
            else if (record.route == workingContextSync.path)
                memory.workingContext.replaceSnapshot(
                    withChanges(bodyOf(record, workingContextSync).context,
                        memory.workingContext.completeSnapshot(), Work::Unknown));
            else if (record.route == userProfileSync.path)
                memory.userProfile.replaceSnapshot(withFacts(
                    bodyOf(record, userProfileSync).profile, memory.userProfile.snapshot()));
        } catch (const std::exception& error) {
            qWarning("⚠️ Could not show a record that waits: %s", error.what());
        }
    }
    challenges.show(memory.challenges);
    if (!questions.asked.empty()) memory.screenQuestions.merge(questions.asked);
    for (const QUuid& id : questions.removedIDs) memory.screenQuestions.remove(id);
}
