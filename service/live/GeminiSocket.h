#pragma once

#include "LiveSocket.h"
#include "LiveTokens.h"

// Conversations that a connection can go on with, by the handles given out for them.
using ResumableSessions = std::map<QString, std::shared_ptr<LiveModel>>;

// Gemini's side of a live connection: JSON in binary frames. A message that breaks the protocol
// closes it.
class GeminiSocket : public LiveSocket {
public:
    GeminiSocket(std::unique_ptr<QWebSocket> socket, Clock& clock, LiveOrders& orders,
        LiveTokens& tokens, ResumableSessions& sessions, SpeechRecognizer& recognizer);

    // Closes the connection when the time is up.
    void announceGoAway(double seconds) override;

protected:
    void receive(const Json& message) override;
    void refuse(const LiveRefusal& refusal) override;
    void confirmSetup() override;

private:
    enum class State { New, SettingUp, Ready };
    // What waits for an answer
    using Input = std::variant<QString, SpeechRecognizer::Utterance>;

    void setUp(const Json& setup);
    void resumeOrStart(const QString& handle);
    void takeInput(const Json& input);
    void takeToolResponses(const Json& responses);
    void activityStarted();
    void activityEnded();

    void answer(Input input);
    void answerWaiting();
    Task<> answerInputs(std::stop_token stop);
    Task<> perform(LiveTurn turn, std::stop_token stop);
    Task<std::vector<Json>> callTools(std::vector<LiveToolCall> calls, std::stop_token stop);
    void finishPlayback();
    void sendHandle();
    Json usage() const;

    LiveTokens& m_tokens;
    ResumableSessions& m_sessions;
    std::shared_ptr<LiveModel> m_model = std::make_shared<LiveModel>();
    State m_state = State::New;
    bool m_isBlocking = false; // the model waits for its tools
    bool m_isActive = false; // while the user speaks
    bool m_isSoundMissing = false; // with which an activity has to begin
    bool m_isModelTurn = false; // until its sound has been played
    Ear m_ear;

    std::deque<Input> m_inputs;
    std::set<QString> m_callIDs; // of the turn, as long as they are not answered
    std::set<QString> m_cancelledCallIDs; // the client may answer them all the same
    std::map<QString, Json> m_responses;
    Promise<bool> m_allAnswered;

    // For the usage figures
    qint64 m_heardBytes = 0;
    qint64 m_frames = 0;
    qint64 m_readCharacters = 0;
    qint64 m_spokenBytes = 0;

    TaskSlot m_turn;
    TaskSlot m_playback;
    TaskSlot m_goAway;
};
