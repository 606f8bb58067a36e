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

template <typename Value>
void addUnknown(std::vector<Value>& known, const std::vector<Value>& added)
{
    for (const Value& value : added)
        if (!find(known, value.id)) known.push_back(value);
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
    if (isProjectNewer || isPlanNewer(record, stored)) body.planItems.clear();
    return jsonText(toJson(body));
}

// The projects as the records leave them.
struct WaitingProjects {
    ProjectBundleResponse bundle;
    std::vector<QuillfernProjectMessage> messages;

    void add(const UnsentRecord& record)
    {
        const QUuid projectID(record.key);
        if (record.route == projectsCreate.path) {
            const auto body = bodyOf(record, projectsCreate);
            put(bundle.projects, body.project);
            put(bundle.sessions, body.session);
            setPlan(projectID, body.planItems);
        } else if (record.route == projectsDelete.path) {
            std::erase_if(bundle.projects, [&](const auto& each) { return each.id == projectID; });
            removeOfProject(bundle.sessions, projectID);
            removeOfProject(bundle.planItems, projectID);
            removeOfProject(bundle.liveRuns, projectID);
            removeOfProject(messages, projectID);
        } else if (!find(bundle.projects, projectID)) {
            return; // the server has the rest of it
        } else if (record.route == projectsUpdate.path) {
            put(bundle.projects, bodyOf(record, projectsUpdate).project);
        } else if (record.route == projectSessionsCreate.path) {
            put(bundle.sessions, bodyOf(record, projectSessionsCreate).session);
        } else if (record.route == projectPlanUpdate.path) {
            setPlan(projectID, bodyOf(record, projectPlanUpdate).planItems);
        } else if (record.route == projectLiveRunsStart.path
            || record.route == projectLiveRunsEnd.path) {
            put(bundle.liveRuns, bodyOf(record, projectLiveRunsStart).liveRun);
        } else if (record.route == projectMessagesAppend.path) {
            for (const auto& message : bodyOf(record, projectMessagesAppend).messages)
                put(messages, message);
        }
    }

private:
    void setPlan(QUuid projectID, const std::vector<QuillfernProjectPlanItem>& items)
    {
        removeOfProject(bundle.planItems, projectID);
        bundle.planItems.insert(bundle.planItems.end(), items.begin(), items.end());
    }
};

void show(WaitingProjects waiting, QuillfernProjectStore& store)
{
    auto& [projects, sessions, planItems, liveRuns] = waiting.bundle;
    if (projects.empty()) return;
    // Of a project that is known, the plan may be newer.
    std::erase_if(planItems, [&](const auto& item) { return store.project(item.projectID); });
    ProjectBundleResponse all{
        store.projects(), store.sessions(), store.planItems(), store.liveRuns()};
    addUnknown(all.projects, projects);
    addUnknown(all.sessions, sessions);
    addUnknown(all.planItems, planItems);
    addUnknown(all.liveRuns, liveRuns);
    store.applyServerProjects(std::move(all.projects), std::move(all.sessions),
        std::move(all.planItems), std::move(all.liveRuns));
    std::erase_if(
        waiting.messages, [&](const auto& message) { return find(store.messages(), message.id); });
    if (!waiting.messages.empty()) store.addMessages(std::move(waiting.messages));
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

void show(const UnsentRecord& record, ChallengeMilestoneManager& challenges)
{
    const auto waiting = bodyOf(record, challengeSync).record;
    const auto known = challenges.record(waiting.id);
    if (!known || known->updatedAt < waiting.updatedAt) challenges.loadRecords({waiting});
}

}

std::optional<QByteArray> bodyForNow(
    const UnsentRecord& record, const ProjectBundleResponse& stored)
{
    if (record.route == projectsDelete.path) return record.body;
    const auto* project = find(stored.projects, QUuid(record.key));
    if (!project && record.isOfStoredProject) return std::nullopt;

    bool isNewerStored = false;
    if (record.route == projectsCreate.path) {
        return creationForNow(record, stored);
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

QuillfernWorkingContextSnapshot withChanges(QuillfernWorkingContextSnapshot stored,
    const QuillfernWorkingContextSnapshot& changes, Work work)
{
    using Event = QuillfernWorkingContextEvent;
    std::set<QString> knownIDs;
    for (const Event& event : stored.recentEvents) knownIDs.insert(event.id);
    for (const Event& event : changes.recentEvents)
        if (knownIDs.insert(event.id).second) stored.recentEvents.push_back(event);
    std::ranges::stable_sort(stored.recentEvents, {}, &Event::createdAt);
    if (work == Work::Known && stored.updatedAt <= changes.updatedAt) {
        stored.summaryText = changes.summaryText;
        if (changes.activePlan || !isPlanWithoutProject(stored.activePlan))
            stored.activePlan = changes.activePlan;
    }
    stored.updatedAt = std::max(stored.updatedAt, changes.updatedAt);
    return normalizedSnapshot(std::move(stored));
}

QuillfernUserProfileSnapshot withFacts(
    const QuillfernUserProfileSnapshot& stored, const QuillfernUserProfileSnapshot& added)
{
    return stored.mergingFacts(
        added.facts, std::nullopt, std::max(stored.updatedAt, added.updatedAt));
}

void showWaiting(const std::vector<UnsentRecord>& records, CompanionMemory& memory,
    const StorageCallbacks& callbacks)
{
    WaitingProjects projects;
    WaitingQuestions questions;
    for (const UnsentRecord& record : records) {
        try {
            projects.add(record);
            if (record.kind == StorageKind::SessionHistory)
                show(record, memory.sessionHistory);
            else if (record.kind == StorageKind::Challenges)
                show(record, memory.challenges);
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
            else if (record.route == projectsDelete.path)
                memory.projects.removeProject(QUuid(record.key));
        } catch (const std::exception& error) {
            qWarning("⚠️ Could not show a record that waits: %s", error.what());
        }
    }
    show(std::move(projects), memory.projects);
    if (!questions.asked.empty()) memory.screenQuestions.merge(questions.asked);
    for (const QUuid& id : questions.removedIDs) memory.screenQuestions.remove(id);
}
