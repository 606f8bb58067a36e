#pragma once

#include "BuiltInModel.h"
#include "OpenAIRealtimeLatency.h"
#include "OpenAIRealtimeResponses.h"
#include "OpenAIRealtimeTokenProvider.h"
#include "OpenAIRealtimeWebSearchClient.h"
#include "RealtimeClient.h"

#include <list>

class OpenAIRealtimeClient : public RealtimeClient {
public:
    // Without a web search, the model is told that there is none.
    OpenAIRealtimeClient(QuillfernLiveClientSetup setup,
        const OpenAIRealtimeTokenProvider& tokenProvider, BuiltInModel& model,
        const OpenAIRealtimeWebSearchClient* webSearchClient, Clock& clock);
    ~OpenAIRealtimeClient() override { disconnect(); }

    bool isWebSearchAvailable() const override { return m_webSearchClient; }
    Json setupPayload() const override;
    void disconnect() final;

    void sendAudio(const QByteArray& pcm16) override;
    void setTalkKeyHeld(bool isHeld) override;
    void sendActivityStart() override;
    void sendActivityEnd() override;
    void sendAudioStreamEnd() override;
    void sendVoiceStopped(std::chrono::milliseconds unheard) override;
    bool isReadyForVideoFrame() const override { return true; }
    // Only the latest frame is kept, and sent when it can help the model.
    void sendVideoFrame(const QByteArray& jpeg) override;
    void forgetScreen() override { m_latestFrame.clear(); }
    void sendText(const QString& text) override;

private:
    Task<WebSocket::Request> authorize(QString resumptionHandle, std::stop_token stop) override;
    Json setupMessage(const QString&) override { return setupPayload(); }
    QString socketCloseMessage(const WebSocket::End& end) override;
    bool changeSetupAfter(const WebSocket::End& end) override
    {
        return end.closeReason.contains("model_not_found") && takeNextModel();
    }
    bool takeNextModel() { return m_model.noteMissing(m_setup) && m_model.adapt(m_setup); }

    void handleServerMessage(const Json& event) override;
    void handleError(const Json& error);
    void handleSpeechStarted();
    void handleOutputAudioDelta(const Json& event);
    void handleOutputTranscriptDelta(const Json& event);
    void handleResponseDone(const Json& response);
    void handleFailedResponse(const Json& response);
    void handleRateLimit(const Json& limit);
    void handleFunctionCall(const Json& item);
    void searchWeb(const QString& callID, const Json& arguments);
    Task<Json> performWebSearch(Json arguments, std::stop_token stop);

    void noteSpeech(const Json& event, const QByteArray& audio);
    void sendUserItem(const QString& text, bool withScreen);
    void deleteOldPictures();
    void sendFunctionCallOutput(const QString& callID, const Json& output);
    void followTalkKey();
    void createResponse(const QString& eventID);
    void cancelResponse();
    void tellMetric(const std::optional<QuillfernLiveLatencyMetric>& metric);

    const OpenAIRealtimeTokenProvider& m_tokenProvider;
    BuiltInModel& m_model;
    const OpenAIRealtimeWebSearchClient* const m_webSearchClient;

    OpenAIRealtimeLatency m_latency;
    OpenAIRealtimeResponses m_responses;
    QByteArray m_latestFrame;
    QStringList m_pictureItemIDs; // in the conversation, the oldest first
    int m_pictureCount = 0;
    qint64 m_longestTalk = 0; // in tokens, where the account may use only few; else 0
    bool m_isEnding = false; // the session
    std::set<QString> m_handledCallIDs;
    bool m_hasPendingInputAudio = false;
    bool m_isTalkKeyHeld = false;
    bool m_isActivityOpen = false; // it ends a moment after the key is let go
    // The running response
    bool m_hasCalledTools = false;
    bool m_expectsToolAnswer = false; // tells more than that something is shown
    QString m_transcribedItemID;
    // The sound that has come of each answer, oldest first
    struct SpokenItem {
        QString id;
        qsizetype bytes = 0;
        bool isComplete = false;
    };
    std::vector<SpokenItem> m_spokenItems;
    QString m_stoppedItemID; // the rest of it is never played
    std::optional<Json> m_truncation; // waits for the end of the response that it shortens
    std::list<TaskSlot> m_webSearches;
};
