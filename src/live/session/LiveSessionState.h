#pragma once

#include "base/Published.h"
#include "live/inputs/screen/SharedScreen.h"
#include "live/values/GeminiLiveSharedScreenDebugInfo.h"
#include "live/values/LiveProvider.h"
#include "live/values/ResponseLanguage.h"
#include "live/values/SessionStatus.h"
#include "memory/GeminiLiveSessionSummary.h"
#include "memory/GeminiLiveTranscriptEntry.h"

struct GeminiLiveSessionNotice {
    QString messageText;
    bool operator==(const GeminiLiveSessionNotice&) const = default;
};

// All that was said in a session. What doesn't change any more is shared, so that a long session
// costs no more at each word than a short one.
struct LiveSessionTranscript {
    using Entries = std::vector<GeminiLiveTranscriptEntry>;

    std::shared_ptr<const Entries> earlierEntries = std::make_shared<Entries>();
    std::optional<GeminiLiveTranscriptEntry> lastEntry;

    bool isEmpty() const { return !lastEntry; }
    Entries entries() const
    {
        Entries all = *earlierEntries;
        if (lastEntry) all.push_back(*lastEntry);
        return all;
    }
};

// What everybody may know of the live session. Only the session itself sets it.
struct LiveSessionState {
    Published<GeminiLiveSessionStatus> status;
    Published<GeminiLiveInteractionPhase> interactionPhase{GeminiLiveInteractionPhase::Idle};

    // The last few entries, shortened for reading, and the texts of either speaker
    Published<std::vector<GeminiLiveTranscriptEntry>> conversationTranscriptEntries;
    Published<std::optional<qint64>> inFlightTranscriptEntryID;
    Published<LiveSessionTranscript> fullSessionTranscript;
    Published<QString> latestInputTranscript;
    Published<QString> latestOutputTranscript;

    Published<std::optional<GeminiLiveSessionSummary>> latestSessionSummary;
    Published<GeminiLiveSessionSummaryState> sessionSummaryState;
    Published<std::vector<GeminiLiveWorkflowMemoryEntry>> workflowMemoryEntries;

    // The instructions that the user or a template gave the session
    Published<QString> sessionContextText;
    Published<std::optional<GeminiLiveSessionWorkflowID>> sessionContextWorkflowID;
    Published<std::optional<QString>> sessionContextSourceTemplateName;
    Published<std::optional<QString>> sessionContextSourceTemplateSummary;
    Published<std::optional<QString>> sessionContextSourceTemplateSlug;
    Published<std::optional<QString>> sessionContextSourceTemplateLaunchID;
    Published<QString> sessionContextLoadStatusText;

    Published<double> currentAudioPowerLevel;
    Published<bool> isUserSpeechActive;
    Published<bool> isMicrophoneMuted{true};
    Published<bool> isLivePaused;
    Published<std::optional<int>> idleAutoEndWarningRemainingSeconds;
    Published<std::optional<QString>> lastErrorMessage;
    Published<std::optional<GeminiLiveSessionNotice>> lastNotice; // the same text

    // Counted over the session
    Published<qint64> sentAudioChunkCount;
    Published<qint64> sentVideoFrameCount;
    Published<qint64> receivedAudioChunkCount;
    Published<qint64> suppressedEchoAudioChunkCount;

    Published<std::optional<SharedScreen>> sharedScreen; // also while paused
    Published<std::optional<GeminiLiveSharedScreenDebugInfo>> sharedScreenDebugInfo;
    Published<bool> hasCurrentScreenAnalysisFrame;

    Published<GeminiLiveListeningMode> listeningMode{GeminiLiveListeningMode::HandsFree};
    Published<GeminiResponseLanguagePreference> responseLanguagePreference;
    Published<QuillfernLiveProvider> liveProvider;
    Published<bool> canSelectOpenAIRealtimeProvider;

    bool isActive() const
    {
        return status() == GeminiLiveSessionStatus::Connecting
            || status() == GeminiLiveSessionStatus::Connected;
    }
    bool isConnected() const { return status() == GeminiLiveSessionStatus::Connected; }

    void showMessage(const std::optional<QString>& message)
    {
        lastErrorMessage.setSilently(message);
        lastNotice.set(message ? std::optional(GeminiLiveSessionNotice{*message}) : std::nullopt);
        lastErrorMessage.announce();
    }
};
