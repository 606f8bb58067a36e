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
class PrintedGuide : public GeminiQuillfernOverlayManager {
public:
    void resetState() override { m_card = std::nullopt; }
    void hideTranscriptPanel() override { }
    void hideActionPanel() override { m_card = std::nullopt; }
    void updateSharedScreen(const std::optional<SharedScreen>&) override { }
    void updateInteractionPhase(GeminiLiveInteractionPhase, TranscriptPanel) override { }
    void updateTranscriptEntries(const std::vector<GeminiLiveTranscriptEntry>&) override { }
    void apply(const GeminiQuillfernDirective& directive) override
    {
        QStringList lines;
        for (const auto* text : {&directive.titleText, &directive.bodyText, &directive.linkURLText,
                 &directive.copyableText})
            if (*text) lines << **text;
        m_card = directive.shouldHidePanel ? std::nullopt : std::optional(lines.join('\n'));
        print("[card] " + m_card.value_or("none"));
    }
    std::optional<QString> actionCardSummaryText() const override { return m_card; }

private:
    std::optional<QString> m_card;
};

class PrintedPlan : public GeminiLiveTodoOverlayManager {
public:
    void hide() override { m_plan = std::nullopt; }
    void updateSharedScreen(const std::optional<SharedScreen>&) override { }
    void apply(const GeminiLiveTodoPlanDirective& directive) override
    {
        m_plan = directive.plan;
        print("[plan] " + (m_plan ? m_plan->summaryText() : QString("none")));
    }
    std::optional<GeminiLiveTodoPlan> currentPlan() const override { return m_plan; }

private:
    std::optional<GeminiLiveTodoPlan> m_plan;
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
    const GeminiScreenAnalysisClient screenAnalysis(backend);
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
    PrintedGuide guide;
    PrintedPlan plan;

    LiveSessionManager session(
        {.makeClient =
                [&providers](QuillfernLiveProvider which, QuillfernLiveClientSetup setup) {
                    return providers.makeClient(which, std::move(setup));
                },
            .summarize =
                [&summaries](auto request, auto token, std::stop_token stop) {
                    return summaries.summarize(request, token, stop);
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
        {guide, plan});

    session.supabaseAccessTokenProvider = accessToken;
    TaskSlot reading;
    session.onDeepScreenAnalysisRequested =
        [&](const GeminiLiveDeepScreenAnalysisRequest& request) {
            reading.start([&, request](std::stop_token stop) -> Task<> {
                const ScreenQuestion question{.text = request.analysisPromptText(),
                    .imageData = *session.latestScreenAnalysisJPEGFrameData(),
                    .responseLanguage = session.resolvedResponseLanguage(),
                    .isModelDelegated = true};
                try {
                    const auto token = co_await account.validAccessToken(stop);
                    const auto result = co_await screenAnalysis.analyze(question, token, stop);
                    print("[screen] " + result.answerText);
                    session.finishDelegatedScreenAnalysis(request.id);
                    session.sendDelegatedScreenAnalysisResult(request.questionText, result, true);
                } catch (const std::exception& error) {
                    session.finishDelegatedScreenAnalysis(request.id);
                    session.sendDelegatedScreenAnalysisStatus(failureText(error));
                }
            });
        };
    session.onAdaptiveBarQuickActionsDirective = [](const auto& directive) {
        QStringList labels;
        for (const auto& action : directive.actions)
            labels << action.labelText + " (" + nameOf(action.id) + ")";
        print("[chips] " + labels.join(", "));
    };
    session.onSessionHistoryEntry = [](const GeminiLiveSessionHistoryEntry& entry) {
        print("[history] " + entry.endReason);
        if (entry.summary) print(entry.summary->displayText());
    };
    const LiveSessionState& state = session.state();
    const Observation observations[] = {state.status.observeChanges([](const auto& status) {
                                            print("[status] " + status.titleText());
                                        }),
        state.interactionPhase.observeChanges(
            [last = GeminiLiveInteractionPhase::Idle](auto phase) mutable {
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
