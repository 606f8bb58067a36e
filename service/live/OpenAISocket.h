#pragma once

#include "LiveSocket.h"
#include "LiveTokens.h"

// OpenAI's side of a realtime connection: events as JSON text. A wrong event is answered with an
// "error" event, and the connection goes on.
class OpenAISocket : public LiveSocket {
public:
    OpenAISocket(std::unique_ptr<QWebSocket> socket, Clock& clock, LiveOrders& orders,
        const LiveTokens& tokens, SpeechRecognizer& recognizer);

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
    void truncateItem(const Json& event);
    void createResponse(const Json& event);
    void cancelResponse(const Json& event);

    void speechStarted();
    void speechStopped();
    void takeUtterance();
    void stopResponse();
    void respond();
    Task<> perform(QString responseID, std::stop_token stop);
    Task<> speak(QString responseID, QString speech, std::stop_token stop);
    void finishResponse(const QString& responseID, const char* status, const Json& output);
    void sendEvent(const char* type, Json event = Json::object());

    std::shared_ptr<LiveModel> m_model = std::make_shared<LiveModel>();
    Json m_session = Json::object();
    QString m_eventID; // of the event that is being handled
    std::map<QString, std::chrono::milliseconds> m_spokenItems; // with the length of their sound
    Ear m_ear;
    qsizetype m_bufferedBytes = 0;

    // What the next response answers: speech, a turn that is ready, or the outputs of the last
    // one's calls.
    std::optional<SpeechRecognizer::Utterance> m_utterance;
    int m_utteranceCount = 0;
    std::optional<LiveTurn> m_next;
    std::optional<LiveTurn> m_calling;
    std::map<QString, Json> m_outputs;

    QString m_responseID; // of the one under way
    TaskSlot m_response;
};
