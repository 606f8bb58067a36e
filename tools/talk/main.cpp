#include "SoundFileEngine.h"

#include "account/BetaAccessManager.h"
#include "account/KeychainSupabaseAuthTokenStore.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "backend/GeminiScreenAnalysisClient.h"
#include "base/Failure.h"
#include "live/inputs/audio/GeminiLiveAudioPlaybackEngine.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "live/inputs/audio/QuillfernLiveVoiceProcessingAudioEngine.h"
#include "live/inputs/screen/CurrentApplicationContextProvider.h"
#include "live/inputs/screen/GeminiScreenShareStreamer.h"
#include "live/providers/LiveProviders.h"
#include "live/session/LiveContextDebugSnapshot.h"
#include "live/session/LiveSessionManager.h"
#include "platform/Links.h"

#include <QCommandLineParser>
#include <QGuiApplication>
#include <QSocketNotifier>

#include <cstdio>
#include <iostream>

namespace {

void print(const QString& line)
{
    std::printf("%s\n", qPrintable(line));
    std::fflush(stdout);
}

// Prints what the session would show.
class PrintedDisplay : public LiveSessionDisplay {
public:
    void apply(const GeminiQuillfernDirective& directive) override
    {
        QStringList lines;
        for (const auto* text : {&directive.titleText, &directive.bodyText, &directive.linkURLText,
                 &directive.copyableText})
            if (*text) lines << **text;
        m_card = directive.shouldHidePanel ? std::nullopt : std::optional(lines.join('\n'));
        print("[card] " + m_card.value_or("none"));
    }
    void apply(const GeminiLiveTodoPlanDirective& directive) override
    {
        m_plan = directive.plan ? std::optional(directive.plan->summaryText()) : std::nullopt;
        print("[plan] " + m_plan.value_or("none"));
    }
    void apply(const GeminiLiveAdaptiveBarQuickActionsDirective& directive) override
    {
        QStringList labels;
        for (const auto& action : directive.actions)
            labels << action.labelText + " (" + nameOf(action.id) + ")";
        print("[chips] " + labels.join(", "));
    }
    std::optional<QString> cardText() const override { return m_card; }
    std::optional<QString> planText() const override { return m_plan; }
    void clear() { m_card = m_plan = std::nullopt; }

private:
    std::optional<QString> m_card;
    std::optional<QString> m_plan;
};

// Reads the screen for the model, and prints what came of a session.
class PrintingCompanion : public LiveSessionCompanion {
public:
    PrintingCompanion(BetaAccessManager& account, const Backend& backend)
        : m_account(account)
        , m_screenAnalysis(backend)
    {
    }
    void setSession(LiveSessionManager& session) { m_session = &session; }

    std::optional<QString> userProfileText() const override { return std::nullopt; }
    std::optional<QString> workingContextText() const override { return std::nullopt; }
    bool begin(const GeminiLiveDeepScreenAnalysisRequest& request) override
    {
        m_reading.start([this, request](std::stop_token stop) { return read(request, stop); });
        return true;
    }
    bool begin(const GeminiLiveDeepThinkingRequest&) override { return false; }
    void onUsageEvent(const QString&, const Json&) override { }
    void onLatencyMetric(const QuillfernLiveLatencyMetric&) override { }
    void onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry) override
    {
        print("[history] " + entry.endReason);
        if (entry.summary) print(entry.summary->displayText());
    }
    void onWorkflowMemoryEntriesChanged(const std::vector<GeminiLiveWorkflowMemoryEntry>&) override
    {
    }
    void onUserProfileFacts(const std::vector<UserProfileFact>&, UserProfileProvenance) override { }

private:
    Task<> read(GeminiLiveDeepScreenAnalysisRequest request, std::stop_token stop)
    {
        try {
            const ScreenQuestion question{.text = request.analysisPromptText(),
                .imageData = m_session->latestScreenAnalysisJPEGFrameData().value(),
                .responseLanguage = m_session->resolvedResponseLanguage(),
                .isModelDelegated = true};
            const auto token = co_await m_account.validAccessToken(stop);
            const auto result = co_await m_screenAnalysis.analyze(question, token, stop);
            print("[screen] " + result.answerText);
            m_session->finishDelegatedScreenAnalysis(request.id);
            m_session->sendDelegatedScreenAnalysisResult(request.questionText, result, true);
        } catch (const std::exception& error) {
            m_session->finishDelegatedScreenAnalysis(request.id);
            m_session->sendDelegatedScreenAnalysisStatus(failureText(error));
        }
    }

