#include "bar/windows/AdaptiveBarDisplays.h"
#include "bar/windows/AdaptiveBarWindows.h"
#include "panels/OnboardingPanelManager.h"
#include "panels/PanelPlacement.h"
#include "service/Service.h"
#include "support/DesktopInput.h"
#include "support/LiveCompanionStage.h"
#include "support/ShownPanel.h"

#include <QApplication>
#include <QDesktopServices>
#include <QTextBrowser>
#include <QWindow>

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using Step = OnboardingStep;
using Status = GeminiLiveSessionStatus;

namespace {

// Somebody new at a real desktop. The model is a stand-in, and time stands still.
class OnboardingTest : public testing::Test {
protected:
    OnboardingTest()
    {
        qputenv("QUILLFERN_WEBSITE_BASE_URL", address.toString().toUtf8());
        stage.settings.remove("hasCompletedGeminiLiveOnboarding");
        makeProgram();
    }
    ~OnboardingTest() override
    {
        onboarding.reset();
        stage.run(); // the panel's window goes before its engine
    }

    // Starts it anew
    void makeProgram()
    {
        onboarding.reset();
        stage.run();
        auto services = stage.services();
        services.makeBarWindows = [this](AdaptiveBarManager& bar) {
            return std::make_unique<AdaptiveBarWindows>(AdaptiveBarWindow::Services{.manager = bar,
                .engine = engine,
                .appearance = appearance,
                .palette = palette,
                .isScreenLocked = isScreenLocked,
                .clock = stage.clock});
        };
        stage.companion = nullptr;
        stage.companion = std::make_unique<CompanionManager>(services);
        stage.confirmsAtOnce = false;
        onboarding.emplace(PanelServices{.companion = *stage.companion,
                               .account = *stage.account,
                               .engine = engine,
                               .appearance = appearance,
                               .analytics = stage.analytics,
                               .notifications = stage.notifications,
                               .settings = stage.settings,
                               .clock = stage.clock},
            OnboardingPanelManager::Ways{.onCompleted = [this] { ++completed; },
                .quit = [this] { ++quits; },
                .quitAndReopen = [this] { ++relaunched; }});
        stage.run();
    }

    void startCompositor()
    {
        picom.start("picom", {"--config", "/dev/null", "--backend", "xrender"});
        ASSERT_TRUE(waitUntil([&] { return engine.compositor().isRunning(); }));
    }

    Json post(const QString& type, const Json& payload = Json::object())
    {
        Json answer;
        QString failure = "no answer";
        onboarding->page().handleWebPanelAction(
            type, payload, WebPanelCompletion([&](QByteArray json, QString error) {
                if (!json.isEmpty()) answer = parseJson(json);
                failure = error;
            }));
        EXPECT_EQ(failure, "") << qPrintable(type);
        return answer;
    }
    Json state() { return post("ready"); }
    std::string step() { return state()["step"]; }
    Json firstProject() { return state()["firstProject"]; }

    void startFreeform() { post("startOnboardingFirstProject", {{"id", " freeform "}}); }
    void confirmConnection()
    {
        if (stage.openClients > 0) stage.client->confirmation.resolve(true);
    }
    bool isComplete() { return stage.companion->state().hasCompletedOnboarding(); }

    static std::vector<QWidget*> windows()
    {
        std::vector<QWidget*> visible;
        for (QWidget* window : QApplication::topLevelWidgets())
            if (window->isVisible()) visible.push_back(window);
        return visible;
    }
    static QRect panel()
    {
        for (QWidget* window : windows())
            if (auto* panel = dynamic_cast<WebPanelWindow*>(window);
                panel && panel->panelGeometry().width() >= 380)
                return panel->panelGeometry();
        return {};
    }
    static OnboardingSpotlight* spotlight()
    {
        for (QWidget* window : windows())
            if (auto* spotlight = dynamic_cast<OnboardingSpotlight*>(window)) return spotlight;
        return nullptr;
    }
    void expectNothingLeftBehind()
    {
        EXPECT_FALSE(spotlight());
        for (const QWidget* window : windows()) EXPECT_EQ(window->windowOpacity(), 1);
        const bool isLive = stage.companion->session().state().isActive();
        const bool hasBar = stage.shown().position.isVisible;
        EXPECT_TRUE(hasBar || !isLive) << "a session that nobody sees";
        EXPECT_EQ(stage.microphone.isOn, isLive);
    }

