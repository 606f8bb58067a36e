#pragma once

#include "GeminiLiveAccess.h"
#include "GeminiLiveModel.h"
#include "GeminiLiveTokenProvider.h"
#include "LiveToolCalls.h"
#include "RealtimeClient.h"
#include "base/Settings.h"

class GeminiLiveClient : public RealtimeClient {
public:
    GeminiLiveClient(QuillfernLiveClientSetup setup, GeminiLiveTokenProvider& tokenProvider,
        GeminiLiveAccess& access, const Settings& settings, Clock& clock)
        : RealtimeClient(std::move(setup), clock)
        , m_tokenProvider(tokenProvider)
        , m_access(access)
        , m_settings(settings)
    {
        m_access.adapt(m_setup);
    }
    ~GeminiLiveClient() override { disconnect(); }

    bool isWebSearchAvailable() const override { return offersGoogleSearch(m_setup); }
    Json setupPayload() const override;

    void sendAudio(const QByteArray& pcm16) override;
    void setTalkKeyHeld(bool isHeld) override;
    void sendActivityStart() override;
    void sendActivityEnd() override;
    void sendAudioStreamEnd() override;
    void sendVoiceStopped(std::chrono::milliseconds) override { } // the provider keeps count
    bool isReadyForVideoFrame() const override;
    void sendVideoFrame(const QByteArray& jpeg) override;
    void forgetScreen() override { m_screenContext.clear(); } // no frame is kept
    void sendText(const QString& text) override;

private:
    Task<WebSocket::Request> authorize(QString resumptionHandle, std::stop_token stop) override;
    Json setupMessage(const QString& resumptionHandle) override;
    QString socketCloseMessage(const WebSocket::End& end) override;
    bool changeSetupAfter(const WebSocket::End& end) override;

    void handleServerMessage(const Json& message) override;
    void handleServerContent(const Json& content);
    void handleTurnComplete(const Json& content);
    void handleToolCall(const Json& toolCall);

    void beginModelTurn();
    void sendWaitingTexts();
    bool isTextDue() const;
    void sendRealtimeInput(const char* kind, Json value);
    // Dropped before the setup is confirmed.
    void sendClientPayload(const QByteArray& kind, const Json& payload);

    GeminiLiveTokenProvider& m_tokenProvider;
    GeminiLiveAccess& m_access;
    const Settings& m_settings;
    RecentToolCalls m_recentToolCalls;
    bool m_isTalkKeyHeld = false;
    // Of the user's speech. The provider is told of its start with the first sound, and takes
    // nothing else before that.
    enum class Activity { None, Silent, Open };
    Activity m_activity = Activity::None;
    bool m_isModelTurn = false; // something of it has come
    // While the user speaks or is about to. How work stands waits for the end of an answer, too.
    QStringList m_waitingTexts;
    QString m_screenContext; // goes with the next text, or the model might answer it alone
    std::optional<int> m_resumedPayloadCount; // of a resumed connection, up to the last one logged
};
