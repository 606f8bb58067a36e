#include "CompanionAppDelegate.h"
#include "LaunchArguments.h"
#include "StartNotices.h"
#include "app/QuillfernIcon.h"
#include "app/WebUILocale.h"
#include "platform/Display.h"
#include "platform/EndSignals.h"
#include "platform/LoginItem.h"
#include "webpanel/WebPanelEngine.h"

#include <QApplication>
#include <QLoggingCategory>
#include <QSessionManager>

#include <unistd.h>

enum class End { Quit, Reopen };

// The result of a start with --hand-over, which never becomes the running program itself.
constexpr int nobodyRuns = 3;

// At each start Chromium tells a page about itself, and some warnings say that there is no OpenGL,
// which is as WebPanelEngine wants it, or Vulkan.
static void leaveOutChatter()
{
    QLoggingCategory::setFilterRules("qt.webenginecontext*=false");
    static const auto chatter = {"neither GLX nor EGL are enabled", "No suitable graphics backend",
        "QRhiGles2: Failed to create", "Vulkan instance", "Unable to detect GPU vendor"};
    static QtMessageHandler print;
    print = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext& context,
                                       const QString& text) {
        if (std::ranges::none_of(chatter, [&](const char* part) { return text.contains(part); }))
            print(type, context, text);
    });
}

// Everything is closed when it returns.
static std::pair<int, End> run(int argc, char** argv)
{
    // Who came from Wayland may still have that one in the profile.
    qputenv("QT_QPA_PLATFORM", "xcb");
    const QStringList arguments(argv, argv + argc);
    const bool isTestRun = isRunningUnderTests(QProcessEnvironment::systemEnvironment(), arguments);
    const LaunchRequest request = launchRequest(arguments.mid(1));
    const Configuration configuration;

    SingleInstance instance(configuration.identifier, configuration.dataFolder());
    if (!isTestRun) {
        const SingleInstance::Outcome outcome = instance.start(request);
        if (outcome == SingleInstance::Outcome::HandedOver) return {0, End::Quit};
        if (outcome == SingleInstance::Outcome::IsFirst && arguments.contains("--hand-over"))
            return {nobodyRuns, End::Quit};
        if (outcome == SingleInstance::Outcome::NoAnswer) {
            qWarning("⚠️ quillfern: It is running already, but doesn't answer");
            return {1, End::Quit};
        }
        if (const auto problem = displayProblem()) {
            qWarning("⚠️ quillfern: %s", qPrintable(problem->text));
            if (problem->kind != DisplayProblem::Kind::NoDisplay)
                showDisplayNotice(argc, argv, problem->kind, configuration, instance,
                    arguments.contains(LoginItem::argument) ? NoticeForm::Notification
                                                            : NoticeForm::Window);
            return {1, End::Quit};
        }
    }

    // With several screens Qt would else take no notice of the desktop's panels.
    qputenv("QT_RELY_ON_NET_WORKAREA_ATOM", "1");
    WebPanelEngine::prepare();
    leaveOutChatter();
    QApplication application(argc, argv);
    const std::unique_ptr<StringTable> texts = programTexts(preferredWebUILocale());
    QCoreApplication::installTranslator(texts.get());
    QApplication::setWindowIcon(quillfernIcon());
    QApplication::setDesktopFileName(configuration.identifier);
    QApplication::setQuitOnLastWindowClosed(false);
    // The login item starts the program in the next session, so the session manager needn't.
    QObject::connect(&application, &QGuiApplication::saveStateRequest,
        [](QSessionManager& session) { session.setRestartHint(QSessionManager::RestartNever); });
    // When the display goes away Qt leaves by exit() from the middle of the main loop. What that
    // would destroy is still in use.
    std::atexit([] {
        if (qApp) _exit(0);
    });

    std::optional<CompanionAppDelegate> delegate;
    const EndSignals endSignals([&delegate] {
        if (delegate)
            delegate->quit();
        else
            QCoreApplication::exit();
    });
    if (!isTestRun) {
        if (Settings::isDamaged(configuration.settingsPath())
            && !showSettingsNotice(configuration, instance))
            return {0, End::Quit};
        delegate.emplace(configuration, instance).finishLaunching(request);
    }
    const int result = QApplication::exec();
    return {result, delegate && delegate->isReopening() ? End::Reopen : End::Quit};
}

int main(int argc, char** argv)
{
    const auto [result, end] = run(argc, argv);
    if (end == End::Reopen) {
        // The same process goes on, for whoever has started it waits for its end.
        char* const arguments[] = {argv[0], nullptr};
        execvp(argv[0], arguments);
        qWarning("⚠️ quillfern: Could not start again");
    }
    return result;
}
