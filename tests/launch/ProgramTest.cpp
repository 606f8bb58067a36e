#include "app/Configuration.h"
#include "platform/SingleInstance.h"
#include "support/PrivateDisplay.h"
#include "support/RunTask.h"

#include <QDir>
#include <QFileInfo>
#include <QTemporaryDir>

#include <csignal>
#include <gmock/gmock.h>

// These tests run the real program, in a home folder of its own.
namespace {

const QString identifier = Configuration().identifier;

class Program : public testing::Test {
protected:
    Program()
    {
        const QString home = m_home.path();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const char* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "QUILLFERN_AGENT_TEST",
                 "QUILLFERN_ANALYTICS_TOKEN", "SESSION_MANAGER"})
            environment.remove(name);
        environment.insert("HOME", home);
        environment.insert("XDG_RUNTIME_DIR", home);
        if (geteuid() == 0) environment.insert("QTWEBENGINE_DISABLE_SANDBOX", "1");
        environment.insert("ASAN_OPTIONS", "detect_leaks=0"); // the desktop's libraries do
        program.setProcessEnvironment(environment);
        program.setProcessChannelMode(QProcess::MergedChannels);
        qputenv("XDG_RUNTIME_DIR", home.toUtf8());
    }

    ~Program() override
    {
        if (program.state() == QProcess::NotRunning) return;
        program.kill();
        program.waitForFinished();
    }

    QString outputUntil(const QString& text)
    {
        QString output;
        EXPECT_TRUE(waitUntil([&] {
            output += QString::fromUtf8(program.readAll());
            return output.contains(text) || program.state() == QProcess::NotRunning;
        }));
        EXPECT_TRUE(output.contains(text)) << qPrintable(output);
        return output;
    }

    void startOn(const QByteArray& display)
    {
        QProcessEnvironment environment = program.processEnvironment();
        environment.insert("DISPLAY", display);
        program.setProcessEnvironment(environment);
        program.start(PROGRAM, QStringList());
    }
    // Once it is there. Keys go to no window by its number, or one would stay pressed when it
    // closes.
    void atNotice(const QStringList& deed = {})
    {
        QProcess hand;
        hand.start("xdotool",
            QStringList{"search", "--sync", "--onlyvisible", "--name", "^Quillfern$"} + deed);
        EXPECT_TRUE(hand.waitForFinished(10000));
    }
    void closeNotice() { atNotice({"windowfocus", "--sync", "key", "--window", "0", "Return"}); }

    void expectCleanEnd()
    {
        EXPECT_TRUE(program.waitForFinished(10000));
        EXPECT_EQ(program.exitStatus(), QProcess::NormalExit);
        EXPECT_EQ(program.exitCode(), 0);
    }

    // A program or file in the home folder
    void write(const char* name, const QByteArray& text) const
    {
        QFile file(m_home.filePath(name));
        QDir().mkpath(QFileInfo(file).path());
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
        file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    // The script of a project in the home folder, with programs of "bin" before all others
    void startProject(const QStringList& arguments)
    {
        const QString start = m_home.filePath("project/scripts/start");
        QDir().mkpath(QFileInfo(start).path());
        ASSERT_TRUE(QFile::exists(start) || QFile::copy(SCRIPTS "/start", start));
        QProcessEnvironment environment = program.processEnvironment();
        environment.insert("PATH", m_home.filePath("bin") + ':' + qEnvironmentVariable("PATH"));
        program.setProcessEnvironment(environment);
        program.start(start, arguments);
    }

    QString dataFolder() const { return m_home.filePath(".local/share/quillfern"); }
    QString loginItem() const
    {
        return m_home.filePath(".config/autostart/" + identifier + ".desktop");
    }

    // As companies name it
    QTemporaryDir m_home{QDir::tempPath() + "/ada@corp.example-XXXXXX"};
    QProcess program;
};

TEST_F(Program, StartsTakesLinksAndEndsWhenAsked)
{
    program.start(PROGRAM, {"quillfern://projects/first"});
    const QString output =
        outputUntil("Registered as login item").remove("Sandboxing disabled by user.\n"); // root
    EXPECT_THAT(output.toStdString(),
        testing::StartsWith("🎯 quillfern: Starting...\n🎯 quillfern: Version "));
    EXPECT_TRUE(QFileInfo::exists(loginItem()));

    const QUrl link("quillfern://projects/second");
    EXPECT_EQ(
        SingleInstance(identifier, dataFolder()).start(link), SingleInstance::Outcome::HandedOver);
    ASSERT_EQ(program.state(), QProcess::Running);
    kill(pid_t(program.processId()), SIGINT);
    expectCleanEnd();
}

