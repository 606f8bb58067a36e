#include "platform/SingleInstance.h"

#include "support/RunTask.h"

#include <QLocalSocket>
#include <QTemporaryDir>

#include <gtest/gtest.h>
#include <thread>

namespace {

using Outcome = SingleInstance::Outcome;

class SingleInstanceTest : public testing::Test {
protected:
    SingleInstanceTest() { qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8()); }
    ~SingleInstanceTest() override { qunsetenv("XDG_RUNTIME_DIR"); }

    // A further start waits for an answer, so it runs beside the main loop.
    Outcome startAgain(const LaunchRequest& request)
    {
        std::optional<Outcome> outcome;
        std::thread thread([&] {
            const Outcome result = SingleInstance("program", m_data.filePath("new")).start(request);
            later([&outcome, result] { outcome = result; });
        });
        waitUntil([&] { return outcome.has_value(); });
        thread.join();
        return outcome.value_or(Outcome::NoAnswer);
    }

    QTemporaryDir m_folder;
    QTemporaryDir m_data;
};

TEST_F(SingleInstanceTest, FurtherStartsHandTheirRequestsOver)
{
    SingleInstance first("program", m_data.filePath("new"));
    ASSERT_EQ(first.start(std::nullopt), Outcome::IsFirst);
    std::vector<LaunchRequest> received;
    first.listen([&](const LaunchRequest& request) { received.push_back(request); });

    const QUrl link("quillfern://projects/a b\n?x=ü&y=%0A#");
    EXPECT_EQ(startAgain(link), Outcome::HandedOver);
    EXPECT_EQ(startAgain(std::nullopt), Outcome::HandedOver);
    EXPECT_EQ(received, (std::vector<LaunchRequest>{link, std::nullopt}));
}

TEST_F(SingleInstanceTest, StartThatMeetsAnEndingProcessRunsItself)
{
    auto first = std::make_unique<SingleInstance>("program", m_data.filePath("new"));
    ASSERT_EQ(first->start(std::nullopt), Outcome::IsFirst);
    first->listen([](const LaunchRequest&) { ADD_FAILURE() << "the request would be lost"; });
    first->stopListening();
    later([&] { first.reset(); });
    EXPECT_EQ(startAgain(QUrl("quillfern://x")), Outcome::IsFirst);
}

TEST_F(SingleInstanceTest, RunsWhereNothingCanBeWritten)
{
    EXPECT_EQ(SingleInstance("program", "/proc/nowhere").start(std::nullopt), Outcome::IsFirst);
}

TEST_F(SingleInstanceTest, RefusesWhatIsNoRequest)
{
    SingleInstance first("program", m_data.filePath("new"));
    ASSERT_EQ(first.start(std::nullopt), Outcome::IsFirst);
    int received = 0;
    first.listen([&](const LaunchRequest&) { ++received; });
    const QString path = m_folder.filePath("program");
    EXPECT_EQ(QFile(path).permissions() & 0x0077, QFileDevice::Permissions());

    for (const QByteArray& message : {QByteArray("no link %%\n"), QByteArray(100000, 'x')}) {
        QLocalSocket socket;
        socket.connectToServer(path);
        socket.write(message);
        EXPECT_TRUE(waitUntil([&] { return socket.state() == QLocalSocket::UnconnectedState; }));
    }
    EXPECT_EQ(received, 0);
}

}