    // No page takes part: it would report the height of its contents.
    const Published<bool> isScreenLocked;
    WebPanelEngine engine{"/nowhere", [](const QUrl&) { }};
    Service service{":memory:"};
    const QUrl address{QString("http://127.0.0.1:%1").arg(service.listen(0))};
    const Json ada = service.signIn().newSession("ada@example.org");
    Settings looks;
    QuillfernAppearanceSettings appearance{looks};
    const QuillfernPalette palette{looks};
    LiveCompanionStage stage{ada, address};
    int completed = 0;
    int quits = 0;
    int relaunched = 0;
    std::optional<OnboardingPanelManager> onboarding;
    Process picom;
};

TEST_F(OnboardingTest, LeadsThroughItsSteps)
{
    EXPECT_EQ(step(), "promise") << "somebody is signed in, though no panel is open";
    EXPECT_TRUE(stage.companion->isStarted());
    onboarding->show();
    post("moveForward");
    EXPECT_EQ(step(), "role");
    post("moveForward");
    EXPECT_EQ(step(), "role") << "none is chosen";

    const auto submit = [&](const char* role, const QString& detail) {
        post("submitOnboardingRole", {{"roleId", role}, {"otherDetail", toJson(detail)}});
        return state()["userRole"];
    };
    EXPECT_EQ(submit("Design", "")["selectedRoleId"], Json());
    EXPECT_EQ(submit("other", " \n")["selectedRoleId"], Json());
    EXPECT_EQ(
        submit(" design ", "ignored"), Json({{"selectedRoleId", "design"}, {"otherDetail", ""}}));
    EXPECT_EQ(step(), "screenAccess");
    EXPECT_EQ(submit("other", "Gardener")["selectedRoleId"], "design") << "not on another page";
    post("moveBack");
    EXPECT_EQ(submit("other", " " + QString(200, 'x'))["otherDetail"], std::string(160, 'x'));
    post("moveForward");
    post("moveForward");
    EXPECT_EQ(step(), "firstSession");
    post("moveForward");
    post("startQuickSession");
    stage.run();
    EXPECT_EQ(step(), "firstSession");
    EXPECT_TRUE(onboarding->isVisible());

    post("betaSignOut");
    stage.run();
    EXPECT_EQ(step(), "signIn");
    post("moveForward");
    EXPECT_EQ(step(), "signIn");
    post("quit");
    EXPECT_EQ(quits, 1);
    stage.signIn(ada);
    EXPECT_EQ(step(), "promise");
    EXPECT_EQ(state()["userRole"], Json({{"selectedRoleId", nullptr}, {"otherDetail", ""}}))
        << "the next user is somebody else";
    post("quitAndReopen");
    EXPECT_EQ(relaunched, 1);
}

TEST_F(OnboardingTest, TheBarThatComesWithASignInStaysBelow)
{
    stage.settings.set("hasCompletedGeminiLiveOnboarding", true);
    makeProgram();
    const QRect screen = QGuiApplication::primaryScreen()->geometry();
    stage.companion->liveMode().showAdaptiveBar(screenBelow(screen, connectedBarScreens()));
    stage.companion->signOut();
    stage.run();
    onboarding->show();
    ASSERT_TRUE(waitUntil([&] { return QApplication::topLevelAt(screen.center()); }));
    const QWidget* const panel = QApplication::topLevelAt(screen.center());

    stage.signIn(ada);
    ASSERT_TRUE(stage.shown().position.isVisible);
    ASSERT_TRUE(waitUntil([&] {
        return std::ranges::all_of(
            windows(), [](QWidget* window) { return window->windowHandle()->isExposed(); });
    }));
    EXPECT_TRUE(waitUntil([&] { return QApplication::topLevelAt(screen.center()) == panel; }));
}

TEST_F(OnboardingTest, WhoHasLostTheirSignInIsBackAtOnce)
{
    stage.settings.set("hasCompletedGeminiLiveOnboarding", true);
    makeProgram();
    for (const bool isLost : {true, false}) {
        const auto reason = isLost ? std::optional<QString>("It has ended") : std::nullopt;
        stage.account->signOut(reason, BetaAccessManager::Email::Keep);
        stage.run();
        onboarding->show();
        stage.signIn(ada);
        stage.run();
        EXPECT_EQ(onboarding->isVisible(), !isLost);
    }
}

// As after an automatic login
TEST_F(OnboardingTest, WhoSignsInWhileTheirKeyringIsLockedIsBackAtOnce)
{
    stage.settings.set("hasCompletedGeminiLiveOnboarding", true);
    const QString own = fromJson<QString>(ada["user"]["id"]);
    for (const auto& [lastUserID, isBack] :
        {std::pair(own, true), {"somebody-else", false}, {"", false}}) {
        stage.account->signOut(std::nullopt, BetaAccessManager::Email::Keep);
        stage.run();
        stage.settings.set("betaAccessUserID", lastUserID);
        makeProgram();
        onboarding->show();
        stage.signIn(ada);
        stage.run();
        EXPECT_EQ(onboarding->isVisible(), !isBack) << qPrintable(lastUserID);
    }
}

TEST_F(OnboardingTest, JumpsAsideForTheBrowserWhereMotionIsReduced)
{
    post("betaSignOut");
    stage.run();
    onboarding->show();
    const QByteArray flags = qgetenv("QTWEBENGINE_CHROMIUM_FLAGS");
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags + " --force-prefers-reduced-motion");
    post("startSignIn");
    stage.run();
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags);
    EXPECT_EQ(panel().right(), screenUnderPointer().right() - 24);
}

