#pragma once

#include "DelegatedWork.h"
#include "LiveScreenSharing.h"
#include "LiveSessionCompanion.h"
#include "LiveSessionDisplay.h"
#include "LiveSessionSummarizer.h"
#include "analytics/QuillfernClientContext.h"
#include "challenges/ChallengeMilestoneManager.h"

// Takes what the model asks for with its tools to where it is shown or done.
class LiveTools {
public:
    struct Work {
        DelegatedWork& screenAnalysis;
        DelegatedWork& deepThinking;
    };

    LiveTools(const LiveSessionState& state, LiveSessionDisplay& display,
        LiveSessionCompanion& companion, ChallengeMilestoneManager& challenges,
        const QuillfernClientContext& clientContext, const LiveUsageTracker& usage,
        LiveConversation& conversation, const LiveScreenSharing& screen,
        LiveSessionSummarizer& summarizer, Work work)
        : m_state(state)
        , m_display(display)
        , m_companion(companion)
        , m_challenges(challenges)
        , m_clientContext(clientContext)
        , m_usage(usage)
        , m_conversation(conversation)
        , m_screen(screen)
        , m_summarizer(summarizer)
        , m_work(work)
    {
    }

    // Returns what the model is answered.
    Json answer(const LiveToolRequest& request);

private:
    Json take(const LiveDirective& directive);
    Json take(const ChallengeMilestoneDirective& directive);
    Json take(const GeminiLiveDeepScreenAnalysisRequest& request);
    Json take(const GeminiLiveDeepThinkingRequest& request);
    Json take(const GeminiLiveSessionContextSupplement& supplement);
    Json ignored() const;
    Json reported(const QString& toolName, std::optional<GeminiLiveDeepThinkingIntent> intent,
        const std::optional<DelegatedWork::Refusal>& refusal, const Json& started) const;

    // Then the model needn't sketch it.
    bool isNewPlanOnItsWay() const
    {
        return m_newPlanRequest && m_work.deepThinking.isCurrent(*m_newPlanRequest);
    }

    const LiveSessionState& m_state;
    LiveSessionDisplay& m_display;
    LiveSessionCompanion& m_companion;
    ChallengeMilestoneManager& m_challenges;
    const QuillfernClientContext& m_clientContext;
    const LiveUsageTracker& m_usage;
    LiveConversation& m_conversation;
    const LiveScreenSharing& m_screen;
    LiveSessionSummarizer& m_summarizer;
    const Work m_work;
    std::optional<QUuid> m_newPlanRequest;
};
