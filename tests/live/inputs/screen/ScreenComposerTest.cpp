#include "live/inputs/screen/ScreenComposer.h"

#include "TestApplication.h"
#include "support/PrivateDisplay.h"
#include "support/RunTask.h"

#include <QThread>

#include <gtest/gtest.h>
#include <xcb/composite.h>

using enum ScreenCaptureApplicationVisibilityMode;

namespace {

constexpr QRgb secretColour = 0xffff0000;
constexpr QRgb openColour = 0xff00ff00;

const ScreenVisibility hidingSecret = {HideSelectedApplications, {"Secret"}};
const ScreenVisibility showingOpen = {ShowOnlySelectedApplications, {"Open"}};

enum class Desktop { Bare, Managed, ManagedAndComposed };

class ScreenComposerTest : public testing::TestWithParam<Desktop> {
protected:
    ScreenComposerTest()
    {
        // Away from the windows.
        xcb_warp_pointer(connection.get(), 0, rootWindow(connection.get()), 0, 0, 0, 0, 1279, 799);
        if (GetParam() != Desktop::ManagedAndComposed) return;
        startCompositor();
    }
    ~ScreenComposerTest() override
    {
        compositor.terminate();
        compositor.waitForFinished();
    }

    void startCompositor(const QStringList& options = {})
    {
        compositor.start(
            "picom", QStringList{"--backend", "xrender", "--config", "/dev/null"} + options);
        if (!waitUntil([&] { return isDesktopComposed(connection.get()); }))
            throw std::runtime_error("picom did not start");
    }

    bool isRedirected(const QByteArray& window)
    {
        const xcb_pixmap_t pixmap = xcb_generate_id(connection.get());
        const XcbReply<xcb_generic_error_t> error(xcb_request_check(connection.get(),
            xcb_composite_name_window_pixmap_checked(connection.get(), window.toUInt(), pixmap)));
        return !error;
    }

    QImage compose(const ScreenVisibility& visibility)
    {
        if (!composer) composer.emplace(connection.get(), installed, QRect(0, 0, 1280, 800));
        for (;;) {
            const QImage image = composer->compose(visibility);
            if (!image.isNull()) return image;
            QThread::msleep(20);
        }
    }

    // How many pixels have about this colour; translucent windows mix it with others.
    static int count(const QImage& image, QRgb colour)
    {
        int found = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x) {
                const QRgb pixel = image.pixel(x, y);
                found += colour == secretColour
                    ? qRed(pixel) > 100 && qGreen(pixel) < qRed(pixel) / 2
                    : (pixel | 0xff000000) == colour;
            }
        return found;
    }

    PrivateDisplay display{GetParam() == Desktop::Bare ? PrivateDisplay::WindowManager::None
                                                       : PrivateDisplay::WindowManager::Openbox};
    QProcess compositor;
    XcbConnection connection = openXcbConnection();
    InstalledApplications installed{{}};
    TestApplication secret;
    TestApplication open;
    std::optional<ScreenComposer> composer;
};

INSTANTIATE_TEST_SUITE_P(Desktops, ScreenComposerTest,
    testing::Values(Desktop::Bare, Desktop::Managed, Desktop::ManagedAndComposed));

// Some window managers only say so, and leave the window mapped.
TEST_P(ScreenComposerTest, LeavesOutWhatIsPutAway)
{
    open.run("window Open 500 100 300 200 ff00ff00");
    secret.run("window Secret 100 100 300 200 ffff0000");
    for (const bool isPutAway : {false, true, false}) {
        secret.run(isPutAway ? "state 3" : "state 1");
        const QImage picture = compose({HideSelectedApplications, {}});
        EXPECT_EQ(count(picture, secretColour) == 0, isPutAway);
        EXPECT_GT(count(picture, openColour), 50000);
    }
}

