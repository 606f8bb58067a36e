#include "OpenAIRealtimeResponses.h"

using namespace std::chrono_literals;

namespace {
constexpr auto ownResponseTime = 1s;
// A request is named after how many responses came before it.
const QString eventIDPrefix = "answer-after-";
}

OpenAIRealtimeResponses::OpenAIRealtimeResponses(Clock& clock, Actions actions)
    : m_actions(std::move(actions))
    , m_ownResponseMissed(clock, [this] { request(); })
{
}

void OpenAIRealtimeResponses::request()
{
    m_state.isWanted = true;
    createIfWanted();
}

void OpenAIRealtimeResponses::reset()
{
    m_state = {};
    m_ownResponseMissed.cancel();
}

void OpenAIRealtimeResponses::setUserSpeaking(bool isSpeaking)
{
    m_state.isUserSpeaking = isSpeaking;
    m_state.isCutOff |= isSpeaking && m_state.isActive;
    createIfWanted();
}

void OpenAIRealtimeResponses::expectOwnResponse()
{
    m_state.isUserSpeaking = false;
    if (std::exchange(m_state.isWanted, false)) m_ownResponseMissed.schedule(ownResponseTime);
}

void OpenAIRealtimeResponses::handleCreated()
{
    m_ownResponseMissed.cancel();
    m_state.isActive = true;
    ++m_state.createdCount;
    m_state.isCutOff = m_state.isUserSpeaking; // it was asked for just before they began
    if (!m_state.isCutOff) return;
    m_state.isWanted = true;
    m_actions.cancel();
}

void OpenAIRealtimeResponses::handleDone()
{
    m_state.isActive = m_state.isCutOff = false;
    createIfWanted();
}

void OpenAIRealtimeResponses::handleRefusal(const QString& eventID)
{
    const int before = eventID.startsWith(eventIDPrefix)
        ? eventID.sliced(eventIDPrefix.size()).toInt()
        : m_state.createdCountAtRequest;
    // Any response after the one that was in the way knows what this one was wanted for.
    const bool isServed =
        m_state.createdCount - 1 > before || m_state.createdCountAtRequest > before;
    if (!isServed) request();
}

void OpenAIRealtimeResponses::createIfWanted()
{
    if (!m_state.isWanted || m_state.isActive || m_state.isUserSpeaking) return;
    m_state.isWanted = false;
    m_state.createdCountAtRequest = m_state.createdCount;
    m_actions.create(eventIDPrefix + QString::number(m_state.createdCount));
}
