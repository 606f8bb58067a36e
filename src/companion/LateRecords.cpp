#include "LateRecords.h"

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

void show(const std::map<QString, GeminiLiveSessionHistoryEntry>& waiting, SessionHistory& history)
{
    std::set<QUuid> known;
    for (const auto& entry : history.entries()) known.insert(entry->id);
    for (const auto& [key, entry] : waiting)
        if (!known.contains(entry.id)) history.add(entry);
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

void showWaiting(const std::vector<UnsentRecord>& records, CompanionMemory& memory)
{
    WaitingProjects projects;
    std::map<QString, GeminiLiveSessionHistoryEntry> sessions;
    std::map<QString, ScreenQuestionHistoryEntry> questions;
    for (const UnsentRecord& record : records) {
        try {
            projects.add(record);
            if (record.route == sessionHistorySync.path)
                sessions[record.key] = bodyOf(record, sessionHistorySync).entries.at(0);
            else if (record.route == sessionHistoryDelete.path)
                sessions.erase(record.key);
            else if (record.route == sessionHistoryClear.path)
                sessions.clear();
            else if (record.route == screenQuestionHistorySync.path)
                questions[record.key] = bodyOf(record, screenQuestionHistorySync).entries.at(0);
            else if (record.route == screenQuestionHistoryDelete.path)
                questions.erase(record.key);
            else if (record.route == screenQuestionHistoryClear.path)
                questions.clear();
        } catch (const std::exception& error) {
            qWarning("⚠️ Could not show a record that waits: %s", error.what());
        }
    }
    show(std::move(projects), memory.projects);
    show(sessions, memory.sessionHistory);
    std::vector<ScreenQuestionHistoryEntry> asked;
    for (const auto& [key, entry] : questions) asked.push_back(entry);
    if (!asked.empty()) memory.screenQuestions.merge(asked);
}