TEST_F(Program, FurtherStartHandsItsLinkOver)
{
    SingleInstance running(identifier, dataFolder());
    ASSERT_EQ(running.start(std::nullopt), SingleInstance::Outcome::IsFirst);
    std::vector<LaunchRequest> received;
    running.listen([&](const LaunchRequest& request) { received.push_back(request); });
    const QString link = "quillfern://auth/callback?code=a%26b";
    // The user may be logged in twice, at the screen and from afar.
    const QTemporaryDir otherSession;
    for (const QString& runtimeFolder : {m_home.path(), otherSession.path()}) {
        QProcessEnvironment environment = program.processEnvironment();
        environment.insert("XDG_RUNTIME_DIR", runtimeFolder);
        program.setProcessEnvironment(environment);
        program.start(PROGRAM, {link});
        ASSERT_TRUE(waitUntil([&] { return program.state() == QProcess::NotRunning; }));
        EXPECT_EQ(program.exitCode(), 0);
        EXPECT_EQ(program.readAll(), "");
        EXPECT_EQ(std::exchange(received, {}), std::vector<LaunchRequest>{QUrl(link)});
    }
}

TEST_F(Program, OnlyHandsOverWhenAskedTo)
{
    program.start(PROGRAM, {"--hand-over", "quillfern://projects/first"});
    EXPECT_TRUE(program.waitForFinished(10000));
    EXPECT_EQ(program.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(program.exitCode(), 3);
    EXPECT_EQ(program.readAll(), "");
}

TEST_F(Program, EndsWithItsDisplay)
{
    {
        const PrivateDisplay display;
        startOn(qgetenv("DISPLAY"));
        outputUntil("Registered as login item");
    }
    expectCleanEnd();
}

TEST_F(Program, SaysInOneLineWhichDisplayItNeeds)
{
    const auto expectLine = [this](const char* display, const char* text, auto&& closeNotice) {
        startOn(display);
        closeNotice();
        EXPECT_TRUE(program.waitForFinished(10000));
        EXPECT_EQ(program.exitStatus(), QProcess::NormalExit);
        EXPECT_EQ(program.exitCode(), 1);
        const QByteArray output = program.readAll();
        EXPECT_EQ(output.count('\n'), 1);
        EXPECT_THAT(output.toStdString(), testing::HasSubstr(text));
    };
    expectLine("", "There is no X11 display.", [] { });

    const PrivateDisplay display;
    QProcess tool;
    tool.start("xrandr", {"--setmonitor", "XWAYLAND0", "1280/300x800/200+0+0", "screen"});
    ASSERT_TRUE(tool.waitForFinished() && tool.exitCode() == 0);
    expectLine(qgetenv("DISPLAY"), "This is a Wayland session", [this] { closeNotice(); });

    const PrivateDisplay farAway(
        PrivateDisplay::WindowManager::None, "1280x800x24", {"-extension", "Composite"});
    expectLine(qgetenv("DISPLAY"), "This display lacks the extension", [this] { closeNotice(); });
}

TEST_F(Program, StartsWithTheSettingsOfAWaylandSession)
{
    QProcessEnvironment environment = program.processEnvironment();
    environment.insert("QT_QPA_PLATFORM", "wayland");
    program.setProcessEnvironment(environment);
    program.start(PROGRAM, QStringList());
    outputUntil("Registered as login item");
}

TEST_F(Program, StartsOnlyAfterItsNoticeOfDamagedSettings)
{
    QFile settings(m_home.filePath(".config/quillfern/settings.json"));
    QDir().mkpath(QFileInfo(settings).path());
    ASSERT_TRUE(settings.open(QIODevice::WriteOnly));
    settings.write(R"({"geminiLiveListeningMode": "pushToTalk",})");
    settings.close();

    const PrivateDisplay display;
    startOn(qgetenv("DISPLAY"));
    atNotice();
    program.terminate(); // as a logout does, before anybody has read it
    expectCleanEnd();
    startOn(qgetenv("DISPLAY"));
    atNotice({"windowfocus", "--sync", "key", "--window", "0", "Escape"}); // to mend them
    expectCleanEnd();
    startOn(qgetenv("DISPLAY"));
    atNotice();
    EXPECT_FALSE(program.waitForReadyRead(500)) << program.readAll().data();
    closeNotice();
    outputUntil("The settings file was damaged");
    outputUntil("Registered as login item");
}

TEST_F(Program, TestRunTouchesNothing)
{
    QProcessEnvironment environment = program.processEnvironment();
    environment.insert("QUILLFERN_AGENT_TEST", "1");
    program.setProcessEnvironment(environment);
    program.start(PROGRAM, QStringList());
    // It says nothing, but is up once it handles signals.
    EXPECT_TRUE(waitUntil([&] {
        QFile status(QString("/proc/%1/status").arg(program.processId()));
        if (!status.open(QIODevice::ReadOnly)) return false;
        const QString text = QString::fromUtf8(status.readAll());
        const quint64 caught =
            text.section("SigCgt:", 1).section('\n', 0, 0).trimmed().toULongLong(nullptr, 16);
        return (caught & (1U << (SIGTERM - 1))) != 0;
    }));
    program.terminate();
    expectCleanEnd();
    EXPECT_EQ(program.readAll(), "");
    EXPECT_FALSE(QFileInfo::exists(loginItem()));
}

TEST_F(Program, IsInstalledAsTheHandlerOfItsLinks)
{
    // Its start at login leads to where it was before.
    QFile login(loginItem());
    QDir().mkpath(QFileInfo(login).path());
    ASSERT_TRUE(login.open(QIODevice::WriteOnly));
    login.write("[Desktop Entry]\nExec=\"/old place/quillfern\" --at-login\nHidden=true\n");
    login.close();

    program.start(SCRIPTS "/install-desktop-entry", {PROGRAM});
    expectCleanEnd();
    EXPECT_EQ(program.readAll(), "");

    const QString entry = m_home.filePath(".local/share/applications/" + identifier + ".desktop");
    program.start("desktop-file-validate", {entry});
    expectCleanEnd();
    EXPECT_EQ(program.readAll(), "");

    program.start("xdg-mime", {"query", "default", "x-scheme-handler/" + Configuration().name});
    expectCleanEnd();
    EXPECT_EQ(program.readAll().trimmed(), identifier.toUtf8() + ".desktop");

    ASSERT_TRUE(login.open(QIODevice::ReadOnly));
    EXPECT_EQ(login.readAll(),
        "[Desktop Entry]\nExec=\"" + QFileInfo(PROGRAM).canonicalFilePath().toUtf8()
            + "\" --at-login\nHidden=true\n");
}

TEST_F(Program, SaysHowToComeBackAfterAnUpgradeOfDebian)
{
    write("project/run", "");
    write("project/build/debian", "11");
    write("bin/busctl", R"(#!/bin/sh
# Like the real one it takes what begins with "-" for an option, wherever it stands before "--".
for argument; do
    case $argument in
        --) break ;;
        --user) ;;
        -*) echo "busctl: invalid option $argument"; exit 1 ;;
    esac
