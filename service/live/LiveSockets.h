#pragma once

#include "GeminiSocket.h"

// What a test wants of the live sockets. All at once or one by one.
struct LiveHook {
    std::optional<double> goAwaySeconds = {}; // announced to all; they close when it is over
    std::optional<int> closeCode = {}; // closes all
    QString closeReason = {};
    std::optional<bool> holdConfirmations = {}; // false releases those that wait
    int refuseResumptions = 0; // so many of the next
    std::vector<LiveTurn> turns = {}; // that the model takes next, instead of its own

    static void fields(auto& self, auto&& field)
    {
        field("go_away_seconds", self.goAwaySeconds);
        field("close_code", self.closeCode);
        field("close_reason", self.closeReason, IfAbsent::KeepInitial);
        field("hold_confirmations", self.holdConfirmations);
        field("refuse_resumptions", self.refuseResumptions, IfAbsent::KeepInitial);
        field("turns", self.turns, IfAbsent::KeepInitial);
    }
};

// Both providers' realtime sockets.
class LiveSockets {
public:
    LiveSockets(HttpService& http, LiveTokens& tokens, Clock& clock);

    void apply(const LiveHook& hook);
    std::size_t openCount() const { return m_sockets.size(); }
    // When nobody speaks any more
    Task<> silence(std::stop_token stop) const;

private:
    void add(std::unique_ptr<LiveSocket> socket);

    Clock& m_clock;
    LiveOrders m_orders;
    SpeechRecognizer m_recognizer{LiveModel::phrases()};
    ResumableSessions m_sessions;
    std::vector<std::unique_ptr<LiveSocket>> m_sockets;
};
