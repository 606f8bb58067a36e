#pragma once

// The storage routes. A route fixes what is sent to it and what is read of its reply: nothing
// where it names no response.

#include "StorageRecords.h"
#include "memory/GeminiLiveSessionHistoryEntry.h"
#include "memory/ScreenQuestionHistoryEntry.h"

struct StoragePath {
    const char* path;
    const char* answerKey = nullptr; // every answer has it; none where one may be empty
};

template <typename Request, typename Response = void>
struct StorageRoute : StoragePath { };

namespace StorageRoutes {

constexpr StorageRoute<EmptyRequest> userDataClear{{"user-data/clear", "cleared"}};
constexpr StorageRoute<EmptyRequest, ProjectBundleResponse> projectsList{
    {"projects/list", "projects"}};
constexpr StorageRoute<ProjectCreateRequest, ProjectCreateResponse> projectsCreate{
    {"projects/create", "project"}};
constexpr StorageRoute<ProjectRequest> projectsUpdate{{"projects/update", "project"}};
constexpr StorageRoute<DeleteRequest> projectsDelete{{"projects/delete", "deleted"}};
constexpr StorageRoute<ProjectSessionRequest> projectSessionsCreate{
    {"project-sessions/create", "session"}};
constexpr StorageRoute<ProjectIDRequest, ProjectSessionsResponse> projectSessionsList{
    {"project-sessions/list", "sessions"}};
constexpr StorageRoute<ProjectSessionIDRequest, ProjectMessagesResponse> projectMessagesList{
    {"project-messages/list", "messages"}};
constexpr StorageRoute<ProjectMessagesAppendRequest> projectMessagesAppend{
    {"project-messages/append", "messages"}};
constexpr StorageRoute<ProjectPlanUpdateRequest> projectPlanUpdate{
    {"project-plan/update", "plan_items"}};
constexpr StorageRoute<ProjectLiveRunRequest> projectLiveRunsStart{
    {"project-live-runs/start", "live_run"}};
constexpr StorageRoute<ProjectLiveRunRequest> projectLiveRunsEnd{
    {"project-live-runs/end", "live_run"}};
constexpr StorageRoute<EmptyRequest, ChallengeRecordsResponse> challengeList{
    {"challenge/list", "records"}};
constexpr StorageRoute<EmptyRequest, ChallengeRecordResponse> challengeLoad{{"challenge/load"}};
constexpr StorageRoute<ChallengeRecordRequest, ChallengeRecordResponse> challengeSync{
    {"challenge/sync"}};
constexpr StorageRoute<EmptyRequest, EntriesResponse<GeminiLiveSessionHistoryEntry>>
    sessionHistoryList{{"session-history/list", "entries"}};
constexpr StorageRoute<EntriesRequest<GeminiLiveSessionHistoryEntry>,
    EntriesResponse<GeminiLiveSessionHistoryEntry>>
    sessionHistorySync{{"session-history/sync", "entries"}};
constexpr StorageRoute<DeleteRequest> sessionHistoryDelete{{"session-history/delete", "deleted"}};
constexpr StorageRoute<EmptyRequest> sessionHistoryClear{{"session-history/clear", "entries"}};
constexpr StorageRoute<EmptyRequest, EntriesResponse<ScreenQuestionHistoryEntry>>
    screenQuestionHistoryList{{"screen-question-history/list", "entries"}};
constexpr StorageRoute<EntriesRequest<ScreenQuestionHistoryEntry>,
    EntriesResponse<ScreenQuestionHistoryEntry>>
    screenQuestionHistorySync{{"screen-question-history/sync", "entries"}};
constexpr StorageRoute<DeleteRequest> screenQuestionHistoryDelete{
    {"screen-question-history/delete", "deleted"}};
constexpr StorageRoute<EmptyRequest> screenQuestionHistoryClear{
    {"screen-question-history/clear", "entries"}};
constexpr StorageRoute<EmptyRequest, EntriesResponse<GeminiLiveWorkflowMemoryEntry>>
    workflowMemoryList{{"workflow-memory/list", "entries"}};
constexpr StorageRoute<EntriesRequest<GeminiLiveWorkflowMemoryEntry>,
    EntriesResponse<GeminiLiveWorkflowMemoryEntry>>
    workflowMemorySync{{"workflow-memory/sync", "entries"}};
constexpr StorageRoute<EmptyRequest> workflowMemoryClear{{"workflow-memory/clear", "entries"}};
constexpr StorageRoute<EmptyRequest, WorkingContextResponse> workingContextLoad{
    {"working-context/load"}};
constexpr StorageRoute<WorkingContextRequest> workingContextSync{{"working-context/sync"}};
constexpr StorageRoute<EmptyRequest, UserProfileResponse> userProfileLoad{{"user-profile/load"}};
constexpr StorageRoute<UserProfileRequest, UserProfileResponse> userProfileSync{
    {"user-profile/sync"}};

}
