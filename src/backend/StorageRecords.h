#pragma once

// What the storage routes take and answer, as this program sends and reads it. The local service
// works on plain JSON: it has to follow when the form of a record changes.

#include "challenges/ChallengeRecord.h"
#include "memory/QuillfernUserProfileSnapshot.h"
#include "memory/QuillfernWorkingContext.h"
#include "projects/QuillfernProject.h"

struct EmptyRequest {
    static void fields(auto&, auto&&) { }
    bool operator==(const EmptyRequest&) const = default;
};

struct ProjectCreateRequest {
    QuillfernProject project;
    QuillfernProjectSession session;
    std::vector<QuillfernProjectPlanItem> planItems;
    std::vector<QuillfernProjectMessage> messages;

    static void fields(auto& self, auto&& field)
    {
        field("project", self.project);
        field("session", self.session);
        field("plan_items", self.planItems);
        field("messages", self.messages);
    }
    bool operator==(const ProjectCreateRequest&) const = default;
};

struct ProjectRequest {
    QuillfernProject project;

    static void fields(auto& self, auto&& field) { field("project", self.project); }
    bool operator==(const ProjectRequest&) const = default;
};

struct ProjectDeleteRequest {
    QUuid id;

    static void fields(auto& self, auto&& field) { field("id", self.id); }
    bool operator==(const ProjectDeleteRequest&) const = default;
};

struct ProjectSessionRequest {
    QuillfernProjectSession session;

    static void fields(auto& self, auto&& field) { field("session", self.session); }
    bool operator==(const ProjectSessionRequest&) const = default;
};

struct ProjectIDRequest {
    QUuid projectID;

    static void fields(auto& self, auto&& field) { field("project_id", self.projectID); }
    bool operator==(const ProjectIDRequest&) const = default;
};

struct ProjectSessionIDRequest {
    QUuid sessionID;

    static void fields(auto& self, auto&& field) { field("session_id", self.sessionID); }
    bool operator==(const ProjectSessionIDRequest&) const = default;
};

struct ProjectMessagesAppendRequest {
    QUuid projectID;
    QUuid sessionID;
    std::vector<QuillfernProjectMessage> messages;

    static void fields(auto& self, auto&& field)
    {
        field("project_id", self.projectID);
        field("session_id", self.sessionID);
        field("messages", self.messages);
    }
    bool operator==(const ProjectMessagesAppendRequest&) const = default;
};

struct ProjectPlanUpdateRequest {
    QUuid projectID;
    std::vector<QuillfernProjectPlanItem> planItems;

    static void fields(auto& self, auto&& field)
    {
        field("project_id", self.projectID);
        field("plan_items", self.planItems);
    }
    bool operator==(const ProjectPlanUpdateRequest&) const = default;
};

struct ProjectLiveRunRequest {
    QuillfernProjectLiveRun liveRun;

    static void fields(auto& self, auto&& field) { field("live_run", self.liveRun); }
    bool operator==(const ProjectLiveRunRequest&) const = default;
};

struct ChallengeRecordRequest {
    ChallengeRecord record;

    static void fields(auto& self, auto&& field) { field("record", self.record); }
    bool operator==(const ChallengeRecordRequest&) const = default;
};

struct ChallengeClearRequest {
    QString id;

    static void fields(auto& self, auto&& field) { field("id", self.id); }
    bool operator==(const ChallengeClearRequest&) const = default;
};

struct DeleteRequest {
    QUuid id;

    static void fields(auto& self, auto&& field) { field("id", self.id); }
    bool operator==(const DeleteRequest&) const = default;
};

struct WorkingContextRequest {
    QuillfernWorkingContextSnapshot context;

    static void fields(auto& self, auto&& field) { field("context", self.context); }
    bool operator==(const WorkingContextRequest&) const = default;
};

struct UserProfileRequest {
    QuillfernUserProfileSnapshot profile;

    static void fields(auto& self, auto&& field) { field("profile", self.profile); }
    bool operator==(const UserProfileRequest&) const = default;
};

struct UserDataClearResponse {
    bool cleared = false;

    static void fields(auto& self, auto&& field) { field("cleared", self.cleared); }
    bool operator==(const UserDataClearResponse&) const = default;
};

