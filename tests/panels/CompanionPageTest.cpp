#include "app/UserDefaultsKeyCatalog.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "panels/CompanionPageActions.h"
#include "projects/ProjectContext.h"
#include "support/PanelStage.h"

#include <QClipboard>
#include <QGuiApplication>

#include <gmock/gmock.h>

using Status = GeminiLiveSessionStatus;

namespace {

const Json developer = {{"access_token", "token"}, {"refresh_token", "refresh"},
    {"user", {{"id", "dev"}, {"email", "developer@quillfern.example"}}}};

// The companion panel's page without its window.
struct CompanionPageStage : PanelStage {
    using PanelStage::PanelStage;

    Json state() { return post(page, "ready"); }
    Json session() { return state()["session"]; }

    const CompanionPanelServices panel{companionPanelServices()};
    WebPanelPage page{"companion/state",
        [this] { return companionPageState(panel, CompanionPanelPage::Home); }, appearance,
        panelClock};
    const CompanionPageActions actions{page, panel, [this] { asked += "hide"; }};
};

class CompanionPageTest : public testing::Test, protected CompanionPageStage { };

}

TEST_F(CompanionPageTest, TellsWhetherASessionCanStart)
{
    const auto status = [&](Status status) {
        const Json state = companionStatus(status, companion->permissions());
        return fromJson<QString>(state["statusText"]) + "/"
            + fromJson<QString>(state["statusKind"]);
    };
    EXPECT_EQ(status(Status::Disconnected), "Ready/ready");
    EXPECT_EQ(status(Status::Stopping), "Ready/ready");
    EXPECT_EQ(status(Status::Connecting), "Starting Session/live");
    EXPECT_EQ(status(Status::Connected), "Live Session/live");
    EXPECT_EQ(status(Status::failed("No sound")), "Session Error/error");
    permissions.mayWatchKeys = false;
    companion->permissions().refreshPermissions();
    EXPECT_EQ(status(Status::Disconnected), "Shortcuts Off/ready");

    settings.remove(UserDefaultsKeyCatalog::hasScreenContentPermission);
    const CompanionManager fresh(services());
    const auto& permissions = const_cast<CompanionManager&>(fresh).permissions();
    EXPECT_EQ(companionStatus(Status::Disconnected, permissions)["statusKind"], "needsAccess");
}

TEST_F(CompanionPageTest, FollowsASession)
{
    EXPECT_EQ(session()["status"], "disconnected");
    EXPECT_EQ(session()["isListeningActive"], false);
    post(page, "companion/startLiveMode");
    run();
    EXPECT_EQ(asked, QStringList("hide"));
    EXPECT_EQ(session()["status"], "connected");
    EXPECT_EQ(session()["isListeningActive"], true);
    EXPECT_EQ(session()["isAdaptiveBarVisible"], true);
    model().onInputTranscript("How do I begin?");
    run();
    EXPECT_EQ(session()["transcriptEntries"][0]["speaker"], "You");
    EXPECT_EQ(session()["transcriptEntries"][0]["text"], "How do I begin?");

    post(page, "companion/setListeningActive");
    run();
    EXPECT_EQ(session()["isActive"], true);
    EXPECT_EQ(session()["isLivePaused"], true);
    EXPECT_EQ(session()["isListeningActive"], false);
    post(page, "companion/setListeningActive", {{"isActive", 1}});
    run();
    EXPECT_EQ(session()["isListeningActive"], true);
    post(page, "companion/stopSession");
    run();
    EXPECT_EQ(session()["isActive"], false);
    EXPECT_EQ(state()["currentProject"]["hasResumableActivity"], true);
}

TEST_F(CompanionPageTest, SpeaksOfThisSessionOnlyWhileOneRuns)
{
    const auto line = [this] { return session()["sessionContextLoadStatusText"]; };
    EXPECT_EQ(line(), "No session instructions are configured.");
    post(page, "companion/applySessionInstructions", {{"text", "Be brief."}});
    EXPECT_EQ(line(), "This project's next session follows these instructions.");
    post(page, "companion/startLiveMode");
    run();
    EXPECT_EQ(line(), "Using current instructions.");
    post(page, "companion/applySessionInstructions", {{"text", "Take your time."}});
    EXPECT_EQ(line(), "This project's next session follows these instructions.");
}