    BetaAccessManager& m_account;
    const GeminiScreenAnalysisClient m_screenAnalysis;
    LiveSessionManager* m_session = nullptr;
    TaskSlot m_reading;
};

// Where there is no display, or none is to be shown.
class NoScreen : public LiveScreen {
public:
    Task<> start(Listener&, std::stop_token) override { co_return; }
    void stop() override { }
    void requestFrame() override { }
    std::optional<SharedScreen> selectedScreen() const override { return std::nullopt; }
    std::optional<QSize> selectedCapturePixelSize() const override { return std::nullopt; }
};

Task<GeminiLiveSessionSummary> summarize(const WorkingSessionSummaryClient& client,
    BetaAccessManager& account, WorkingSessionSummaryRequest request, std::stop_token stop)
{
    const auto accessToken = co_await account.validAccessToken(stop);
    co_return co_await client.summarize(std::move(request), accessToken, stop);
}

const char help[] = R"(A line is a typed prompt. Commands:
/talk       press or release the talk key; pause or go on when hands-free
/next       what's next?          /card       the next card
/chip ID    a chip, such as explain or giveOptions
/end        end with a summary    /stop       end at once      /start   begin anew
/reconnect  force a reconnect     /report     what a new session is set up with
/quit)";

}

int main(int argc, char** argv)
{
    QGuiApplication application(argc, argv);
    QCommandLineParser parser;
    parser.setApplicationDescription("Holds a live session from the terminal.");
    parser.addHelpOption();
    const QCommandLineOption provider("provider", "gemini or openai_realtime.", "name", "gemini");
    const QCommandLineOption pushToTalk("push-to-talk", "Speak while the talk key is held.");
    const QCommandLineOption sound(
        "sound", "Speak this WAV file instead of the microphone.", "file");
    const QCommandLineOption noScreen("no-screen", "Show the model no screen.");
    parser.addOptions({provider, pushToTalk, sound, noScreen});
    parser.process(application);

    const auto environment = QProcessEnvironment::systemEnvironment();
    const Configuration configuration;
    SystemClock clock;
    HttpClient http;
    Settings stored(configuration.settingsPath()); // for who is signed in
    Settings settings; // a tool's choices aren't kept
    settings.set(UserDefaultsKeyCatalog::geminiLiveListeningMode,
        parser.isSet(pushToTalk) ? GeminiLiveListeningMode::PushToTalk
                                 : GeminiLiveListeningMode::HandsFree);
    const QuillfernClientContext context(settings, configuration);
    QuillfernAnalytics analytics(context, http); // never configured: sends nothing
    BetaAccessManager account(AccountConfiguration(environment, configuration), stored, http, clock,
        analytics, makeDefaultTokenStore(environment, configuration), openInBrowser);
    const auto accessToken = [&account](
                                 std::stop_token stop) { return account.validAccessToken(stop); };

    const Backend backend{apiBaseURL(environment, configuration), http, context};
    LiveProviders providers({backend, accessToken}, settings, clock);
    const WorkingSessionSummaryClient summaries(backend);
    ChallengeMilestoneManager challenges(clock);

    Notifications notifications;
    const InstalledApplications installed;
    const RunningApplications running(installed);
    const ScreenCaptureApplicationVisibilitySettings visibility(
        settings, notifications, installed, running.applications);
    const Permissions permissions;
    CurrentApplicationContextProvider frontApplication(visibility, installed, permissions);
    const GeminiLiveSessionSounds sounds(settings);

    QuillfernLiveVoiceProcessingAudioEngine devices;
    std::optional<SoundFileEngine> soundFile;
    try {
        if (parser.isSet(sound)) soundFile.emplace(parser.value(sound), devices);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    LiveAudioEngine& engine = soundFile ? static_cast<LiveAudioEngine&>(*soundFile) : devices;
    GeminiLiveMicrophoneStreamer microphone(engine);
    GeminiLiveAudioPlaybackEngine playback(engine);
    GeminiScreenShareStreamer realScreen(
        GeminiLiveScreenQualityConfiguration::fromEnvironment(), visibility, installed);
    NoScreen hiddenScreen;
    PrintedDisplay display;
    PrintingCompanion companion(account, backend);

    LiveSessionManager session(
        {.makeClient =
                [&providers](QuillfernLiveProvider which, QuillfernLiveClientSetup setup) {
                    return providers.makeClient(which, std::move(setup));
                },
            .summarize =
                [&](auto request, std::stop_token stop) {
                    return summarize(summaries, account, request, stop);
                },
            .challenges = challenges,
            .clientContext = context,
            .settings = settings,
            .clock = clock},
        {.microphone = microphone,
            .playback = playback,
            .screen = parser.isSet(noScreen) ? static_cast<LiveScreen&>(hiddenScreen) : realScreen,
            .sounds = sounds,
            .currentApplicationContextText =
                [&](const auto& screen) {
                    return frontApplication.currentApplicationContextText(screen);
                },
            .screenVisibilityNote = [&] { return visibility.screenVisibilityNote(); },
            .preferredLanguages = [] { return QLocale().uiLanguages(); }},
        display, companion);

    companion.setSession(session);
    const LiveSessionState& state = session.state();
    const Observation observations[] = {state.status.observeChanges([](const auto& status) {
                                            print("[status] " + status.titleText());
                                        }),
        state.interactionPhase.observeChanges(
            [&display, last = GeminiLiveInteractionPhase::Idle](auto phase) mutable {
                if (phase == GeminiLiveInteractionPhase::Idle) display.clear();
                if (std::exchange(last, phase) != phase) print("[phase] " + titleText(phase));
            }),
        state.lastErrorMessage.observeChanges([](const auto& message) {
            if (message) print("[message] " + *message);
        }),
        // Each entry once, when it is complete.
        state.inFlightTranscriptEntryID.observeChanges(
            [&state, printed = qint64(0)](std::optional<qint64> inFlight) mutable {
                for (const auto& entry : state.fullSessionTranscript().entries()) {
                    if (entry.id <= printed || entry.id == inFlight) continue;
                    printed = entry.id;
                    print(transcriptText({entry}));
                }
                if (state.fullSessionTranscript().isEmpty()) printed = 0;
            })};

    if (parser.value(provider) == nameOf(QuillfernLiveProvider::OpenAIRealtime)) {
        session.setCanSelectOpenAIRealtimeProvider(true);
        session.selectLiveProvider(QuillfernLiveProvider::OpenAIRealtime);
    }
    session.start();
    print(help);

    QSocketNotifier input(0, QSocketNotifier::Read);
    QObject::connect(&input, &QSocketNotifier::activated, [&] {
        std::string text;
        if (!std::getline(std::cin, text)) return QCoreApplication::quit();
        const QString line = QString::fromStdString(text).trimmed();
        const QString command = line.section(' ', 0, 0);
        if (command == "/talk")
            session.setLivePaused(
                parser.isSet(pushToTalk) ? !state.isMicrophoneMuted() : !state.isLivePaused());
        else if (command == "/next")
            session.requests().requestNextStep();
        else if (command == "/card")
            session.requests().requestNextCard();
        else if (command == "/chip") {
            if (const auto id =
                    valueNamed<GeminiLiveAdaptiveBarQuickActionID>(line.section(' ', 1)))
                session.requests().sendAdaptiveBarQuickAction(*id, labelText(*id));
        } else if (command == "/end")
            session.endSessionWithSummary();
        else if (command == "/stop")
            session.stop();
        else if (command == "/start")
            session.start();
        else if (command == "/reconnect")
            session.debugForceReconnect("terminal");
        else if (command == "/report")
            print(liveContextDebugSnapshot(session, settings).text());
        else if (command == "/quit")
            QCoreApplication::quit();
        else if (command.startsWith('/'))
            print(help);
        else if (!line.isEmpty() && !session.requests().sendTypedPrompt(line))
            print("Not sent: the session isn't connected.");
    });
    const int result = QGuiApplication::exec();
    session.stop();
    return result;
}
