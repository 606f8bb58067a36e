#include "SessionTest.h"
#include "live/providers/LiveProviders.h"
#include "live/session/LiveContextDebugSnapshot.h"

namespace {

TEST_F(SessionTest, ReportTellsWhatANewSessionIsGiven)
{
    session->setupText().oneTimeOpeningPrefix = "First this.";
    HttpClient http;
    LiveProviders providers({{QUrl(), http, clientContext}, {}}, settings, clock);
    const auto makeClient = [&providers](auto provider, auto setup) {
        return providers.makeClient(provider, setup);
    };
    session->settings().setCanSelectProvider(true);
    for (const Provider provider : {Provider::Gemini, Provider::OpenAIRealtime}) {
        session->settings().selectLiveProvider(provider);
        const auto report = liveContextDebugSnapshot(*session, makeClient);
        EXPECT_TRUE(report.systemInstructionText.contains("First this."));
        EXPECT_TRUE(report.toolsText.contains(" tools available\n\n"));
        EXPECT_TRUE(report.toolsText.contains("update_live_todo_plan\n  "));
        const QString text = report.text();
        EXPECT_TRUE(text.startsWith("Live setup debug\nProvider: " + modelTitleText(provider)
            + "\nModel: " + resolvedModelName(provider)
            + "\nStatus: disconnected\nListening mode: hands-free\nActivity detection: "
              "server-automatic\nResponse language: English\n"));
        EXPECT_TRUE(
            text.contains("\n\nSetup context source:\nFirst this.\n\nSetup payload sent on a "
                          "new connection:\n{"));
    }
    EXPECT_TRUE(session->setupText().oneTimeOpeningPrefix) << "not spent";
    EXPECT_EQ(LiveContextDebugSnapshot::toolsTextFrom(Json::object()),
        "No tools are declared for the current provider.");
}

}