TEST_F(CompanionPageTest, AskedTwiceForASummaryItWritesOne)
{
    post(page, "companion/startLiveMode");
    run();
    model().onInputTranscript("We set up the editor");
    run();
    companion->bar().summarizeAndEndLiveSession();
    post(page, "companion/summarizeAndStop");
    companion->bar().summarizeAndEndLiveSession();
    run();
    EXPECT_EQ(status(), Status::Stopping);
    EXPECT_EQ(
        shown().liveControl.sessionSummaryState.phase, GeminiLiveSessionSummaryState::Summarizing);
}

TEST(CompanionPage, NamesTheGuideThatTheInstructionsCameFrom)
{
    using Guide = SessionInstructions::Guide;
    const QString text = "Steps\n\n  purpose:  Ship it \nPurpose: Later";
    struct {
        std::optional<Guide> guide;
        QString text;
        Json name, summary, label;
    } const cases[] = {
        {{}, text, nullptr, nullptr, nullptr},
        {Guide{"Blog", " Write ", "blog"}, text, "Blog", "Write", "Guided Project"},
        {Guide{"Blog", " ", "first-session-blog"}, text, "Blog", "Ship it", "Starter"},
        {Guide{"Blog", {}, "blog"}, "Purpose:\nPurpose: Later", "Blog", nullptr, "Guided Project"},
    };
    for (const auto& expected : cases) {
        const Json shown = sessionTemplateState({.text = expected.text, .guide = expected.guide});
        EXPECT_EQ(shown["activeImportedSessionTemplateName"], expected.name);
        EXPECT_EQ(shown["activeImportedSessionTemplateSummary"], expected.summary);
        EXPECT_EQ(shown["activeSessionContextSourceLabel"], expected.label);
    }
}

TEST(CompanionPage, NamesTheVersion)
{
    EXPECT_EQ(appVersionText("1.4.0", "212"), "1.4.0 (212)");
    EXPECT_EQ(appVersionText("2.0", "2.0"), "2.0");
    EXPECT_EQ(appVersionText("2.0", ""), "2.0");
    EXPECT_EQ(appVersionText("", "7"), "Unknown (7)");
}

TEST(CompanionPage, CountsWhatItRemembers)
{
    using Entry = GeminiLiveWorkflowMemoryEntry;
    const Entry unknown{.completedMilestoneIDs = {"long gone"}, .nextStepText = "Go on"};
    const Entry one{.completedMilestoneIDs = {"claude-code-installed", "long gone"}};
    const Entry two{.completedMilestoneIDs = {"remotion-project-created", "first-video-rendered"}};
    EXPECT_EQ(workflowMemoryStatusText({}), "No remembered workflow progress yet");
    EXPECT_EQ(workflowMemoryStatusText({unknown}), "1 workflow with a remembered next step");
    EXPECT_EQ(
        workflowMemoryStatusText({unknown, unknown}), "2 workflows with a remembered next step");
    EXPECT_EQ(workflowMemoryStatusText({one, unknown}),
        "1 workflow milestone remembered on this computer");
    EXPECT_EQ(
        workflowMemoryStatusText({one, two}), "3 workflow milestones remembered on this computer");
}

TEST(CompanionPage, TellsHowFarAnImportIs)
{
    EXPECT_EQ(templateImportState({})["state"], "idle");
    EXPECT_EQ(
        templateImportState(TemplateImportLoading{"blog"})["titleText"], "Loading project...");
    const Json ready =
        templateImportState(SessionInstructionTemplate{.name = "Blog", .summary = "S"});
    EXPECT_EQ(ready["state"], "ready");
    EXPECT_EQ(ready["templateName"], "Blog");
    EXPECT_EQ(ready["detailText"], Json());
    const Json failed = templateImportState(TemplateImportFailure{"No such project"});
    EXPECT_EQ(failed["detailText"], "No such project");
    EXPECT_EQ(failed["templateName"], Json());
}

