#pragma once

// What the storage routes take, and what this program reads of their answers. The local service
// works on plain JSON: it has to follow when the form of a record changes.

#include "challenges/ChallengeRecord.h"
#include "memory/QuillfernUserProfileSnapshot.h"
#include "memory/QuillfernWorkingContext.h"
#include "projects/QuillfernProject.h"

struct EmptyRequest {
    static void fields(auto&, auto&&) { }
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
};

struct ProjectRequest {
    QuillfernProject project;

    static void fields(auto& self, auto&& field) { field("project", self.project); }
};

struct ProjectSessionRequest {
    QuillfernProjectSession session;

    static void fields(auto& self, auto&& field) { field("session", self.session); }
};

struct ProjectIDRequest {
    QUuid projectID;

    static void fields(auto& self, auto&& field) { field("project_id", self.projectID); }
};

struct ProjectSessionIDRequest {
    QUuid sessionID;

    static void fields(auto& self, auto&& field) { field("session_id", self.sessionID); }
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
};

struct ProjectPlanUpdateRequest {
    QUuid projectID;
    std::vector<QuillfernProjectPlanItem> planItems;

    static void fields(auto& self, auto&& field)
    {
        field("project_id", self.projectID);
        field("plan_items", self.planItems);
    }
};

struct ProjectLiveRunRequest {
    QuillfernProjectLiveRun liveRun;

    static void fields(auto& self, auto&& field) { field("live_run", self.liveRun); }
};

struct ChallengeRecordRequest {
    ChallengeRecord record;

    static void fields(auto& self, auto&& field) { field("record", self.record); }
};

struct DeleteRequest {
    QUuid id;

    static void fields(auto& self, auto&& field) { field("id", self.id); }
};

struct WorkingContextRequest {
    QuillfernWorkingContextSnapshot context;

    static void fields(auto& self, auto&& field) { field("context", self.context); }
};

struct UserProfileRequest {
    QuillfernUserProfileSnapshot profile;

    static void fields(auto& self, auto&& field) { field("profile", self.profile); }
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
    std::vector<QuillfernProjectPlanItem> planItems;

    static void fields(auto& self, auto&& field) { field("plan_items", self.planItems); }
};

struct ProjectSessionsResponse {
    std::vector<QuillfernProjectSession> sessions;

    static void fields(auto& self, auto&& field) { field("sessions", self.sessions); }
};

struct ProjectMessagesResponse {
    std::vector<QuillfernProjectMessage> messages;

    static void fields(auto& self, auto&& field) { field("messages", self.messages); }
};

struct ChallengeRecordsResponse {
    std::vector<ChallengeRecord> records;

    static void fields(auto& self, auto&& field) { field("records", self.records); }
};

struct ChallengeRecordResponse {
    std::optional<ChallengeRecord> record;

    static void fields(auto& self, auto&& field) { field("record", self.record); }
};

struct WorkingContextResponse {
    std::optional<QuillfernWorkingContextSnapshot> context;

    static void fields(auto& self, auto&& field) { field("context", self.context); }
};

struct UserProfileResponse {
    std::optional<QuillfernUserProfileSnapshot> profile;

    static void fields(auto& self, auto&& field) { field("profile", self.profile); }
};

// The same for several collections.
template <typename Entry>
struct EntriesRequest {
    std::vector<Entry> entries;

    static void fields(auto& self, auto&& field) { field("entries", self.entries); }
};

template <typename Entry>
struct EntriesResponse {
    std::vector<Entry> entries;

    static void fields(auto& self, auto&& field) { field("entries", self.entries); }
};
