#include "RecordRules.h"

using namespace StorageRoutes;

namespace {

constexpr RecordRoute routes[] = {
    {userDataClear, StorageKind::UserData, "Failed to clear all user data"},
    {projectsCreate, StorageKind::Projects, "Failed to sync project"},
    {projectsUpdate, StorageKind::Projects, "Failed to sync project details"},
    {projectsDelete, StorageKind::Projects, "Failed to delete project"},
    {projectSessionsCreate, StorageKind::Projects, "Failed to sync project session"},
    {projectMessagesAppend, StorageKind::Projects, "Failed to sync project messages"},
    {projectPlanUpdate, StorageKind::Projects, "Failed to sync project plan"},
    {projectLiveRunsStart, StorageKind::Projects, "Failed to sync project live run"},
    {projectLiveRunsEnd, StorageKind::Projects, "Failed to sync project live run end"},
    {sessionHistorySync, StorageKind::SessionHistory, "Failed to sync session history"},
    {sessionHistoryDelete, StorageKind::SessionHistory,
        "Failed to delete server session history entry"},
    {sessionHistoryClear, StorageKind::SessionHistory, "Failed to clear server session history"},
    {screenQuestionHistorySync, StorageKind::ScreenQuestions,
        "Failed to sync screen question history"},
    {screenQuestionHistoryDelete, StorageKind::ScreenQuestions,
        "Failed to delete server screen question history entry"},
    {screenQuestionHistoryClear, StorageKind::ScreenQuestions,
        "Failed to clear server screen question history"},
    {workflowMemorySync, StorageKind::WorkflowMemory, "Failed to sync workflow memory"},
    {workflowMemoryClear, StorageKind::WorkflowMemory, "Failed to clear server workflow memory"},
    {workingContextSync, StorageKind::WorkingContext, "Failed to sync working context"},
    {userProfileSync, StorageKind::UserProfile, "Failed to sync user profile"},
    {challengeSync, StorageKind::Challenges, "Failed to sync challenge"},
};

// Each holds all that the ones before it held, unless those are of another run of the program.
bool isSnapshot(const UnsentRecord& record)
{
    return record.route == workflowMemorySync.path || record.route == workingContextSync.path
        || record.route == userProfileSync.path || record.route == challengeSync.path;
}

}

const RecordRoute* recordRoute(const QString& path)
{
    const auto found =
        std::ranges::find_if(routes, [&](const RecordRoute& route) { return path == route.path; });
    return found == std::end(routes) ? nullptr : &*found;
}

bool replaces(const UnsentRecord& newer, const UnsentRecord& older)
{
    if (newer.kind == StorageKind::UserData) return true;
    if (newer.kind != older.kind) return false;
    if (newer.route.endsWith("/clear")) return true;
    if (newer.key != older.key) return false;
    // These hold the whole project, or its whole plan.
    if (older.route == projectsUpdate.path && newer.route == projectsCreate.path) return true;
    if (older.route == projectsUpdate.path || older.route == projectPlanUpdate.path)
        if (newer.route == older.route) return true;
    return newer.route.endsWith("/delete")
        || (isSnapshot(newer) && newer.route == older.route && !older.isLate);
}

bool buildsOn(const UnsentRecord& record, const UnsentRecord& earlier)
{
    if (earlier.route != projectsCreate.path || record.kind != StorageKind::Projects
        || record.key != earlier.key || record.id == earlier.id)
        return false;
    return !record.isOfStoredProject || record.route == projectsCreate.path
        || record.route == projectsUpdate.path || record.route == projectSessionsCreate.path;
}