TEST_F(CompanionPageTest, ShowsTheSelectedProject)
{
    EXPECT_EQ(state()["currentProject"], Json());
    const QUuid step = QUuid::createUuid();
    const auto selection = companion->projects().addProject(
        {.title = "Blog", .sourceType = QuillfernProjectSourceType::Generated},
        {{.id = step,
            .title = "Write",
            .status = QuillfernProjectPlanItemStatus::Active,
            .createdAt = clock.now(),
            .updatedAt = clock.now()}});
    projects().updateProject(
        selection.projectID, [&](QuillfernProject& project) { project.activePlanItemID = step; });
    Json project = state()["currentProject"];
    EXPECT_EQ(project["id"], toJson(selection.projectID));
    EXPECT_EQ(project["sourceLabel"], "Personalized");
    EXPECT_EQ(project["activePlanItemTitle"], "Write");
    EXPECT_EQ(project["planItems"][0]["status"], "active");
    projects().updateProject(selection.projectID,
        [&](QuillfernProject& project) { project.activePlanItemID = QUuid::createUuid(); });
    EXPECT_EQ(state()["currentProject"]["activePlanItemTitle"], Json());

    companion->planning().applyProjectPlanResult(
        ProjectPlanChallenge{.challenge = *ChallengeCurriculumLibrary::record(
                                 ChallengeCurriculumLibrary::templateSlugs()[0], clock.now())},
        "Goal", companion->memory().atWork.place());
    const Json firstStep = toJson(companion->memory().atWork.plan()->tasks[0].labelText);
    EXPECT_EQ(state()["currentProject"]["activePlanItemTitle"], firstStep);
    auto& challenges = companion->memory().challenges;
    challenges.pause(challenges.activeChallenge()->challengeID);
    EXPECT_EQ(state()["currentProject"]["activePlanItemTitle"], firstStep) << "while it rests";
}

TEST_F(CompanionPageTest, ClearsTheInstructionsWithTheGuidedProjectThatTheyCameWith)
{
    const auto own = companion->projects().addProject({.title = "Own"});
    post(page, "companion/applySessionInstructions", {{"text", "Be brief"}});
    EXPECT_EQ(session()["sessionContextText"], "Be brief");
    post(page, "companion/clearSessionInstructions");
    EXPECT_EQ(session()["sessionContextText"], "");
    EXPECT_EQ(projects().selectedProjectID(), own.projectID);

    companion->projects().addProject({.title = "Blog",
        .sourceType = QuillfernProjectSourceType::GuidedTemplate,
        .sourceSlug = "blog",
        .context = withInstructions({}, {.text = "Be kind"})});
    EXPECT_EQ(session()["activeImportedSessionTemplateName"], "Blog");
    post(page, "companion/clearSessionInstructions");
    EXPECT_EQ(session()["sessionContextText"], "");
    EXPECT_EQ(projects().selectedProjectID(), std::nullopt);
}

TEST_F(CompanionPageTest, StoresSettingsThatMakeSense)
{
    struct {
        const char* action;
        Json payload;
        const char* key;
        Json expected;
    } const cases[] = {
        {"setDockIconVisible", {{"isVisible", false}}, "dockIconVisible", false},
        {"setDockIconVisible", {{"isVisible", "false"}}, "dockIconVisible", true},
        {"setAppearanceMode", {{"mode", "vitesseDarkSoft"}}, "appearanceMode", "vitesseDarkSoft"},
        {"setAppearanceMode", {{"mode", "blue"}}, "appearanceMode", "vitesseDarkSoft"},
        {"setDeveloperModeEnabled", {{"isEnabled", true}}, "isDeveloperModeEnabled", false},
        {"setGeminiLiveVoice", {{"voiceName", "Gacrux"}}, "selectedGeminiLiveVoiceName", "Charon"},
        {"setScreenCaptureMode", {{"mode", "showOnlySelectedApplications"}}, "screenCaptureMode",
            "showOnlySelectedApplications"},
        {"setScreenCaptureMode", {{"mode", "HideSelectedApplications"}}, "screenCaptureMode",
            "showOnlySelectedApplications"},
        {"addScreenCaptureApplication", {{"bundleIdentifier", " editor "}}, "selectedApplications",
            {{{"bundleIdentifier", "editor"}, {"displayName", "editor"}}}},
        {"removeScreenCaptureApplication", {{"bundleIdentifier", "editor"}}, "selectedApplications",
            Json::array()},
    };
    for (const auto& expected : cases) {
        EXPECT_EQ(
            post(page, QString("companion/") + expected.action, expected.payload), Json::object());
        EXPECT_EQ(state()["settings"][expected.key], expected.expected)
            << expected.action << expected.payload;
    }
    post(page, "companion/setLanguage", {{"language", "english"}});
    post(page, "companion/setLanguage", {{"language", "klingon"}});
    EXPECT_EQ(session()["responseLanguage"], "english");
}