TEST_P(ScreenComposerTest, NeverShowsAHiddenApplication)
{
    const auto expectHidden = [this](const char* what) {
        for (const auto& visibility : {hidingSecret, showingOpen})
            EXPECT_EQ(count(compose(visibility), secretColour), 0) << what;
    };
    open.run("window Open 100 100 300 200 0 unpainted");
    secret.run("window Toplevel 700 300 100 100 ffff0000"); // a name that many programs use
    secret.run("window Menu 800 300 100 100 ffff0000 menu");
    secret.run("window Secret 100 100 300 200 ffff0000");
    EXPECT_GT(count(compose({HideSelectedApplications, {}}), secretColour), 50000);
    expectHidden("opened before");
    secret.run("move 500 300");
    expectHidden("moved");
    const QByteArray main = secret.run("window Secret 50 50 100 100 ffff0000 shaped");
    expectHidden("shaped");
    secret.run("window Secret 50 300 200 200 80800000 translucent");
    expectHidden("translucent");
    secret.run("window - 600 50 200 200 ffff0000 menu");
    expectHidden("its menu, which doesn't tell whose it is");
    secret.run("window Other 100 500 200 200 ffff0000 for=" + main);
    expectHidden("its dialog under another name");
    open.run("window Portal 100 550 200 200 ffff0000 for=" + main);
    expectHidden("its dialog, which another process shows");
    if (GetParam() != Desktop::Bare) { // without a window manager nobody knows which are dialogs
        open.run("window Portal 150 400 100 100 ffff0000 menu");
        expectHidden("a list of that dialog's");
        TestApplication other;
        const QByteArray owner = other.run("window Other 900 0 10 10 0");
        open.run("window Portal 900 500 100 100 ff00ff00 for=" + owner);
        EXPECT_EQ(count(compose(hidingSecret), openColour), 10000) << "another's dialog";
        open.run("close");
    }
    open.run("window Notifier 600 550 200 200 ffff0000 type=NOTIFICATION");
    expectHidden("what may be its notification");

    open.run("window Open 500 300 200 200 ff00ff00 shaped");
    expectHidden("a shaped window above it");
    open.run("window Open 500 300 300 200 40004000 translucent");
    expectHidden("a translucent window above it");
    open.run("window Open 480 280 300 200 0 unpainted");
    expectHidden("a window above it that isn't painted yet");
    open.run("move 100 100");
    expectHidden("which then moves");

    TestApplication restarted;
    restarted.run("window Secret 0 0 300 300 ffff0000");
    expectHidden("started again");
    // What a panel does with the icons of others.
    const QByteArray panel = open.run("window Open 0 600 400 100 ff00ff00");
    secret.run("window - 10 10 50 50 ffff0000 in=" + panel);
    expectHidden("a part of another's window");
    TestApplication inputMethod;
    inputMethod.run("window Method 100 10 50 50 ff00ff00 in=" + panel); // its icon
    inputMethod.run("window Method 600 100 200 50 ffff0000 menu");
    expectHidden("what is typed into it, in the list of an input method");
    TestApplication plasma;
    plasma.run("window plasmashell 0 750 300 50 0");
    plasma.run("window plasmashell 600 200 200 50 ffff0000 menu type=POPUP_MENU keyless");
    expectHidden("the same in the desktop's own list");
}

TEST_P(ScreenComposerTest, ForgetsWhatAWindowPaintedAtAnotherSize)
{
    open.run("window Open 100 100 300 200 ff00ff00");
    secret.run("window Secret 500 500 10 10 ffff0000");
    EXPECT_EQ(count(compose(hidingSecret), openColour), 60000);
    open.run("freeze");
    open.run("resize 100 100");
    secret.run("window Secret 100 100 300 200 ffff0000");
    secret.run("lower");
    open.run("resize 300 200");
    EXPECT_EQ(count(compose(hidingSecret), secretColour), 0);
}

TEST_P(ScreenComposerTest, ForgetsWhatAWindowPaintedBeforeItWasAway)
{
    open.run("window Open 100 100 300 200 ff00ff00");
    EXPECT_EQ(count(compose(hidingSecret), openColour), 60000);
    open.run("freeze");
    open.run("hide");
    secret.run("window Secret 100 100 300 200 ffff0000");
    secret.run("lower");
    open.run("show");
    EXPECT_EQ(count(compose(hidingSecret), secretColour), 0);
}

TEST_P(ScreenComposerTest, TakesTheWindowsOfAGtkProgramForOneApplication)
{
    secret.run("window Editor 100 100 100 100 ffff0000 gtk=Secret");
    secret.run("window Editor 300 300 100 100 ffff0000"); // a file chooser
    EXPECT_EQ(count(compose(hidingSecret), secretColour), 0);
    EXPECT_EQ(count(compose({ShowOnlySelectedApplications, {"Secret"}}), secretColour), 20000);
}

