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
    bool isForSession = false; // to be read while the session runs, not only after it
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

// What everybody may know of the live session. Only the session itself sets it. Observers hear of a
// change in a later turn, and may command the session at once.
struct LiveSessionState {
    PublishedLater<GeminiLiveSessionStatus> status;
    PublishedLater<GeminiLiveInteractionPhase> interactionPhase{GeminiLiveInteractionPhase::Idle};

    // The last few entries, shortened for reading, and the texts of either speaker
    PublishedLater<std::vector<GeminiLiveTranscriptEntry>> conversationTranscriptEntries;
    PublishedLater<std::optional<qint64>> inFlightTranscriptEntryID;
    PublishedLater<LiveSessionTranscript> fullSessionTranscript;
    PublishedLater<QString> latestInputTranscript;
    PublishedLater<QString> latestOutputTranscript;

    PublishedLater<std::optional<GeminiLiveSessionSummary>> latestSessionSummary;
    PublishedLater<GeminiLiveSessionSummaryState> sessionSummaryState;
    PublishedLater<std::vector<GeminiLiveWorkflowMemoryEntry>> workflowMemoryEntries;

    PublishedLater<double> currentAudioPowerLevel;
    PublishedLater<bool> isUserSpeechActive;
    PublishedLater<bool> isVoiceHeard; // the model's, which outlasts its turn
    PublishedLater<bool> hasMicrophone{true}; // else there is only typing
    PublishedLater<bool> isMicrophoneMuted{true};
    PublishedLater<bool> isLivePaused;
    PublishedLater<std::optional<int>> idleAutoEndWarningRemainingSeconds;
    PublishedLater<bool> isConnectionLost; // for good: it ended the last session
    PublishedLater<std::optional<QString>> lastErrorMessage;
    PublishedLater<std::optional<GeminiLiveSessionNotice>> lastNotice; // the same text

    // Counted over the session
    PublishedLater<qint64> sentAudioChunkCount;
    PublishedLater<qint64> sentVideoFrameCount;
    PublishedLater<qint64> receivedAudioChunkCount;
    PublishedLater<qint64> suppressedEchoAudioChunkCount;

    PublishedLater<std::optional<SharedScreen>> sharedScreen; // also while paused
    PublishedLater<std::optional<GeminiLiveSharedScreenDebugInfo>> sharedScreenDebugInfo;
    PublishedLater<bool> hasCurrentScreenAnalysisFrame;

    PublishedLater<GeminiLiveListeningMode> listeningMode{GeminiLiveListeningMode::HandsFree};
    PublishedLater<GeminiResponseLanguagePreference> responseLanguagePreference;
    PublishedLater<QuillfernLiveProvider> liveProvider;
    PublishedLater<bool> canSelectProvider;

    bool isActive() const
    {
        return status() == GeminiLiveSessionStatus::Connecting
            || status() == GeminiLiveSessionStatus::Connected;
    }
    bool isConnected() const { return status() == GeminiLiveSessionStatus::Connected; }

    void showMessage(const std::optional<QString>& message, bool isForSession = false)
    {
        lastErrorMessage.setSilently(message);
        lastNotice.set(message ? std::optional(GeminiLiveSessionNotice{*message, isForSession})
                               : std::nullopt);
        lastErrorMessage.announce();
    }
};
