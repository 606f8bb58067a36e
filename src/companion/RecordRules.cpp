#include "RecordRules.h"

#include "backend/StorageRoutes.h"

using namespace StorageRoutes;

namespace {

constexpr RecordRoute routes[] = {
    {userDataClear.path, StorageKind::UserData, "Failed to clear all user data"},
    {projectsCreate.path, StorageKind::Projects, "Failed to sync project"},
    {projectsUpdate.path, StorageKind::Projects, "Failed to sync project details"},
    {projectsDelete.path, StorageKind::Projects, "Failed to delete project"},
    {projectSessionsCreate.path, StorageKind::Projects, "Failed to sync project session"},
    {projectMessagesAppend.path, StorageKind::Projects, "Failed to sync project messages"},
    {projectPlanUpdate.path, StorageKind::Projects, "Failed to sync project plan"},
    {projectLiveRunsStart.path, StorageKind::Projects, "Failed to sync project live run"},
    {projectLiveRunsEnd.path, StorageKind::Projects, "Failed to sync project live run end"},
    {sessionHistorySync.path, StorageKind::SessionHistory, "Failed to sync session history"},
    {sessionHistoryDelete.path, StorageKind::SessionHistory,
        "Failed to delete server session history entry"},
    {sessionHistoryClear.path, StorageKind::SessionHistory,
        "Failed to clear server session history"},
    {screenQuestionHistorySync.path, StorageKind::ScreenQuestions,
        "Failed to sync screen question history"},
    {screenQuestionHistoryDelete.path, StorageKind::ScreenQuestions,
        "Failed to delete server screen question history entry"},
    {screenQuestionHistoryClear.path, StorageKind::ScreenQuestions,
        "Failed to clear server screen question history"},
    {workflowMemorySync.path, StorageKind::WorkflowMemory, "Failed to sync workflow memory"},
    {workflowMemoryClear.path, StorageKind::WorkflowMemory,
        "Failed to clear server workflow memory"},
    {workingContextSync.path, StorageKind::WorkingContext, "Failed to sync working context"},
    {userProfileSync.path, StorageKind::UserProfile, "Failed to sync user profile"},
    {challengeSync.path, StorageKind::Challenges, "Failed to sync challenge"},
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
    return newer.route.endsWith("/delete")
        || (isSnapshot(newer) && newer.route == older.route && !older.isLate);
}

bool buildsOn(const UnsentRecord& record, const UnsentRecord& earlier)
{
    return earlier.route == projectsCreate.path && record.kind == StorageKind::Projects
        && record.key == earlier.key && !record.isOfStoredProject && record.id != earlier.id;
}
