#pragma once

#include "Backend.h"
#include "memory/GeminiLiveSessionContextSupplement.h"
#include "memory/GeminiLiveSessionSummary.h"

struct WorkingSessionSummaryRequest {
    QString durationText;
    QString currentTodoPlanSummaryText;
    QString currentNativeActionCardSummaryText;
    QString sessionContextStatusText;
    QString currentWorkflowMemoryText; // and what else was known before the session
    QString fullSessionTranscriptText;
    std::optional<GeminiLiveSessionContextSupplement> liveContextSupplement;
    std::map<QString, QString> metadata;

    static void fields(auto& self, auto&& field)
    {
        field("durationText", self.durationText);
        field("currentTodoPlanSummaryText", self.currentTodoPlanSummaryText);
        field("currentNativeActionCardSummaryText", self.currentNativeActionCardSummaryText);
        field("sessionContextStatusText", self.sessionContextStatusText);
        field("currentWorkflowMemoryText", self.currentWorkflowMemoryText);
        field("fullSessionTranscriptText", self.fullSessionTranscriptText);
        field("liveContextSupplement", self.liveContextSupplement);
        field("metadata", self.metadata);
    }
    bool operator==(const WorkingSessionSummaryRequest&) const = default;
};

class WorkingSessionSummaryClientError : public BackendError {
    using BackendError::BackendError;
};

// Sums up a live session that ends.
class WorkingSessionSummaryClient {
public:
    explicit WorkingSessionSummaryClient(Backend backend) : m_backend(std::move(backend)) { }

    // Never without content.
    Task<GeminiLiveSessionSummary> summarize(WorkingSessionSummaryRequest session,
        std::optional<QString> accessToken, std::stop_token stop) const;

private:
    Backend m_backend;
};
