#include "LiveSockets.h"

#include "OpenAISocket.h"

using namespace std::chrono_literals;

namespace {
constexpr auto playbackDelay = 300ms; // until the program's loudspeakers have caught up
}

LiveSockets::LiveSockets(HttpService& http, LiveTokens& tokens, Clock& clock) : m_clock(clock)
{
    http.routeSocket("/ws/google.ai.generativelanguage.v1alpha.GenerativeService."
                     "BidiGenerateContentConstrained",
        [this, &tokens, &clock](std::unique_ptr<QWebSocket> socket) {
            add(std::make_unique<GeminiSocket>(
                std::move(socket), clock, m_orders, tokens, m_sessions, m_recognizer));
        });
    http.routeSocket("/v1/realtime", [this, &tokens, &clock](std::unique_ptr<QWebSocket> socket) {
        add(std::make_unique<OpenAISocket>(
            std::move(socket), clock, m_orders, tokens, m_recognizer));
    });
}

void LiveSockets::apply(const LiveHook& hook)
{
    m_orders.resumptionsToRefuse += hook.refuseResumptions;
    m_orders.turns.insert(m_orders.turns.end(), hook.turns.begin(), hook.turns.end());
    if (hook.holdConfirmations) m_orders.holdsConfirmations = *hook.holdConfirmations;
    std::vector<LiveSocket*> sockets; // one that closes leaves the list
    for (const auto& socket : m_sockets) sockets.push_back(socket.get());
    for (LiveSocket* socket : sockets) {
        if (hook.holdConfirmations == false) socket->releaseConfirmation();
        if (hook.goAwaySeconds) socket->announceGoAway(*hook.goAwaySeconds);
        if (hook.closeCode) socket->close(*hook.closeCode, hook.closeReason);
    }
}

Task<> LiveSockets::silence(std::stop_token stop) const
{
    QDateTime end = m_clock.now();
    for (const auto& socket : m_sockets)
        if (socket->speechEnd().isValid())
            end = std::max(end, socket->speechEnd().addDuration(playbackDelay));
    co_await m_clock.sleep(std::chrono::milliseconds(m_clock.now().msecsTo(end)), stop);
}

void LiveSockets::add(std::unique_ptr<LiveSocket> socket)
{
    socket->onClosed = [this, closed = socket.get()] {
        const auto found = std::ranges::find(m_sockets, closed, &std::unique_ptr<LiveSocket>::get);
        if (found == m_sockets.end()) return;
        retire(std::move(*found));
        m_sockets.erase(found);
    };
    m_sockets.push_back(std::move(socket));
}