done
echo "told: $*"
)");
    startProject({"--at-login"});
    const QString command = "Run " + QFileInfo(m_home.filePath("project/run")).canonicalFilePath();
    const QString output = outputUntil("told: ");
    EXPECT_EQ(output.count(command), 2) << qPrintable(output);
    EXPECT_TRUE(waitUntil([&] { return program.state() == QProcess::NotRunning; }));
    EXPECT_EQ(program.exitCode(), 1);
}

TEST_F(Program, TellsTheSessionsBusOfADisplayThatItDoesNotKnow)
{
    write("project/build/debian", QSysInfo::productVersion().toUtf8());
    write("project/build/dev/src/launch/quillfern", "#!/bin/sh\nexit 3\n"); // none runs yet
    write("project/scripts/with-service", "#!/bin/sh\necho started\n");
    write("bin/dbus-update-activation-environment", "#!/bin/sh\necho \"told: $*\"\n");
    QProcessEnvironment environment = program.processEnvironment();
    environment.insert("DISPLAY", ":7");
    program.setProcessEnvironment(environment);
    const char* const told = "told: --systemd DISPLAY XAUTHORITY\nstarted\n";
    for (const auto& [manager, output] : {std::pair("exit 1", told), {"echo LANG=C", told},
             {"echo DISPLAY=:7", told}, {"echo DISPLAY=:0", "started\n"}}) {
        write("bin/systemctl", QByteArray("#!/bin/sh\n") + manager + "\n");
        startProject({});
        expectCleanEnd();
        EXPECT_EQ(program.readAll(), output) << manager;
    }
}

// xdg-open reads no quotes, and takes the first word for the program.
TEST_F(Program, OpensItsLinksFromAnyFolder)
{
    QProcessEnvironment environment = program.processEnvironment();
    environment.remove("XDG_CURRENT_DESKTOP");
    environment.insert("DISPLAY", ":0"); // or it looks for a browser in the terminal
    program.setProcessEnvironment(environment);
    for (const char* folder : {"plain", "My Projects", "quillfern (1)", "50% \"$HOME\" & more"}) {
        const QString path = m_home.filePath(folder);
        ASSERT_TRUE(QDir().mkpath(path));
        QFile start(path + "/start");
        ASSERT_TRUE(start.open(QIODevice::WriteOnly));
        start.write("#!/bin/sh\necho \"$1\" >\"$(dirname \"$(realpath \"$0\")\")/link\"\n");
        start.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        start.close();
        program.start(SCRIPTS "/install-desktop-entry", {start.fileName()});
        expectCleanEnd();
        program.start("xdg-open", {Configuration().name + "://projects/blog"});
        expectCleanEnd();
        QFile link(path + "/link");
        EXPECT_TRUE(link.open(QIODevice::ReadOnly)) << folder;
        EXPECT_EQ(link.readAll().trimmed(), (Configuration().name + "://projects/blog").toUtf8());
    }
}

}
