#pragma once

#include "support/LiveSessionStage.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace std::chrono_literals;
using Status = GeminiLiveSessionStatus;
using Phase = GeminiLiveInteractionPhase;
using Provider = QuillfernLiveProvider;

// A hum, as loud as a voice.
inline QByteArray voice(std::chrono::milliseconds length)
{
    std::vector<qint16> samples(std::size_t(length.count() * 16));
    for (std::size_t at = 0; at < samples.size(); ++at)
        samples[at] = qint16(3000 * std::sin(double(at) / 16000 * 200 * 2 * M_PI));
    return {reinterpret_cast<const char*>(samples.data()), qsizetype(samples.size() * 2)};
}

class SessionTest : public testing::Test, protected LiveSessionStage {
protected:
    explicit SessionTest(const char* listeningMode = "handsFree") : LiveSessionStage(listeningMode)
    {
    }

    void goLive()
    {
        session->start();
        run();
        ASSERT_EQ(status(), Status::Connected);
        client->texts.clear();
        client->log.clear();
    }
    // Nothing of a stopped session may go on.
    void expectAllClosed() const
    {
        EXPECT_EQ(openClients, 0);
        EXPECT_FALSE(microphone.isOn);
        EXPECT_FALSE(screen.isOn);
        EXPECT_EQ(playback.listener, nullptr);
        EXPECT_EQ(playback.queued, 0);
    }

    std::vector<GeminiLiveSessionHistoryEntry>& history = companion.history;
    QStringList& usage = companion.usage;
    Json& lastUsage = companion.lastUsage;
};

class PushToTalkTest : public SessionTest {
protected:
    PushToTalkTest() : SessionTest("pushToTalk") { }
};