TEST_P(ScreenComposerTest, TellsTheApplicationsOfAnOfficeSuiteApartWhereItCan)
{
    const QTemporaryDir folder;
    QFile file(folder.filePath("libreoffice-writer.desktop"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("[Desktop Entry]\nType=Application\nName=Writer");
    file.close();
    const InstalledApplications withWriter({folder.path()});
    composer.emplace(connection.get(), withWriter, QRect(0, 0, 1280, 800));

    const ScreenVisibility hidingCalc = {HideSelectedApplications, {"libreoffice-calc"}};
    const QByteArray writer = open.run("window libreoffice-writer 100 100 300 200 ff00ff00");
    open.run("window soffice.bin 500 100 200 100 ff00ff00 menu for=" + writer);
    open.run("window libreoffice-calc 500 300 200 100 ffff0000");
    open.run("window soffice.bin 500 500 200 100 ffff0000"); // perhaps a part of it
    TestApplication presentation;
    presentation.run("window soffice.bin 100 400 200 100 ff00ff00");
    const QByteArray nameless = presentation.run("window - 0 0 10 10 0 menu");
    presentation.run(
        "window soffice.bin 1000 600 200 100 ff00ff00 menu type=POPUP_MENU for=" + nameless);
    for (const QByteArray name : {"soffice.bin", "LibreOffice", "libreoffice-startcenter", "-"}) {
        TestApplication starting;
        const QByteArray first = starting.run("window " + name + " 800 300 10 10 0");
        starting.run("window soffice.bin 800 400 200 100 ffff0000 menu for=" + first);
        const QImage picture = compose(hidingCalc);
        EXPECT_EQ(count(picture, secretColour), 0) << name.data();
        EXPECT_EQ(count(picture, openColour), 120000) << name.data();
        const ScreenVisibility hidingSuite = {HideSelectedApplications, {"soffice"}};
        EXPECT_EQ(count(compose(hidingSuite), secretColour), 0) << name.data();
    }
    secret.run("window libreoffice-startcenter 800 100 200 100 ffff0000");
    EXPECT_EQ(count(compose(hidingCalc), secretColour), 0) << "pictures of the last documents";
    EXPECT_EQ(count(compose({HideSelectedApplications, {"Other"}}), secretColour), 60000);
}

// One program plays the window manager.
struct OwnWindowManagerTest : ScreenComposerTest {
    TestApplication manager;
};
INSTANTIATE_TEST_SUITE_P(Desktops, OwnWindowManagerTest, testing::Values(Desktop::Bare));

// As under a compositing KWin, which draws the titles elsewhere.
TEST_P(OwnWindowManagerTest, ShowsNoMoreOfAFrameThanTheWindowInIt)
{
    secret.run("window Secret 0 0 1280 800 ffff0000");
    startCompositor();
    for (const int number : {1, 2}) { // before the first look, and after it
        const QByteArray left = QByteArray::number(number * 400);
        const QByteArray frame = manager.run("window - " + left + " 100 300 230 0 unpainted");
        open.run("window Open 0 30 300 200 ff00ff00 in=" + frame);
        open.run("state 1");
        ASSERT_TRUE(waitUntil([&] { return isRedirected(frame); }));
        const QImage picture = compose(hidingSecret);
        EXPECT_EQ(count(picture, secretColour), 0) << number;
        EXPECT_EQ(count(picture, openColour), number * 60000);
    }
}

TEST_P(OwnWindowManagerTest, LeavesOutTheWindowManagersSwitcher)
{
    const QByteArray frame = manager.run("window - 100 100 300 230 ff0000ff");
    open.run("window Open 0 30 300 200 ff00ff00 in=" + frame);
    open.run("state 1");
    const xcb_window_t switcher = manager.run("window - 500 100 300 200 ffff0000 menu").toUInt();
    xcb_change_property(connection.get(), XCB_PROP_MODE_REPLACE, rootWindow(connection.get()),
        atomNamed(connection.get(), "_NET_SUPPORTING_WM_CHECK"), XCB_ATOM_WINDOW, 32, 1, &switcher);
    for (const auto& visibility : {hidingSecret, {HideSelectedApplications, {}}}) {
        const QImage picture = compose(visibility);
        EXPECT_EQ(count(picture, secretColour), 0);
        EXPECT_EQ(count(picture, openColour), 60000);
    }
}

// XScreenSaver fades with one, and LXDE asks before one whether to log out.
TEST_P(ScreenComposerTest, LeavesOutPicturesOfTheWholeScreen)
{
    open.run("window Open 500 100 300 200 ff00ff00");
    secret.run("window XScreenSaver 0 0 10 10 ff000000 menu");
    secret.run("window - 0 0 1280 800 ffff0000 menu");
    TestApplication question;
    question.run("window lxsession-logout 0 0 1280 800 ffff0000");
    const QImage picture = compose({HideSelectedApplications, {}});
    EXPECT_EQ(count(picture, secretColour), 0);
    EXPECT_EQ(count(picture, openColour), 60000);
}

using UnredirectingCompositorTest = ScreenComposerTest;
INSTANTIATE_TEST_SUITE_P(Desktops, UnredirectingCompositorTest, testing::Values(Desktop::Managed));

TEST_P(UnredirectingCompositorTest, HidesAFullScreenApplicationInTheFirstImage)
{
    startCompositor({"--unredir-if-possible"});
    const QByteArray covered = open.run("window Open 100 100 300 200 ff00ff00 menu");
    ASSERT_TRUE(waitUntil([&] { return isRedirected(covered); }));
    open.run("freeze");
    secret.run("window Secret 0 0 1280 800 ffff0000 menu");
    ASSERT_TRUE(waitUntil([&] { return !isRedirected(covered); }));
    EXPECT_EQ(count(compose(hidingSecret), secretColour), 0);
}

TEST_P(ScreenComposerTest, ShowsWhatIsAllowed)
{
    secret.run("window Secret 0 0 1280 800 ffff0000");
    const QByteArray main = open.run("window Open 100 100 200 100 ff00ff00");
    EXPECT_EQ(count(compose(hidingSecret), openColour), 20000);
    EXPECT_EQ(count(compose(showingOpen), openColour), 20000);
    open.run("window Open 400 300 200 100 ff00ff00"); // over the hidden one
    EXPECT_EQ(count(compose(hidingSecret), openColour), 40000);
    open.run("window - 400 500 200 100 ff00ff00 menu type=NOTIFICATION"); // a browser's suggestions
    EXPECT_EQ(count(compose(hidingSecret), openColour), 60000);
    open.run("window plasmashell 700 100 100 100 ff00ff00 menu type=POPUP_MENU");
    EXPECT_EQ(count(compose(hidingSecret), openColour), 70000) << "a context menu";
    TestApplication icon;
    icon.run("window Icon 10 10 50 50 ff00ff00 in=" + main);
    EXPECT_EQ(count(compose(hidingSecret), openColour), 70000) << "an icon without windows";
    TestApplication portal;
    portal.run("window Portal 700 500 300 200 ff00ff00 for=" + main); // perhaps above the other
    EXPECT_GT(count(compose(hidingSecret), openColour), 70000);
    EXPECT_EQ(count(compose({ShowOnlySelectedApplications, {"Secret"}}), openColour), 0);
    EXPECT_EQ(count(compose({ShowOnlySelectedApplications, {}}), openColour), 0);
    EXPECT_EQ(count(compose({ShowOnlySelectedApplications, {}}), secretColour), 0);
}

TEST_P(ScreenComposerTest, LeavesOutItsOwnProgram)
{
    open.run("window Open 0 0 300 300 ff00ff00");
    const xcb_window_t window = xcb_generate_id(connection.get());
    const uint32_t colour = secretColour;
    xcb_create_window(connection.get(), XCB_COPY_FROM_PARENT, window, rootWindow(connection.get()),
        50, 50, 100, 100, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL,
        &colour);
    xcb_map_window(connection.get(), window);
    EXPECT_EQ(count(compose({HideSelectedApplications, {}}), secretColour), 0);
    EXPECT_EQ(count(compose({ShowOnlySelectedApplications, {"Open"}}), openColour), 90000);
}

}
