#include "platform/ClicksElsewhere.h"
#include "platform/linux/Xcb.h"
#include "support/RunTests.h"
#include "support/WaitUntil.h"

#include <QApplication>
#include <QFile>
#include <QLocalSocket>
#include <QProcess>
#include <QTemporaryDir>
#include <QWidget>

#include <unistd.h>
#include <xcb/res.h>

namespace {

// An X server with a touchscreen, which the test plays through the server's driver for that. Xvfb
// has none. Only root can start it.
class Touchscreen {
public:
    explicit Touchscreen(const QString& display)
    {
        QFile configuration(m_folder.filePath("xorg.conf"));
        if (!configuration.open(QIODevice::WriteOnly)) throw std::runtime_error("no folder");
        configuration.write(QString(R"(
            Section "ServerFlags"
                Option "AutoAddDevices" "false"
                Option "DontVTSwitch" "true"
            EndSection
            Section "Device"
                Identifier "card"
                Driver "dummy"
            EndSection
            Section "Screen"
                Identifier "screen"
                Device "card"
                DefaultDepth 24
            EndSection
            Section "InputDevice"
                Identifier "touch"
                Driver "inputtest"
                Option "SocketPath" "%1"
                Option "DeviceType" "Touch"
                Option "TouchCount" "1"
            EndSection
            Section "ServerLayout"
                Identifier "layout"
                Screen "screen"
                InputDevice "touch"
            EndSection)")
                .arg(socketPath())
                .toUtf8());
        configuration.close();
        m_server.setStandardErrorFile(QProcess::nullDevice());
        m_server.start("/usr/lib/xorg/Xorg",
            {display, "-config", configuration.fileName(), "-logfile", m_folder.filePath("log"),
                "-noreset", "-nolisten", "tcp", "-novtswitch", "-sharevts"});
        for (const QDeadlineTimer end(20'000); !end.hasExpired(); usleep(50'000)) {
            m_line.connectToServer(socketPath());
            if (!m_line.waitForConnected(1000)) continue;
            send(QByteArray("\1\0\1\0", 4), 0); // the protocol's version
            if (m_line.waitForReadyRead(5000)) return;
        }
        throw std::runtime_error("The X server did not start");
    }
    ~Touchscreen()
    {
        m_server.terminate();
        m_server.waitForFinished();
    }

    // In parts of the screen
    void tap(double x, double y)
    {
        constexpr quint32 begins = 18, ends = 20;
        for (const quint32 event : {begins, ends}) {
            struct {
                quint32 finger = 0;
                quint32 event;
                quint32 hasRawValues = 0;
                quint8 isGiven[8] = {3}; // x and y
                quint32 padding = 0;
                double values[64] = {};
                double rawValues[64] = {};
            } touch{.event = event, .values = {x * 0xffff, y * 0xffff}};
            constexpr quint32 touches = 6;
            send({reinterpret_cast<const char*>(&touch), sizeof touch}, touches);
        }
    }

private:
    QString socketPath() const { return m_folder.filePath("touch"); }
    void send(const QByteArray& data, quint32 type)
    {
        const quint32 head[2] = {quint32(sizeof head + size_t(data.size())), type};
        m_line.write(reinterpret_cast<const char*>(head), sizeof head);
        m_line.write(data);
        m_line.flush();
    }

    const QTemporaryDir m_folder;
    QProcess m_server;
    QLocalSocket m_line;
};

Touchscreen* touchscreen = nullptr;

// For how many windows the server knows somebody who listens to such a device
uint32_t listenerCount()
{
    xcb_connection_t* const connection = displayConnection();
    const xcb_atom_t listener = atomNamed(connection, "INPUTCLIENT");
    uint32_t count = 0;
    const XcbReply<xcb_res_query_clients_reply_t> clients(
        xcb_res_query_clients_reply(connection, xcb_res_query_clients(connection), nullptr));
    for (auto client = xcb_res_query_clients_clients_iterator(clients.get()); client.rem;
        xcb_res_client_next(&client)) {
        const XcbReply<xcb_res_query_client_resources_reply_t> resources(
            xcb_res_query_client_resources_reply(connection,
                xcb_res_query_client_resources(connection, client.data->resource_base), nullptr));
        for (auto type = xcb_res_query_client_resources_types_iterator(resources.get()); type.rem;
            xcb_res_type_next(&type))
            if (type.data->resource_type == listener) count += type.data->count;
    }
    return count;
}

TEST(ClicksElsewhere, HearsOfTapsToo)
{
    QWidget own;
    own.setWindowFlag(Qt::BypassWindowManagerHint);
    own.setGeometry(0, 0, 200, 200);
    own.show();
    ASSERT_TRUE(waitUntil([&] { return own.isVisible(); }));
    int clicks = 0;
    const uint32_t listenersBefore = listenerCount();
    const ClicksElsewhere elsewhere([&] { ++clicks; });
    ASSERT_TRUE(waitUntil([&] { return listenerCount() > listenersBefore; }));
    touchscreen->tap(0.02, 0.02);
    touchscreen->tap(0.9, 0.9);
    EXPECT_TRUE(waitUntil([&] { return clicks > 0; }));
    EXPECT_EQ(clicks, 1) << "not of those on a window of its own";
}

}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    if (geteuid() != 0) {
        std::puts("Only root can start an X server with a touchscreen.");
        return 0;
    }
    const QByteArray display = ":" + QByteArray::number(1000 + getpid() % 10'000);
    Touchscreen server(QString::fromLatin1(display));
    touchscreen = &server;
    qputenv("DISPLAY", display);
    qputenv("QT_QPA_PLATFORM", "xcb");
    QApplication application(argc, argv);
    return runTests();
}
