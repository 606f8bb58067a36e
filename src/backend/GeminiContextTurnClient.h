#pragma once

#include "GeminiScreenAnalysis.h"
#include "memory/QuillfernWorkingContext.h"

// Both ways to ask about the screen fail alike.
using GeminiContextTurnClientError = GeminiScreenAnalysisClientError;

struct GeminiContextTurnRequest {
    GeminiScreenAnalysisRequest question; // its fields stand beside the context
    QuillfernWorkingContextSnapshot workingContext;

    static void fields(auto& self, auto&& field)
    {
        GeminiScreenAnalysisRequest::fields(self.question, field);
        field("working_context", self.workingContext);
    }
    bool operator==(const GeminiContextTurnRequest&) const = default;
};

struct GeminiContextTurnResult {
    GeminiScreenAnalysisResult screenAnalysisResult;
    std::optional<QuillfernWorkingContextPatch> contextPatch;
    std::optional<QuillfernWorkingPlanPatch> planPatch;

    static void fields(auto& self, auto&& field)
    {
        field("screen_analysis", self.screenAnalysisResult);
        field("context_patch", self.contextPatch);
        field("plan_patch", self.planPatch);
    }
    bool operator==(const GeminiContextTurnResult&) const = default;
};

// Answers a question about the screen from what is known of the user's work, and tells how that
// work changes by it. A server without this route answers 404.
class GeminiContextTurnClient {
public:
    explicit GeminiContextTurnClient(Backend backend) : m_backend(std::move(backend)) { }

    Task<GeminiContextTurnResult> requestTurn(ScreenQuestion question,
        QuillfernWorkingContextSnapshot workingContext, std::optional<QString> accessToken,
        std::stop_token stop) const;

private:
    Backend m_backend;
};
