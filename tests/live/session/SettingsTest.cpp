#include "SessionTest.h"

namespace {

using Workflow = GeminiLiveSessionWorkflowID;

struct SettingsTest : testing::Test {
    LiveSessionSettings make()
    {
        return LiveSessionSettings(state.emplace(), settings, [] { return QStringList(); },
            {.restart = [] {}, .recordUserActivity = [] {}});
    }

    Settings settings;
    std::optional<LiveSessionState> state;
};

TEST_F(SettingsTest, SessionInstructionsOutlastTheProgram)
{
    make().applySessionContext(" Record a video ", Workflow::WeeklyProductVideo,
        {.name = " Video ", .summary = " ", .slug = "video-1", .launchID = "run.1"});
    EXPECT_EQ(state->sessionContextSourceTemplateLaunchID(), std::nullopt) << "no full stop in it";

    make();
    EXPECT_EQ(state->sessionContextText(), " Record a video ");
    EXPECT_EQ(state->sessionContextWorkflowID(), Workflow::WeeklyProductVideo);
    EXPECT_EQ(state->sessionContextSourceTemplateName(), "Video");
    EXPECT_EQ(state->sessionContextSourceTemplateSummary(), std::nullopt);
    EXPECT_EQ(state->sessionContextSourceTemplateSlug(), "video-1");
    EXPECT_EQ(state->sessionContextLoadStatusText(),
        "Session instructions are configured but have not been applied to this working session "
        "yet.");

    make().applySessionContext(
        "Text", {}, {.name = "Video", .summary = "Sum", .slug = "Video", .launchID = "run"});
    for (const auto* part :
        {&state->sessionContextSourceTemplateName, &state->sessionContextSourceTemplateSummary,
            &state->sessionContextSourceTemplateSlug, &state->sessionContextSourceTemplateLaunchID})
        EXPECT_EQ((*part)(), std::nullopt) << "no template without a valid slug";
}

TEST_F(SettingsTest, StoredChoicesAreCheckedWhenRead)
{
    settings.set("geminiLiveSessionContextText", QString(12001, 'x'));
    settings.set("geminiLiveSessionWorkflowID", "unknown");
    settings.set("geminiLiveSessionSourceTemplateName", "No slug");
    settings.set("geminiLiveListeningMode", "PushToTalk");
    settings.set("geminiResponseLanguagePreference", "french");
    settings.set("quillfernLiveProvider", "openai_realtime");
    auto choices = make();
    EXPECT_EQ(settings.text("geminiLiveSessionContextText").size(), 12000);
    EXPECT_EQ(state->sessionContextWorkflowID(), std::nullopt);
    EXPECT_EQ(state->sessionContextSourceTemplateName(), std::nullopt);
    EXPECT_FALSE(settings.contains("geminiLiveSessionSourceTemplateName"));
    EXPECT_EQ(state->listeningMode(), GeminiLiveListeningMode::HandsFree);
    EXPECT_EQ(state->responseLanguagePreference(), GeminiResponseLanguagePreference::Automatic);

    EXPECT_EQ(state->liveProvider(), Provider::Gemini) << "not allowed yet";
    choices.setCanSelectOpenAIRealtimeProvider(true);
    EXPECT_EQ(state->liveProvider(), Provider::OpenAIRealtime);
    choices.setCanSelectOpenAIRealtimeProvider(false);
    EXPECT_EQ(state->liveProvider(), Provider::Gemini);
    EXPECT_EQ(settings.text("quillfernLiveProvider"), "openai_realtime");
}

TEST_F(SessionTest, InstructionsChangedWhileConnectingAreNotInUse)
{
    const QString changed = "Session instructions changed after they were applied; apply them "
                            "again to update this working session.";
    const auto& statusText = session->state().sessionContextLoadStatusText;
    session->settings().applySessionContext("Old");
    confirmsAtOnce = false;
    session->start();
    run();
    session->settings().applySessionContext("New");
    client->confirmation.resolve(true);
    run();
    EXPECT_EQ(statusText(), changed);

    loseConnection();
    run(3s);
    session->settings().applySessionContext("Newer");
    client->confirmation.resolve(true);
    run();
    EXPECT_TRUE(client->setup.sessionContextText.startsWith("New\n"));
    EXPECT_EQ(statusText(), changed);
    session->settings().applySessionContext("New");
    EXPECT_EQ(statusText(), "Using current instructions.");
}

}