TEST(CompanionPage, OffersDevelopersMore)
{
    CompanionPageStage stage(developer);
    const auto settings = [&] { return stage.state()["settings"]; };
    EXPECT_EQ(settings()["isDeveloperAccount"], true);
    EXPECT_EQ(settings()["showsDeveloperFacingItems"], false);
    post(stage.page, "companion/setGeminiLiveVoice", {{"voiceName", "Gacrux"}});
    EXPECT_EQ(settings()["selectedGeminiLiveVoiceName"], "Charon");
    post(stage.page, "companion/setDeveloperModeEnabled", {{"isEnabled", true}});
    EXPECT_EQ(settings()["showsDeveloperFacingItems"], true);
    post(stage.page, "companion/setGeminiLiveVoice", {{"voiceName", "Gacrux"}});
    EXPECT_EQ(settings()["selectedGeminiLiveVoiceName"], "Gacrux");
    EXPECT_EQ(settings()["canSelectProvider"], true);
    EXPECT_EQ(settings()["liveProviders"], Json::parse(R"([
        {"value": "gemini", "label": "Gemini Live"},
        {"value": "openai_realtime", "label": "GPT Realtime"}])"));
    post(stage.page, "companion/setProvider", {{"provider", "openai"}});
    EXPECT_EQ(stage.session()["provider"], "gemini");
    post(stage.page, "companion/setProvider", {{"provider", "openai_realtime"}});
    EXPECT_EQ(stage.session()["provider"], "openai_realtime");
    post(stage.page, "companion/copyLoadedSessionContext");
    EXPECT_THAT(QGuiApplication::clipboard()->text().toStdString(), testing::HasSubstr("Provider"));
}

TEST_F(CompanionPageTest, AnswersTheRest)
{
    post(page, "companion/showAdaptiveBar");
    EXPECT_EQ(session()["isAdaptiveBarVisible"], true);
    EXPECT_EQ(asked.takeFirst(), "hide");
    post(page, "companion/checkForUpdates");
    post(page, "companion/quit");
    EXPECT_EQ(asked, QStringList({"updates", "quit"}));
    qputenv("QUILLFERN_WEBSITE_BASE_URL", "https://example.org/below?a=b");
    post(page, "companion/openFeedback");
    qunsetenv("QUILLFERN_WEBSITE_BASE_URL");
    EXPECT_EQ(openedLinks, std::vector<QString>{"https://example.org/feedback"});

    companion->session().workflowMemory().merge(
        {{.completedMilestoneIDs = {"claude-code-installed"}}});
    EXPECT_EQ(state()["settings"]["workflowMemory"]["canClear"], true);
    post(page, "companion/clearWorkflowMemory");
    EXPECT_EQ(state()["settings"]["workflowMemory"]["canClear"], false);

    post(page, "companion/signOut");
    EXPECT_EQ(state()["beta"]["isGoogleSignedIn"], false);
    EXPECT_EQ(state()["settings"]["accountEmail"], "Local development");
    EXPECT_THROW(post(page, "companion/opneFeedback"), WebPanelError);
}
