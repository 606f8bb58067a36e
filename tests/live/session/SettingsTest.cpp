#include "SessionTest.h"

namespace {

struct SettingsTest : testing::Test {
    LiveSessionSettings make(Provider standard = Provider::Gemini)
    {
        return LiveSessionSettings(state.emplace(), companion, settings, standard,
            [] { return QStringList(); }, {.restart = [] {}, .recordUserActivity = [] {}});
    }

    Settings settings;
    FakeCompanion companion;
    std::optional<LiveSessionState> state;
};

TEST_F(SettingsTest, StoredChoicesAreCheckedWhenRead)
{
    settings.set("geminiLiveListeningMode", "PushToTalk");
    settings.set("geminiResponseLanguagePreference", "french");
    settings.set("quillfernLiveProvider", "openai_realtime");
    auto choices = make();
    EXPECT_EQ(state->listeningMode(), GeminiLiveListeningMode::HandsFree);
    EXPECT_EQ(state->responseLanguagePreference(), GeminiResponseLanguagePreference::Automatic);

    EXPECT_EQ(state->liveProvider(), Provider::Gemini) << "not allowed yet";
    choices.setCanSelectProvider(true);
    EXPECT_EQ(state->liveProvider(), Provider::OpenAIRealtime);
    choices.setCanSelectProvider(false);
    EXPECT_EQ(state->liveProvider(), Provider::Gemini);
    EXPECT_EQ(settings.text("quillfernLiveProvider"), "openai_realtime");
}

TEST_F(SettingsTest, ProviderOfTheOnlyKeyNeedsNoPermission)
{
    auto choices = make(Provider::OpenAIRealtime);
    EXPECT_EQ(state->liveProvider(), Provider::OpenAIRealtime);
    for (const bool canSelect : {true, false}) {
        choices.setCanSelectProvider(canSelect);
        EXPECT_EQ(state->liveProvider(), Provider::OpenAIRealtime);
    }
}

TEST_F(SessionTest, InstructionsChangedWhileConnectingAreNotInUse)
{
    const QString changed = "Session instructions changed after they were applied; apply them "
                            "again to update this working session.";
    const auto statusText = [&] { return session->settings().instructionsStatusText(); };
    instruct("Old");
    confirmsAtOnce = false;
    session->start();
    run();
    instruct("New");
    client->confirmation.resolve(true);
    run();
    EXPECT_EQ(statusText(), changed);

    loseConnection();
    run(3s);
    instruct("Newer");
    client->confirmation.resolve(true);
    run();
    EXPECT_TRUE(client->setup.sessionContextText.startsWith("New\n"));
    EXPECT_EQ(statusText(), changed);
    instruct("New");
    EXPECT_EQ(statusText(), "Using current instructions.");
}

}
