#include "PrintedDisplay.h"
#include "SoundFileEngine.h"
#include "TalkCompanion.h"
#include "TypedLines.h"

#include "account/BetaAccessManager.h"
#include "account/KeychainSupabaseAuthTokenStore.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "base/Failure.h"
#include "live/inputs/audio/GeminiLiveAudioPlaybackEngine.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "live/inputs/audio/QuillfernLiveVoiceProcessingAudioEngine.h"
#include "live/inputs/screen/CurrentApplicationContextProvider.h"
#include "live/inputs/screen/GeminiScreenShareStreamer.h"
#include "live/providers/LiveProviders.h"
#include "live/session/LiveContextDebugSnapshot.h"
#include "live/session/LiveSessionManager.h"
#include "overlays/LiveOverlays.h"
#include "platform/Links.h"

#include <QApplication>
#include <QCommandLineParser>

namespace {

// Where there is no display, or none is to be shown.
class NoScreen : public LiveScreen {
public:
    void preferScreen(std::optional<quint32>) override { }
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
    WebPanelEngine::prepare();
    QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    QCommandLineParser parser;
    parser.setApplicationDescription("Holds a live session from the terminal.");
    parser.addHelpOption();
    const QCommandLineOption provider("provider", "gemini or openai_realtime.", "name");
    const QCommandLineOption pushToTalk("push-to-talk", "Speak while the talk key is held.");
    const QCommandLineOption sound(
        "sound", "Speak this WAV file instead of the microphone.", "file");
    const QCommandLineOption noScreen("no-screen", "Show the model no screen.");
    const QCommandLineOption overlays("overlays", "Show the session in overlays.");
    parser.addOptions({provider, pushToTalk, sound, noScreen, overlays});
    parser.process(application);

    const auto environment = QProcessEnvironment::systemEnvironment();
    const Configuration configuration;
    SystemClock clock;
    HttpClient http;
    Settings stored(configuration.settingsPath()); // for who is signed in, and what is hidden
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
        stored, notifications, installed, running.applications);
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
    const ScreenSnapshotProvider snapshots(visibility, installed, clock);
    PrintedDisplay printedDisplay;
    const QuillfernAppearanceSettings appearance(stored);
    WebPanelEngine pages(PAGES, openInBrowser);
    std::optional<LiveOverlays> shownOverlays;
    if (parser.isSet(overlays)) shownOverlays.emplace(pages, appearance, clock);
    LiveSessionDisplay* display = &printedDisplay;
    if (shownOverlays) display = &*shownOverlays;
    TalkCompanion companion(account, backend, snapshots, *display);

    const auto makeClient = [&providers](
                                QuillfernLiveProvider which, QuillfernLiveClientSetup setup) {
        return providers.makeClient(which, std::move(setup));
    };
    LiveSessionManager session({.makeClient = makeClient,
                                   .summarize =
                                       [&](auto request, std::stop_token stop) {
                                           return summarize(summaries, account, request, stop);
                                       },
                                   .challenges = challenges,
                                   .clientContext = context,
                                   .settings = settings,
                                   .clock = clock,
                                   .standardProvider = standardProvider()},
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
        *display, companion);

    companion.setSession(session);
    const LiveSessionState& state = session.state();
    const Observation observations[] = {state.status.observeChanges([](const auto& status) {
                                            print("[status] " + status.titleText());
                                        }),
        state.interactionPhase.observeChanges(
            [&printedDisplay, last = GeminiLiveInteractionPhase::Idle](auto phase) mutable {
                if (phase == GeminiLiveInteractionPhase::Idle) printedDisplay.clear();
                if (std::exchange(last, phase) != phase) print("[phase] " + titleText(phase));
            }),
        state.lastErrorMessage.observeChanges([](const auto& message) {
            if (message) print("[message] " + *message);
        }),
        // Each entry once, when it is complete.
        state.inFlightTranscriptEntryID.observeChanges(
            [&state, printed = std::set<qint64>()](std::optional<qint64> inFlight) mutable {
                for (const auto& entry : state.fullSessionTranscript().entries()) {
                    if (entry.id == inFlight || !printed.insert(entry.id).second) continue;
                    print(transcriptText({entry}));
                }
                if (state.fullSessionTranscript().isEmpty()) printed.clear();
            })};

    if (const auto chosen = valueNamed<QuillfernLiveProvider>(parser.value(provider));
        chosen && chosen != state.liveProvider()) {
        session.settings().setCanSelectProvider(true);
        session.settings().selectLiveProvider(*chosen);
    }

    if (shownOverlays) shownOverlays->follow(state);
    session.start();
    print(help);

    const auto obey = [&](const QString& line) {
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
            print(liveContextDebugSnapshot(session, makeClient).text());
        else if (command == "/quit")
            QCoreApplication::quit();
        else if (command.startsWith('/'))
            print(help);
        else if (!line.isEmpty() && !session.requests().sendTypedPrompt(line))
            print("Not sent: the session isn't connected.");
    };
    const TypedLines input(0, [&](const std::optional<QString>& line) {
        if (!line) return QCoreApplication::quit();
        obey(line->trimmed());
    });
    const int result = QApplication::exec();
    session.stop();
    return result;
}
