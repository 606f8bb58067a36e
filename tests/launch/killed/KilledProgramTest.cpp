#include "PageOfProgram.h"
#include "app/Configuration.h"
#include "companion/StorageFixture.h"
#include "support/PrivateDisplay.h"
#include "support/RunTests.h"

#include <QTcpServer>

#include <random>

using namespace std::chrono_literals;
using Network = ServiceGate::Network;
using SteadyClock = std::chrono::steady_clock;

namespace {

// Somebody talks with the real program, which is killed at any moment, while its network and its
// service do what they like.
class KilledProgramTest : public StorageTest {
protected:
    KilledProgramTest()
    {
        qputenv("XDG_CONFIG_HOME", m_home.filePath("config").toUtf8());
        const Json session = gate.signIn(email);
        Settings settings(Configuration().settingsPath());
        settings.set("supabaseAccessToken", fromJson<QString>(session["access_token"]));
        settings.set("supabaseRefreshToken", fromJson<QString>(session["refresh_token"]));
        settings.set("betaAccessUserID", fromJson<QString>(session["user"]["id"]));
        settings.set("betaAccessEmail", email);
        for (const char* flag : {"hasScreenContentPermission", "hasCompletedGeminiLiveOnboarding"})
            settings.set(flag, true);

        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("HOME", m_home.path());
        environment.insert("XDG_RUNTIME_DIR", m_home.path());
        environment.insert("XDG_DATA_HOME", m_home.filePath("data"));
        environment.insert("PULSE_SERVER", "unix:" + m_home.filePath("silence"));
        environment.insert("QTWEBENGINE_DISABLE_SANDBOX", "1");
        environment.insert("QTWEBENGINE_REMOTE_DEBUGGING", QString::number(m_port));
        environment.insert("SUPABASE_URL", gate.address().toString());
        environment.insert("SUPABASE_PUBLISHABLE_KEY", "local");
        environment.insert("QUILLFERN_WEBSITE_BASE_URL", gate.serviceAddress().toString());
        environment.insert(
            "QUILLFERN_API_BASE_URL", gate.address().toString() + "/functions/v1/quillfern-api");
        environment.insert("QUILLFERN_GEMINI_URL", gate.serviceAddress().toString());
        m_program.setProcessEnvironment(environment);
        m_program.setProcessChannelMode(QProcess::MergedChannels);
    }
    ~KilledProgramTest() override { end(); }

    void start()
    {
        m_program.start(PROGRAM, QStringList());
        m_page.emplace(m_port);
        ASSERT_TRUE(waitUntil([&] { return m_page->connect("adaptive-bar"); }))
            << qPrintable(output());
        ASSERT_TRUE(waitUntil([&] { return m_page->post("ready").is_object(); }))
            << qPrintable(output());
    }
    void killWhileItStarts()
    {
        m_program.start(PROGRAM, QStringList());
        wait(std::chrono::milliseconds(below(2500)));
        end();
    }
    void end()
    {
        m_page.reset();
        m_program.kill();
        m_program.waitForFinished();
    }
    QString output() { return QString::fromUtf8(m_program.readAll()); }

    // Until the moment at which the program dies
    void talk(SteadyClock::time_point death)
    {
        while (SteadyClock::now() < death) {
            if (!isConnected()) {
                calmDown(); // no talk begins without the service
                m_page->post("startLiveSession", {{"kind", "quick"}});
                waitUntil([&] { return isConnected() || SteadyClock::now() >= death; });
                continue;
            }
            const QString line =
                (below(6) ? "note " : "make a plan for blog ") + QString::number(++m_lineCount);
            m_page->post("sendPrompt", {{"text", line.toStdString()}});
            m_lines.emplace_back(line, SteadyClock::now());
            wait(std::min<SteadyClock::duration>(
                std::chrono::milliseconds(below(1500)), death - SteadyClock::now()));
            if (!below(4)) changeService();
            if (!below(8)) {
                m_page->post(below(2) ? "summarizeAndEnd" : "toggleLiveSession");
                waitUntil([&] { return !isConnected() || SteadyClock::now() >= death; });
            }
        }
    }
    bool isConnected()
    {
        const Json state = m_page->post("ready");
        return state.is_object() && state["textPrompt"]["isLiveConnected"] == true;
    }
    void changeService()
    {
        static constexpr Network states[] = {Network::Up, Network::Down, Network::LosesReplies};
        gate.network = states[below(3)];
        gate.refusedRoutes.clear();
        gate.release();
        if (!below(5)) gate.heldRoute = ""; // it stalls
        static const QString routes[] = {
            "projects/create", "project-messages/append", "session-history/sync"};
        if (!below(3)) gate.refusedRoutes[routes[below(3)]] = 500;
    }
    void calmDown()
    {
        gate.network = Network::Up;
        gate.refusedRoutes.clear();
        gate.release();
    }
    static void wait(SteadyClock::duration time)
    {
        const auto end = SteadyClock::now() + time;
        waitUntil([end] { return SteadyClock::now() >= end; });
    }
    std::size_t below(std::size_t count) { return random() % count; }