TEST_F(OnboardingTest, LeavesTheMiddleToTheKeyringUntilTheSignInIsSaved)
{
    post("betaSignOut");
    stage.run();
    stage.account->signInWithGoogle();
    onboarding->show(); // as the browser's link does
    const QRect screen = screenUnderPointer();
    EXPECT_EQ(panel().right(), screen.right() - 24);

    stage.signIn(ada);
    stage.run(1s);
    EXPECT_EQ(step(), "promise");
    EXPECT_EQ(panel().center().x(), screen.center().x());
}

TEST_F(OnboardingTest, NamesTheTalkKeyThatIsInUse)
{
    using enum GeminiLiveShortcutModifier;
    EXPECT_EQ(state()["talkKeys"], Json::array({"option", "shift"}));
    stage.companion->shortcuts().setHoldShortcut({{Control, Command}});
    EXPECT_EQ(state()["talkKeys"], Json::array({"control", "command"}));
}

TEST_F(OnboardingTest, AsksForWhatIsMissing)
{
    stage.settings.remove("hasScreenContentPermission");
    stage.settings.remove("example.quillfern.hasPreviouslyConfirmedScreenRecordingPermission");
    stage.permissions.mayWatchKeys = false;
    makeProgram();
    onboarding->show(Step::FirstSession);
    startFreeform();
    EXPECT_EQ(step(), "screenAccess");
    const QRect before = panel();
    post("requestPermission", {{"kind", "screenContent"}}); // asks nobody, so the panel stays

    EXPECT_EQ(state()["permissions"]["isRequestingScreenContent"], true);
    stage.run(1s);
    EXPECT_EQ(state()["permissions"]["screenContent"], true);
    EXPECT_EQ(panel().center(), before.center());
    post("resize", {{"height", 500.2}});
    stage.run(1s);
    EXPECT_EQ(panel().height(), 501);
    EXPECT_EQ(panel().bottom(), before.bottom());

    startFreeform();
    post("moveForward");
    EXPECT_EQ(step(), "microphone");
    EXPECT_EQ(state()["canMoveForward"], false);
    stage.permissions.mayWatchKeys = true;
    stage.run(1s);
    EXPECT_EQ(state()["canMoveForward"], true);
}

TEST_F(OnboardingTest, AStepIsOutOfSightUntilThePanelHasItsSize)
{
    onboarding->show(Step::Microphone);
    const QWebEngineView& view = shownPanel("onboarding").host().webView();
    state(); // the page is there
    post("moveForward");
    stage.run(100ms);
    EXPECT_NE(view.y(), 0);
    EXPECT_EQ(panel().width(), 380) << "it changes once, when its height is known";
    post("resize", {{"height", 500}});
    EXPECT_EQ(panel().size(), QSize(560, 500));
    EXPECT_NE(view.y(), 0);
    post("contentReady", {{"version", 2}});
    EXPECT_TRUE(waitUntil([&] { return view.y() == 0; }));

    post("moveBack"); // to a step that is only narrower
    stage.run(100ms);
    post("contentReady", {{"version", 3}});
    EXPECT_EQ(panel().size(), QSize(380, 500));
    EXPECT_NE(view.y(), 0);
}

