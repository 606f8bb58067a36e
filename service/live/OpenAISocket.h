#pragma once

#include "LiveSocket.h"
#include "LiveTokens.h"
#include "SpeechDetector.h"

// OpenAI's side of a realtime connection: events as JSON text. A wrong event is answered with an
// "error" event, and the connection goes on.
class OpenAISocket : public LiveSocket {
public:
    OpenAISocket(std::unique_ptr<QWebSocket> socket, Clock& clock, LiveOrders& orders,
        const LiveTokens& tokens);

protected:
    void receive(const Json& event) override;
    void refuse(const LiveRefusal& refusal) override;
    void confirmSetup() override;

private:
    using Handler = void (OpenAISocket::*)(const Json& event);
    static const std::map<std::string, Handler> handlers;

    void updateSession(const Json& event);
    void appendAudio(const Json& event);
    void clearAudio(const Json& event);
    void commitAudio(const Json& event);
    void createItem(const Json& event);
    void createResponse(const Json& event);

    void speechStarted();
    void speechStopped();
    void takeUtterance();
    void cancelResponse();
    void respond();
    Task<> perform(QString responseID, std::stop_token stop);
    Task<> speak(QString responseID, QString speech, std::stop_token stop);
    void finishResponse(const QString& responseID, const char* status, const Json& output);
    void sendEvent(const char* type, Json event = Json::object());

    LiveModel m_model;
    Json m_session = Json::object();
    bool m_detectsSpeech = true; // until a session without turn detection is configured
    SpeechDetector m_detector{24000};
    qsizetype m_bufferedBytes = 0;

    // What the next response answers: a turn that is ready, or the outputs of the last one's calls.
    std::optional<LiveTurn> m_next;
    std::optional<LiveTurn> m_calling;
    std::map<QString, Json> m_outputs;

    QString m_responseID; // of the one under way
    TaskSlot m_response;
};