    struct Kept {
        std::map<QString, int> inHistory, inProjects; // how often each line is
        int openRuns = 0, emptyProjects = 0;
    };
    Kept kept()
    {
        Kept kept;
        const auto reader = loadedProgram(email);
        reader->loadAllMessages();
        for (const auto& entry : reader->memory.sessionHistory.entries())
            for (const auto& line : entry->transcriptEntries) ++kept.inHistory[line.text];
        for (const auto& message : reader->memory.projects.messages())
            ++kept.inProjects[message.text];
        for (const auto& run : reader->memory.projects.liveRuns()) kept.openRuns += !run.endedAt;
        for (const auto& project : reader->memory.projects.projects())
            kept.emptyProjects += std::ranges::none_of(reader->memory.projects.messages(),
                [&](const auto& message) { return message.projectID == project.id; });
        return kept;
    }

    const QString email = "ada@example.org";
    std::mt19937 random;
    std::vector<std::pair<QString, SteadyClock::time_point>> m_lines; // and when they were said

private:
    static quint16 freePort()
    {
        QTcpServer server;
        server.listen(QHostAddress::LocalHost);
        return server.serverPort();
    }

    const QTemporaryDir m_home;
    const quint16 m_port = freePort();
    int m_lineCount = 0;
    QProcess m_program;
    std::optional<PageOfProgram> m_page;
};

}

// QUILLFERN_KILLS asks for more than the usual few, QUILLFERN_RANDOM_SEED for others.
TEST_F(KilledProgramTest, NothingSaidIsLostOrStoredTwice)
{
    random.seed(unsigned(qEnvironmentVariableIntValue("QUILLFERN_RANDOM_SEED")));
    const int kills = std::max(3, qEnvironmentVariableIntValue("QUILLFERN_KILLS"));
    std::set<QString> mayBeMissing;
    for (int round = 1; round <= kills; ++round) {
        SCOPED_TRACE(round);
        if (!below(5)) killWhileItStarts();
        ASSERT_NO_FATAL_FAILURE(start());
        const auto death = SteadyClock::now() + std::chrono::milliseconds(below(12'000));
        talk(death);
        end();
        // A draft of the talk is written every three seconds.
        for (const auto& [line, time] : m_lines)
            if (time > death - 5s) mayBeMissing.insert(line);

        if (round % 5 && round != kills) continue;
        calmDown();
        ASSERT_NO_FATAL_FAILURE(start());
        const auto isComplete = [&] {
            const Kept now = kept();
            return !now.openRuns && !now.emptyProjects
                && std::ranges::all_of(m_lines, [&](const auto& line) {
                       return mayBeMissing.contains(line.first)
                           || (now.inHistory.contains(line.first)
                               && now.inProjects.contains(line.first));
                   });
        };
        waitUntil(isComplete);
        wait(1s); // for what should not come
        const Kept now = kept();
        EXPECT_EQ(now.openRuns, 0);
        EXPECT_EQ(now.emptyProjects, 0);
        int keptLines = 0;
        for (const auto& [line, time] : m_lines) {
            const auto countIn = [&line](const std::map<QString, int>& counts) {
                const auto found = counts.find(line);
                return found == counts.end() ? 0 : found->second;
            };
            const int inHistory = countIn(now.inHistory);
            keptLines += inHistory;
            EXPECT_EQ(inHistory, countIn(now.inProjects)) << qPrintable(line);
            EXPECT_LE(inHistory, 1) << qPrintable(line);
            EXPECT_TRUE(inHistory || mayBeMissing.contains(line)) << qPrintable(line);
        }
        std::fprintf(stderr, "%d kills, %zu lines said, %d kept, %d empty\n", round, m_lines.size(),
            keptLines, now.emptyProjects);
        if (HasFailure()) FAIL() << output().toStdString();
        end();
    }
    EXPECT_FALSE(m_lines.empty()) << "No talk came about, so nothing was tried";
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    QCoreApplication application(argc, argv);
    return runTests();
}