TEST_F(OnboardingTest, EndsInASpotlightTheFirstTime)
{
    startCompositor();
    onboarding->show(Step::Home);
    EXPECT_EQ(step(), "firstSession");
    startFreeform();
    startFreeform(); // a double click
    stage.run(100ms);
    ASSERT_TRUE(spotlight());
    EXPECT_TRUE(onboarding->isVisible());
    stage.run(200ms);
    EXPECT_FALSE(onboarding->isVisible());
    EXPECT_TRUE(stage.shown().position.isVisible);
    EXPECT_EQ(stage.status(), Status::Disconnected);
    stage.run(300ms);
    EXPECT_EQ(stage.status(), Status::Connecting);
    EXPECT_EQ(spotlight()->windowOpacity(), 1);
    stage.run(10s);
    EXPECT_FALSE(isComplete());

    confirmConnection();
    stage.run(210ms);
    EXPECT_TRUE(isComplete());
    EXPECT_FALSE(stage.settings.flag("hasShownOnboardingAdaptivePanelReveal"));
    stage.run(200ms);
    EXPECT_NE(stage.shown().content.mode, AdaptiveBarMode::Minimized);
    EXPECT_TRUE(stage.settings.flag("hasShownOnboardingAdaptivePanelReveal"));
    stage.run(300ms);
    expectNothingLeftBehind();
    EXPECT_EQ(stage.status(), Status::Connected);
    EXPECT_EQ(stage.projects().projects().size(), 1);
    EXPECT_EQ(completed, 0);

    // Whoever comes here again has seen the bar.
    stage.companion->stopSession();
    stage.run();
    onboarding->show(Step::FirstSession);
    stage.confirmsAtOnce = true;
    startFreeform();
    stage.run(50ms);
    EXPECT_FALSE(onboarding->isVisible());
    EXPECT_EQ(stage.status(), Status::Connected);
    expectNothingLeftBehind();
}

TEST_F(OnboardingTest, LetsClicksThroughTheSpotlight)
{
    startCompositor();
    struct : QWidget {
        void mousePressEvent(QMouseEvent*) override { ++clicks; }
        int clicks = 0;
    } other;
    other.setGeometry(0, 0, 1280, 800);
    other.setStyleSheet("background: white");
    other.show();
    const QPoint place(200, 100);
    ASSERT_TRUE(waitForColor(place, "white"));
    clickAt(place);
    EXPECT_TRUE(waitUntil([&] { return other.clicks == 1; }));

    onboarding->show(Step::FirstSession);
    startFreeform();
    stage.run(1s);
    EXPECT_TRUE(waitUntil([&] { return colorAt(place).lightness() < 110; }));
    // The window manager takes a moment to hear that the spotlight lets clicks through.
    EXPECT_TRUE(waitUntil([&] {
        clickAt(place);
        return other.clicks > 1;
    }));

    picom.terminate();
    EXPECT_TRUE(waitForColor(place, "white")) << "no black wall";
    post("close");
    stage.run();
    EXPECT_TRUE(waitUntil([&] { return windows().size() == 1; }));
    other.clicks = 0;
    clickAt(other.geometry().center());
    EXPECT_TRUE(waitUntil([&] { return other.clicks == 1; }));
}

TEST_F(OnboardingTest, TellsWhyASessionDidNotStart)
{
    stage.settings.set("hasShownOnboardingAdaptivePanelReveal", true);
    onboarding->show(Step::FirstSession);
    startFreeform();
    stage.run();
    EXPECT_TRUE(firstProject()["startingSessionID"] == "freeform");
    stage.client->confirmation.fail(QuillfernLiveClientError(" <b>No</b> & never "));
    stage.run();
    EXPECT_FALSE(QApplication::activeModalWidget()) << "the page says it";
    EXPECT_EQ(firstProject()["errorMessage"], "<b>No</b> & never");
    EXPECT_EQ(firstProject()["startingSessionID"], Json());
    EXPECT_FALSE(isComplete());

    startFreeform();
    stage.run(18s);
    EXPECT_EQ(firstProject()["errorMessage"],
        "Live took too long to start. Check your connection and try again.");

    stage.companion->liveMode().startLiveMode();
    stage.run();
    startFreeform();
    EXPECT_EQ(firstProject()["errorMessage"],
        "End the current Live session, then start your first project.");
    stage.run();
    EXPECT_TRUE(stage.companion->session().state().isActive()) << "it is left alone";
}

