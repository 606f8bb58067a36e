#include "support/PrivateDisplay.h"
#include "support/RunTests.h"
#include "support/SamplePanel.h"
#include "webpanel/WebPanelWindow.h"

#include <QAccessible>
#include <QApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVariant>

#include <gtest/gtest.h>

#include <future>

namespace {

QVariant ask(const QDBusConnection& bus, const QString& service, const QString& path,
    const QString& interface, const QString& method, const QVariantList& arguments = {})
{
    auto question = QDBusMessage::createMethodCall(service, path, interface, method);
    question.setArguments(arguments);
    return bus.call(question, QDBus::Block, 5000).arguments().value(0);
}

const QString accessible = "org.a11y.atspi.Accessible";

// Roles and names of everything below an object, as a screen reader finds them.
void read(const QDBusConnection& bus, const QString& service, const QString& path,
    std::vector<QString>& found)
{
    const QString role = ask(bus, service, path, accessible, "GetRoleName").toString();
    const auto name =
        ask(bus, service, path, "org.freedesktop.DBus.Properties", "Get", {accessible, "Name"});
    found.push_back(role + ": " + name.value<QDBusVariant>().variant().toString());

    const auto children = ask(bus, service, path, accessible, "GetChildren").value<QDBusArgument>();
    if (children.currentType() != QDBusArgument::ArrayType) return;
    std::vector<std::pair<QString, QString>> places;
    for (children.beginArray(); !children.atEnd();) {
        QString childService;
        QDBusObjectPath childPath;
        children.beginStructure();
        children >> childService >> childPath;
        children.endStructure();
        places.emplace_back(childService, childPath.path());
    }
    for (const auto& [childService, childPath] : places) read(bus, childService, childPath, found);
}

std::vector<QString> readDesktop()
{
    const QString address = ask(QDBusConnection::sessionBus(), "org.a11y.Bus", "/org/a11y/bus",
        "org.a11y.Bus", "GetAddress")
                                .toString();
    std::vector<QString> found;
    read(QDBusConnection::connectToBus(address, "reader"), "org.a11y.atspi.Registry",
        "/org/a11y/atspi/accessible/root", found);
    QDBusConnection::disconnectFromBus("reader");
    return found;
}

// The answers come from the thread that waits here.
std::vector<QString> readFromThread()
{
    auto reader = std::async(std::launch::async, readDesktop);
    waitUntil(
        [&] { return reader.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
    return reader.get();
}

}

TEST(Accessibility, AScreenReaderFindsThePagesControlsAndHearsItsNews)
{
    WebPanelEngine engine{PAGES, [](const QUrl&) { }};
    SampleController controller;
    WebPanelWindow window{engine, "sample", controller.page};
    window.setPanelGeometry({400, 200, 320, 380});
    window.show();
    EXPECT_TRUE(waitForPage(window.host(), "document.querySelector('.panel')"));

    std::vector<QString> found;
    const auto isThere = [&](const char* thing) { return std::ranges::count(found, thing) > 0; };
    EXPECT_TRUE(waitUntil([&] {
        found = readFromThread();
        return isThere("push button: Press");
    }));
    EXPECT_TRUE(isThere("text: Write something"));

    evaluate(window.host(), "document.querySelector('.button.main').click()");
    EXPECT_TRUE(waitUntil([&] {
        found = readFromThread();
        return isThere("notification: Pressed 7 times");
    }));

    EXPECT_TRUE(waitForPage(window.host(), "!document.querySelector('.toast')"));

    // An empty text that is written anew says nothing.
    static QStringList told;
    QAccessible::installUpdateHandler([](QAccessibleEvent* event) {
        if (event->type() == QAccessible::ObjectShow)
            told << event->accessibleInterface()->text(QAccessible::Name);
    });
    evaluate(
        window.host(), "empty = document.querySelector('[role=status]').appendChild(new Text)");
    EXPECT_TRUE(waitUntil([&] { return told.contains("Hello, Ada"); }));
    evaluate(window.host(), "empty.data = ''; document.querySelector('.button.main').click()");
    EXPECT_TRUE(waitUntil([&] { return told.contains("Pressed 7 times"); }));
    EXPECT_EQ(told, (QStringList{"Hello, Ada", "Pressed 7 times"}));
    QAccessible::installUpdateHandler(nullptr);
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    qputenv("QT_QPA_PLATFORM", "xcb");
    {
        const auto bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "desktop");
        ask(bus, "org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Set",
            {"org.a11y.Status", "IsEnabled", QVariant::fromValue(QDBusVariant(true))});
    }
    prepareWebPanels();
    QApplication application(argc, argv);
    return runTests();
}
