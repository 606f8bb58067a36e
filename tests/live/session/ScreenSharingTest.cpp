#include "SessionTest.h"

#include <random>

namespace {

class ScreenSharingTest : public SessionTest {
protected:
    using SessionTest::SessionTest;

    bool hasTalkKey() const
    {
        return session->state().listeningMode() == GeminiLiveListeningMode::PushToTalk;
    }
    void change()
    {
        screen.picture = "picture " + QByteArray::number(++m_changes);
        if (screen.listener) screen.listener->onJPEGFrame(screen.picture);
    }
    void speak(const std::function<void()>& meanwhile = [] { })
    {
        if (hasTalkKey()) {
            session->setMicrophoneMuted(false);
            microphone.listener->onAudioActivityStart();
        }
        microphone.listener->onAudioData(voice(200ms));
        meanwhile();
        microphone.listener->onAudioData(voice(200ms));
        if (hasTalkKey()) {
            microphone.listener->onAudioActivityEnd();
            session->setMicrophoneMuted(true);
        }
    }
    void answer()
    {
        modelSays("Well", 100ms);
        model().onModelTurnComplete();
        playback.listener->onPlaybackActivityChanged(false);
        run(1s); // of echo
    }
    QByteArray lastSeen() const { return client->frames.value(client->frames.size() - 1); }

private:
    int m_changes = 0;
};

class ScreenSharingWithTalkKeyTest : public ScreenSharingTest {
protected:
    ScreenSharingWithTalkKeyTest() : ScreenSharingTest("pushToTalk") { }
};

TEST_F(ScreenSharingTest, AnHourBesideAFilmTakesFewPictures)
{
    goLive();
    for (int second = 0; second < 3600; ++second) {
        change();
        if (second % 60 == 0) {
            speak();
            userSays("What is this?");
            answer();
        }
        run(1s);
    }
    EXPECT_GT(client->frames.size(), 60 * 2);
    EXPECT_LT(client->frames.size(), 60 * 4);
    EXPECT_EQ(session->state().sentVideoFrameCount(), client->frames.size());
}

TEST_F(ScreenSharingTest, WhatWasNotCapturedYetIsLookedFor)
{
    goLive();
    userSays("Hello");
    screen.picture = "done a moment ago";
    speak();
    EXPECT_EQ(lastSeen(), screen.picture);
    screen.picture = "and this, too";
    session->requests().sendTypedPrompt("What is next?");
    EXPECT_EQ(lastSeen(), screen.picture);
}

TEST_F(ScreenSharingTest, GPTsClientHasAlwaysTheNewestOne)
{
    session->settings().setCanSelectProvider(true);
    session->settings().selectLiveProvider(Provider::OpenAIRealtime);
    goLive();
    for (int second = 0; second < 3; ++second) {
        change();
        EXPECT_EQ(lastSeen(), screen.picture);
    }
}

TEST_F(ScreenSharingWithTalkKeyTest, APictureWaitsUntilTheKeyIsHeld)
{
    goLive();
    userSays("Hello"); // or it is invited to speak
    change();
    run(10min);
    EXPECT_EQ(lastSeen(), "jpeg");
    session->setMicrophoneMuted(false);
    EXPECT_EQ(lastSeen(), screen.picture);
}

// Whatever happened: when the model begins to answer, its newest picture shows the screen as it was
// at the question.
template <typename Test>
class AnyScreenSharingTest : public Test {
protected:
    void playAtRandom(int deeds)
    {
        std::mt19937 random(20261231);
        const auto chance = [&random](int outOf) { return int(random() % unsigned(outOf)) == 0; };
        const auto maybeChange = [&] {
            if (chance(2)) this->change();
        };
        LiveSessionManager& session = *this->session;
        const std::vector<std::pair<const char*, std::function<void()>>> questions{
            {"spoken", [&] { this->speak(maybeChange); }},
            {"typed", [&] { session.requests().sendTypedPrompt("What is this?"); }},
            {"a chip",
                [&] {
                    session.requests().sendAdaptiveBarQuickAction(
                        GeminiLiveAdaptiveBarQuickActionID::Explain, "Explain");
                }},
            {"a result", [&] { session.deepThinking().sendResult("It is done"); }},
            {"spoken while the connection is lost", [&] {
                 this->loseConnection();
                 maybeChange();
                 this->speak(maybeChange);
                 this->run(4s);
             }}};
        const std::vector<std::function<void()>> events{[&] { this->change(); },
            [&] { this->change(); }, [&] { this->run(std::chrono::seconds(random() % 50)); },
            [&] {
                session.shareScreen(1 + random() % 3);
                this->run();
                this->change();
            },
            [&] { this->screen.listener->onVisibilityChanged(); },
            [&] {
                session.setScreenLocked(true);
                maybeChange();
                session.setScreenLocked(false);
            },
            [&] {
                if (this->hasTalkKey()) return;
                session.setLivePaused(true);
                maybeChange();
                session.setLivePaused(false);
            }};
        this->goLive();
        for (int deed = 0; deed < deeds; ++deed) {
            events[random() % events.size()]();
            if (!chance(3)) continue;
            const auto& [kind, ask] = questions[random() % questions.size()];
            ask();
            const QByteArray atQuestion = this->screen.picture;
            maybeChange(); // while the model thinks
            ASSERT_EQ(this->lastSeen(), atQuestion) << kind << ", deed " << deed;
            this->answer();
            this->run(1min); // the connection is stable again
            ASSERT_EQ(this->status(), Status::Connected) << "deed " << deed;
        }
    }
};

using AnyHandsFreeTest = AnyScreenSharingTest<ScreenSharingTest>;
using AnyTalkKeyTest = AnyScreenSharingTest<ScreenSharingWithTalkKeyTest>;

TEST_F(AnyHandsFreeTest, TheModelAnswersAboutTheScreenOfTheQuestion) { playAtRandom(1000); }
TEST_F(AnyTalkKeyTest, TheModelAnswersAboutTheScreenOfTheQuestion) { playAtRandom(1000); }

TEST_F(ScreenSharingTest, TheLastQuestionOfASessionBringsIt)
{
    goLive();
    userSays("Hello");
    change();
    session->endSessionWithSummary();
    EXPECT_EQ(lastSeen(), screen.picture);
}

}