TEST_F(OnboardingTest, PreparesAGuidedProject)
{
    stage.settings.set("hasShownOnboardingAdaptivePanelReveal", true);
    onboarding->show(Step::FirstSession);
    const auto start = [&](const char* id) { post("startOnboardingFirstProject", {{"id", id}}); };
    start("nonsense");
    EXPECT_EQ(firstProject()["errorMessage"], "Choose a first project and try again.");
    EXPECT_EQ(firstProject()["selectedSessionID"], Json());

    service.http().addRule({.path = "/projects/claude-code-mac-setup.json", .status = 503});
    start("claude-code-mac-setup");
    ASSERT_TRUE(stage.runUntil([&] { return !state()["isStartingFirstProject"]; }));
    EXPECT_EQ(
        firstProject()["errorMessage"], "Quillfern could not load this guided project. Try again.");

    // Stopped while it loads
    for (const auto& stop : std::initializer_list<std::function<void()>>{
             [&] { post("close"); }, [&] { post("moveBack"); }}) {
        start("claude-code-mac-setup");
        stage.run();
        EXPECT_TRUE(state()["isStartingFirstProject"]);
        stop();
        stage.run();
        EXPECT_FALSE(state()["isStartingFirstProject"]);
        EXPECT_EQ(firstProject()["selectedSessionID"], "claude-code-mac-setup");
        onboarding->show(Step::FirstSession);
    }

    start("claude-code-mac-setup");
    ASSERT_TRUE(stage.runUntil([&] { return stage.status() == Status::Connecting; }));
    EXPECT_EQ(stage.projects().selectedProject()->sourceSlug, "claude-code-mac-setup");
    confirmConnection();
    stage.run();
    EXPECT_TRUE(isComplete());
    EXPECT_FALSE(onboarding->isVisible());
    EXPECT_EQ(stage.projects().projects().size(), 1);
}

TEST_F(OnboardingTest, EndsWithTheTemplates)
{
    QTextBrowser browser;
    QDesktopServices::setUrlHandler("http", &browser, "setSource");
    onboarding->show(Step::Promise);
    post("browseTemplates");
    stage.run();
    EXPECT_FALSE(isComplete());
    onboarding->show(Step::FirstSession);
    post("startOnboardingFirstProject", {{"id", "claude-code-mac-setup"}});
    post("browseTemplates");
    stage.run(1s);
    QDesktopServices::unsetUrlHandler("http");
    EXPECT_EQ(browser.source().path(), "/projects");
    EXPECT_EQ(firstProject()["selectedSessionID"], Json());
    EXPECT_TRUE(isComplete());
    EXPECT_FALSE(onboarding->isVisible());
    expectNothingLeftBehind();
    EXPECT_TRUE(stage.projects().projects().empty());
}

TEST_F(OnboardingTest, StoppedAnywhereItLeavesNothingBehindAndWorksAgain)
{
    const struct {
        const char* name;
        std::function<void()> happen;
    } interruptions[] = {
        {"close", [&] { post("close"); }},
        {"sign out", [&] { stage.companion->signOut(); }},
        {"lost connection",
            [&] {
                if (stage.openClients == 0) return;
                const QuillfernLiveClientError error("<b>Connection</b> lost");
                if (stage.status() == Status::Connecting)
                    stage.client->confirmation.fail(error);
                else
                    stage.model().onError(error);
            }},
        {"no answer", [&] { stage.run(19s); }},
        {"second start", [&] { onboarding->show(Step::FirstSession); }},
        {"session ended from the bar", [&] { stage.companion->stopSession(); }},
    };
    const struct {
        std::chrono::milliseconds time;
        bool isConnected;
    } moments[] = {{0ms, false}, {150ms, false}, {400ms, false}, {700ms, false}, {5s, false},
        {700ms, true}, {1000ms, true}};

    for (const bool isComposed : {false, true}) {
        if (isComposed) startCompositor();
        for (const auto& [name, happen] : interruptions) {
            for (const auto& [time, isConnected] : moments) {
                SCOPED_TRACE(QString("%1 after %2 ms%3%4")
                        .arg(name)
                        .arg(time.count())
                        .arg(isConnected ? ", connected" : "", isComposed ? ", composed" : "")
                        .toStdString());
                stage.settings.remove("hasShownOnboardingAdaptivePanelReveal");
                stage.confirmsAtOnce = isConnected;
                onboarding->show(Step::FirstSession);
                startFreeform();
                stage.run(time);
                happen();
                stage.run(20s);
                expectNothingLeftBehind();
                if (!isConnected) EXPECT_FALSE(stage.shown().position.isVisible);

                if (!stage.account->isGoogleSignedIn()) {
                    EXPECT_EQ(step(), "signIn");
                    stage.signIn(ada);
                }
                stage.companion->stopSession();
                stage.companion->guidedProjects().hideAdaptiveBarForOnboarding();
                stage.run();
                stage.confirmsAtOnce = true;
                onboarding->show(Step::FirstSession);
                startFreeform();
                stage.run(2s);
                EXPECT_EQ(stage.status(), Status::Connected);
                EXPECT_FALSE(onboarding->isVisible());
                expectNothingLeftBehind();
                stage.companion->stopSession();
                stage.companion->guidedProjects().hideAdaptiveBarForOnboarding();
                stage.run();
                if (HasFailure()) return;
            }
        }
    }
}

}
