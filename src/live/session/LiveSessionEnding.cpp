#include "LiveSessionManager.h"

#include "ToolResults.h"
#include "memory/GeminiLiveWorkflowMemoryStore.h"

// The end of a live session with its summary, and the work that the model had done for it.

using Status = GeminiLiveSessionStatus;
using Phase = GeminiLiveInteractionPhase;
using SummaryState = GeminiLiveSessionSummaryState;

void LiveSessionManager::endSessionWithSummary()
{
    if (!m_state.isConnected()) return stop();
    m_conversation.setMicrophoneMuted(true);
    cancelStart();
    m_reconnect.cancel();
    m_opening.cancel();
    m_idleAutoEnd.stop();
    m_conversation.silence();
    m_events.endPlanHandoff();
    m_summarizer.start();
    m_conversation.client()->sendText(contextSupplementRequestText());
    beginSummary();
}

void LiveSessionManager::beginSummary()
{
    m_state.latestSessionSummary.set(std::nullopt);
    m_state.showMessage(std::nullopt);
    m_state.sessionSummaryState.set({.phase = SummaryState::Summarizing});
    m_conversation.setPhase(Phase::Thinking);
    setStatus(Status::Stopping);
}

void LiveSessionManager::finishSummary(const LiveSessionSummarizer::Result& result)
{
    m_state.latestSessionSummary.set(result.summary);
    if (result.updatesMemory) {
        applyWorkflowMemoryUpdate(*result.summary);
        if (!result.summary->profileFacts.empty())
            m_companion.onUserProfileFacts(
                result.summary->profileFacts, UserProfileProvenance::SessionSummary);
    }
    m_state.sessionSummaryState.set(result.summary
            ? SummaryState{.phase = SummaryState::Available}
            : SummaryState{.phase = SummaryState::Failed, .message = result.failureMessage});
    stopLiveSession(result.endReason, result.closingMessage, History::Record);
}

void LiveSessionManager::clearSessionSummary()
{
    // Nobody else would end a session that waited for its summary.
    if (m_state.status() == Status::Stopping) stop();
    m_summarizer.cancel();
    m_state.latestSessionSummary.set(std::nullopt);
    m_state.sessionSummaryState.set({});
}

void LiveSessionManager::applyWorkflowMemoryUpdate(const GeminiLiveSessionSummary& summary)
{
    if (!summary.memoryUpdate) return;
    const QDateTime now = m_services.clock.now();
    // Milestones of the set-up count in every session; the next step only in its own workflow.
    auto entries = GeminiLiveWorkflowMemoryStore::applyingUpdate(
        {.completedMilestoneIDs = summary.memoryUpdate->completedMilestoneIDs, .nextStepText = {}},
        GeminiLiveSessionWorkflowID::LocalSetup, m_state.workflowMemoryEntries(), now);
    if (const auto workflow = m_state.sessionContextWorkflowID())
        entries = GeminiLiveWorkflowMemoryStore::applyingUpdate(
            *summary.memoryUpdate, *workflow, entries, now);
    if (entries == m_state.workflowMemoryEntries()) return;
    m_state.workflowMemoryEntries.set(entries);
    m_companion.onWorkflowMemoryEntriesChanged(entries);
}

void LiveSessionManager::clearWorkflowMemoryEntries(bool notify)
{
    m_state.workflowMemoryEntries.set({});
    if (notify) m_companion.onWorkflowMemoryEntriesChanged({});
}

void LiveSessionManager::mergeWorkflowMemoryEntries(
    const std::vector<GeminiLiveWorkflowMemoryEntry>& entries)
{
    const auto merged =
        GeminiLiveWorkflowMemoryStore::mergedEntries(entries, m_state.workflowMemoryEntries());
    if (merged != m_state.workflowMemoryEntries()) m_state.workflowMemoryEntries.set(merged);
}

// Delegated work

bool LiveSessionManager::isDelegatedScreenAnalysisCurrent(const QUuid& requestID) const
{
    return m_state.isConnected() && m_events.screenAnalysis.isCurrent(requestID);
}

bool LiveSessionManager::isDelegatedDeepThinkingCurrent(const QUuid& requestID) const
{
    return m_state.isConnected() && m_events.deepThinking.isCurrent(requestID);
}

bool LiveSessionManager::sendDelegatedScreenAnalysisResult(
    const QString& question, const GeminiScreenAnalysisResult& result, bool isModelRequested)
{
    return m_requests.sendDelegatedResult(
        delegatedScreenAnalysisResultText(question, result, isModelRequested));
}

void LiveSessionManager::updateDelegatedDeepThinkingProgress(
    AdaptiveBarDeepThinkingProgressPhase phase, const QUuid& requestID)
{
    using Progress = AdaptiveBarDeepThinkingProgressPhase;
    if (!isDelegatedDeepThinkingCurrent(requestID)) return;
    if (phase == Progress::Done || phase == Progress::Failed)
        m_conversation.waitOn();
    else
        m_conversation.showProgress(
            phase == Progress::Searching || phase == Progress::ReadingSources ? Phase::Searching
                                                                              : Phase::Thinking);
}
