#pragma once

// The one interface to the realtime models. Everything runs on the main thread.

#include "LiveSessionTokenProviderError.h"
#include "LiveToolRequest.h"
#include "base/Task.h"
#include "live/values/GeminiLiveUsageSnapshot.h"
#include "live/values/LiveProvider.h"
#include "live/values/ResponseLanguage.h"
#include "live/values/SessionStatus.h"
#include "memory/GeminiLiveWorkflowMemoryEntry.h"

// A connection that was refused or lost, or an error that the provider reports.
class QuillfernLiveClientError : public std::runtime_error {
public:
    // Whether the next connection may do better than this one.
    enum class Next { SameSetup, OtherSetup };

    explicit QuillfernLiveClientError(const QString& message, Next next = Next::SameSetup)
        : runtime_error(message.toStdString())
        , next(next)
    {
    }
    const Next next;
};

// Hears what a client learns from its provider. It may disconnect the client in the middle of a
// call, but not destroy it: see retire().
class QuillfernLiveClientListener {
public:
    virtual ~QuillfernLiveClientListener() = default;

    virtual void onAudioData(const QByteArray& /*pcm16*/) { } // mono, 24000 Hz
    // What the user said comes at any time: before the answer to it, within that, or after it.
    virtual void onInputTranscript(const QString& /*piece*/) { }
    // Where the provider tells when the user speaks. An end may be told twice, and the words of
    // the utterance come whole; there may be none.
    virtual void onUtteranceStarted() { }
    virtual void onUtteranceEnded(const QString& /*id*/) { }
    virtual void onUtteranceTranscript(const QString& /*id*/, const QString& text)
    {
        if (!text.trimmed().isEmpty()) onInputTranscript(text);
    }
    virtual void onOutputTranscript(const QString& /*piece*/) { }
    virtual void onInterrupted() { } // the user spoke over the model: stop the playback
    virtual void onError(const QuillfernLiveClientError&) { }
    // The provider gave no answer, and says why. The connection goes on.
    virtual void onAnswerFailed(const QString& /*reason*/) { }
    virtual void onGoAway(std::optional<double> /*secondsLeft*/) { }
    virtual void onSessionResumptionHandle(const QString&) { }

    // Returns what the model is answered. Null says no more than that the call was understood, and
    // that nobody does the work where the model hands some on.
    virtual Json onToolCall(const LiveToolRequest&) { return {}; }
    // Then a call shows nothing, and counts when the model repeats it.
    virtual bool isOutputIgnored() const { return false; }

    virtual void onModelProgress(GeminiLiveModelProgressKind) { } // often within one turn
    virtual void onModelTurnComplete() { } // may be told twice
    virtual void onModelTurnEmpty() { } // after the end of a turn in which nothing came
    // In place of an end: the model has said all for now, and goes on after some work.
    virtual void onModelWorkGoesOn() { }
    virtual void onVideoFrameSent() { }
    virtual void onUsageSnapshot(const GeminiLiveUsageSnapshot&) { }
    virtual void onLatencyMetric(const QuillfernLiveLatencyMetric&) { }
};

// Who finds out when the user speaks: the caller, with the talk key, or the provider.
enum class GeminiLiveActivityDetectionMode { ClientManaged, ServerAutomatic };

// What a connection is made for.
struct QuillfernLiveClientSetup {
    std::optional<QString> liveSessionID;
    QString modelName;
    GeminiResolvedResponseLanguage responseLanguage = GeminiResolvedResponseLanguage::English;
    QString sessionContextText;
    QDateTime now; // null where the model isn't to be told
    std::optional<GeminiLiveSessionWorkflowID> workflowID;
    GeminiLiveActivityDetectionMode activityDetectionMode =
        GeminiLiveActivityDetectionMode::ClientManaged;
    bool maySearchWeb = true; // false where the provider refuses that
};

// One connection to a realtime model. Each connection has a client of its own, and ends with
// removeAllCallbacks() and disconnect().
class QuillfernLiveClient {
public:
    virtual ~QuillfernLiveClient() = default;

    void setListener(QuillfernLiveClientListener& listener) { m_listener = &listener; }
    void removeAllCallbacks() { m_listener = &nobody; }

    virtual bool isWebSearchAvailable() const = 0;
    // What sets up a new session, as the provider reads it.
    virtual Json setupPayload() const = 0;

    // Returns when the provider has confirmed the setup. Throws a LiveSessionTokenProviderError, a
    // QuillfernLiveClientError or what kept a request from its reply; Cancelled also when
    // disconnect() came first. A stop disconnects.
    virtual Task<> connect(
        std::optional<QString> sessionResumptionHandle, std::stop_token stop) = 0;
    virtual void disconnect() = 0;

    // What can't be sent is dropped. Calls that don't belong to the mode do nothing.
    virtual void sendAudio(const QByteArray& pcm16) = 0; // mono, at the provider's sample rate
    // The key is down before speech is heard, and the model is asked for nothing meanwhile.
    virtual void setTalkKeyHeld(bool isHeld) = 0;
    virtual void sendActivityStart() = 0;
    virtual void sendActivityEnd() = 0;
    virtual void sendAudioStreamEnd() = 0;
    // The model's voice was stopped, and so much of what had come was never heard.
    virtual void sendVoiceStopped(std::chrono::milliseconds unheard) = 0;
    // Not while the line is behind: what is said next would wait for the frame.
    virtual bool isReadyForVideoFrame() const = 0;
    virtual void sendVideoFrame(const QByteArray& jpeg) = 0;
    // A frame that is kept here may show what is no longer to be seen, and so may a window's title.
    virtual void forgetScreen() = 0;
    virtual void sendText(const QString& text) = 0;

protected:
    static inline QuillfernLiveClientListener nobody; // does nothing

    QuillfernLiveClientListener& listener() const { return *m_listener; }

private:
    QuillfernLiveClientListener* m_listener = &nobody;
};