struct ProjectBundleResponse {
    std::vector<QuillfernProject> projects;
    std::vector<QuillfernProjectSession> sessions;
    std::vector<QuillfernProjectPlanItem> planItems;
    std::vector<QuillfernProjectLiveRun> liveRuns;

    static void fields(auto& self, auto&& field)
    {
        field("projects", self.projects);
        field("sessions", self.sessions);
        field("plan_items", self.planItems);
        field("live_runs", self.liveRuns);
    }
    bool operator==(const ProjectBundleResponse&) const = default;
};

struct ProjectCreateResponse {
    QuillfernProject project;
    QuillfernProjectSession session;
    std::vector<QuillfernProjectPlanItem> planItems;
    std::vector<QuillfernProjectMessage> messages;

    static void fields(auto& self, auto&& field)
    {
        field("project", self.project);
        field("session", self.session);
        field("plan_items", self.planItems);
        field("messages", self.messages);
    }
    bool operator==(const ProjectCreateResponse&) const = default;
};

struct ProjectResponse {
    QuillfernProject project;

    static void fields(auto& self, auto&& field) { field("project", self.project); }
    bool operator==(const ProjectResponse&) const = default;
};

struct ProjectDeleteResponse {
    bool deleted = false;

    static void fields(auto& self, auto&& field) { field("deleted", self.deleted); }
    bool operator==(const ProjectDeleteResponse&) const = default;
};

struct ProjectSessionResponse {
    QuillfernProjectSession session;

    static void fields(auto& self, auto&& field) { field("session", self.session); }
    bool operator==(const ProjectSessionResponse&) const = default;
};

struct ProjectSessionsResponse {
    std::vector<QuillfernProjectSession> sessions;

    static void fields(auto& self, auto&& field) { field("sessions", self.sessions); }
    bool operator==(const ProjectSessionsResponse&) const = default;
};

struct ProjectMessagesResponse {
    std::vector<QuillfernProjectMessage> messages;

    static void fields(auto& self, auto&& field) { field("messages", self.messages); }
    bool operator==(const ProjectMessagesResponse&) const = default;
};

struct ProjectPlanItemsResponse {
    std::vector<QuillfernProjectPlanItem> planItems;

    static void fields(auto& self, auto&& field) { field("plan_items", self.planItems); }
    bool operator==(const ProjectPlanItemsResponse&) const = default;
};

struct ProjectLiveRunResponse {
    QuillfernProjectLiveRun liveRun;

    static void fields(auto& self, auto&& field) { field("live_run", self.liveRun); }
    bool operator==(const ProjectLiveRunResponse&) const = default;
};

struct ChallengeRecordsResponse {
    std::vector<ChallengeRecord> records;

    static void fields(auto& self, auto&& field) { field("records", self.records); }
    bool operator==(const ChallengeRecordsResponse&) const = default;
};

struct ChallengeRecordResponse {
    std::optional<ChallengeRecord> record;

    static void fields(auto& self, auto&& field) { field("record", self.record); }
    bool operator==(const ChallengeRecordResponse&) const = default;
};

struct DeleteResponse {
    bool deleted = false;

    static void fields(auto& self, auto&& field) { field("deleted", self.deleted); }
    bool operator==(const DeleteResponse&) const = default;
};

struct WorkingContextResponse {
    std::optional<QuillfernWorkingContextSnapshot> context;

    static void fields(auto& self, auto&& field) { field("context", self.context); }
    bool operator==(const WorkingContextResponse&) const = default;
};

struct UserProfileResponse {
    std::optional<QuillfernUserProfileSnapshot> profile;

    static void fields(auto& self, auto&& field) { field("profile", self.profile); }
    bool operator==(const UserProfileResponse&) const = default;
};

// The same for several collections.
template <typename Entry>
struct EntriesRequest {
    std::vector<Entry> entries;

    static void fields(auto& self, auto&& field) { field("entries", self.entries); }
    bool operator==(const EntriesRequest&) const = default;
};

template <typename Entry>
struct EntriesResponse {
    std::vector<Entry> entries;

    static void fields(auto& self, auto&& field) { field("entries", self.entries); }
    bool operator==(const EntriesResponse&) const = default;
};
