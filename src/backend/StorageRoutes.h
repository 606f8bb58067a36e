#pragma once

// The storage routes. A route fixes what is sent to it and what is read of its reply: nothing
// where it names no response.

#include "StorageRecords.h"
#include "memory/GeminiLiveSessionHistoryEntry.h"
#include "memory/ScreenQuestionHistoryEntry.h"

template <typename Request, typename Response = void>
struct StorageRoute {
    const char* path;
};

namespace StorageRoutes {

constexpr StorageRoute<EmptyRequest> userDataClear{"user-data/clear"};
constexpr StorageRoute<EmptyRequest, ProjectBundleResponse> projectsList{"projects/list"};
constexpr StorageRoute<ProjectCreateRequest> projectsCreate{"projects/create"};
constexpr StorageRoute<ProjectRequest> projectsUpdate{"projects/update"};
constexpr StorageRoute<DeleteRequest> projectsDelete{"projects/delete"};
constexpr StorageRoute<ProjectSessionRequest> projectSessionsCreate{"project-sessions/create"};
constexpr StorageRoute<ProjectIDRequest, ProjectSessionsResponse> projectSessionsList{
    "project-sessions/list"};
constexpr StorageRoute<ProjectSessionIDRequest, ProjectMessagesResponse> projectMessagesList{
    "project-messages/list"};
constexpr StorageRoute<ProjectMessagesAppendRequest> projectMessagesAppend{
    "project-messages/append"};
constexpr StorageRoute<ProjectPlanUpdateRequest> projectPlanUpdate{"project-plan/update"};
constexpr StorageRoute<ProjectLiveRunRequest> projectLiveRunsStart{"project-live-runs/start"};
constexpr StorageRoute<ProjectLiveRunRequest> projectLiveRunsEnd{"project-live-runs/end"};
constexpr StorageRoute<EmptyRequest, ChallengeRecordsResponse> challengeList{"challenge/list"};
constexpr StorageRoute<EmptyRequest, ChallengeRecordResponse> challengeLoad{"challenge/load"};
constexpr StorageRoute<ChallengeRecordRequest, ChallengeRecordResponse> challengeSync{
    "challenge/sync"};
constexpr StorageRoute<EmptyRequest, EntriesResponse<GeminiLiveSessionHistoryEntry>>
    sessionHistoryList{"session-history/list"};
constexpr StorageRoute<EntriesRequest<GeminiLiveSessionHistoryEntry>,
    EntriesResponse<GeminiLiveSessionHistoryEntry>>
    sessionHistorySync{"session-history/sync"};
constexpr StorageRoute<DeleteRequest> sessionHistoryDelete{"session-history/delete"};
constexpr StorageRoute<EmptyRequest> sessionHistoryClear{"session-history/clear"};
constexpr StorageRoute<EmptyRequest, EntriesResponse<ScreenQuestionHistoryEntry>>
    screenQuestionHistoryList{"screen-question-history/list"};
constexpr StorageRoute<EntriesRequest<ScreenQuestionHistoryEntry>,
    EntriesResponse<ScreenQuestionHistoryEntry>>
    screenQuestionHistorySync{"screen-question-history/sync"};
constexpr StorageRoute<DeleteRequest> screenQuestionHistoryDelete{"screen-question-history/delete"};
constexpr StorageRoute<EmptyRequest> screenQuestionHistoryClear{"screen-question-history/clear"};
constexpr StorageRoute<EmptyRequest, EntriesResponse<GeminiLiveWorkflowMemoryEntry>>
    workflowMemoryList{"workflow-memory/list"};
constexpr StorageRoute<EntriesRequest<GeminiLiveWorkflowMemoryEntry>,
    EntriesResponse<GeminiLiveWorkflowMemoryEntry>>
    workflowMemorySync{"workflow-memory/sync"};
constexpr StorageRoute<EmptyRequest> workflowMemoryClear{"workflow-memory/clear"};
constexpr StorageRoute<EmptyRequest, WorkingContextResponse> workingContextLoad{
    "working-context/load"};
constexpr StorageRoute<WorkingContextRequest> workingContextSync{"working-context/sync"};
constexpr StorageRoute<EmptyRequest, UserProfileResponse> userProfileLoad{"user-profile/load"};
constexpr StorageRoute<UserProfileRequest, UserProfileResponse> userProfileSync{
    "user-profile/sync"};

}
