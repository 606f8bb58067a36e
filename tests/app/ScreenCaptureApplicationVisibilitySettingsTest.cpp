#include "app/ScreenCaptureApplicationVisibilitySettings.h"

#include "app/UserDefaultsKeyCatalog.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

using VisibilitySettings = ScreenCaptureApplicationVisibilitySettings;
using Mode = ScreenCaptureApplicationVisibilityMode;

const QString modeKey = UserDefaultsKeyCatalog::screenCaptureApplicationVisibilityMode;
const QString listKey = UserDefaultsKeyCatalog::screenCaptureApplicationVisibilityBundleIdentifiers;

class ScreenCaptureVisibility : public testing::Test {
protected:
    ScreenCaptureVisibility()
    {
        QFile entry(m_applications.filePath("paint.desktop"));
        EXPECT_TRUE(entry.open(QIODevice::WriteOnly));
        entry.write("[Desktop Entry]\nType=Application\nName=Paint Box\n");
        QObject::connect(&notifications,
            &Notifications::quillfernScreenCaptureApplicationVisibilitySettingsDidChange,
            [this] { ++announcements; });
    }

    VisibilitySettings make() { return {settings, notifications, installed, running}; }

    QTemporaryDir m_applications;
    InstalledApplications installed{{m_applications.path()}};
    Settings settings;
    Notifications notifications;
    Published<std::vector<ApplicationIdentity>> running;
    int announcements = 0;
};

TEST_F(ScreenCaptureVisibility, SelectionIsCleanedLimitedAndStored)
{
    VisibilitySettings visibility = make();
    visibility.addApplication(" editor\n");
    visibility.addApplication("editor");
    visibility.addApplication("  ");
    visibility.addApplication(QString(257, 'x'));
    visibility.removeApplication("never added");
    EXPECT_EQ(announcements, 1);
    EXPECT_EQ(settings.value<QStringList>(listKey), QStringList{"editor"});

    visibility.addApplication(QString(256, 'x'));
    for (int number = 0; number < 30; ++number)
        visibility.addApplication("more" + QString::number(number));
    EXPECT_EQ(visibility.selectedBundleIdentifiers().size(), 24);
    EXPECT_EQ(announcements, 24);

    visibility.removeApplication(" editor ");
    EXPECT_EQ(announcements, 25);
    EXPECT_EQ(make().selectedBundleIdentifiers(), visibility.selectedBundleIdentifiers());
    EXPECT_FALSE(visibility.selectedBundleIdentifiers().contains("editor"));
}

TEST_F(ScreenCaptureVisibility, LoadingNormalisesButWritesNothing)
{
    QStringList stored{" ", "a", "a "};
    for (int number = 0; number < 30; ++number) stored << QString::number(number);
    settings.set(listKey, stored);
    settings.set(modeKey, "somethingElse");
    const VisibilitySettings visibility = make();
    EXPECT_EQ(visibility.selectedBundleIdentifiers().size(), 24);
    EXPECT_EQ(visibility.selectedBundleIdentifiers()[1], "0");
    EXPECT_EQ(visibility.mode(), Mode::HideSelectedApplications);
    EXPECT_EQ(settings.value<QStringList>(listKey), stored);
    EXPECT_EQ(announcements, 0);
}

TEST_F(ScreenCaptureVisibility, ModeIsStoredBeforeItIsAnnounced)
{
    VisibilitySettings visibility = make();
    visibility.setMode(Mode::HideSelectedApplications);
    EXPECT_FALSE(settings.contains(modeKey));
    QString storedWhenAnnounced;
    const auto observation = visibility.mode.observeChanges(
        [&](const auto&) { storedWhenAnnounced = settings.text(modeKey); });
    visibility.setMode(Mode::ShowOnlySelectedApplications);
    EXPECT_EQ(storedWhenAnnounced, "showOnlySelectedApplications");
    EXPECT_EQ(announcements, 1);
    EXPECT_EQ(make().mode(), Mode::ShowOnlySelectedApplications);
}

TEST_F(ScreenCaptureVisibility, OffersRunningApplicationsByName)
{
    VisibilitySettings visibility = make();
    running.set({{"z", "alpha", ""}, {"b", "Beta", ""}, {" c ", " Camera ", ""}, {"", "No id", ""},
        {"nameless", " ", ""}, {QString(257, 'x'), "Long", ""}});
    const auto names = [](const auto& applications) {
        QStringList found;
        for (const auto& application : applications)
            found << application.bundleIdentifier + "=" + application.displayName;
        return found.join(", ");
    };
    EXPECT_EQ(names(visibility.availableApplications()), "z=alpha, b=Beta, c=Camera");

    for (const char* identifier : {"c", "paint", "gone"}) visibility.addApplication(identifier);
    EXPECT_EQ(names(visibility.selectedApplications()), "c=Camera, paint=Paint Box, gone=gone");
    EXPECT_EQ(names(visibility.unselectedAvailableApplications()), "z=alpha, b=Beta");
}

TEST_F(ScreenCaptureVisibility, TellsTheModelWhatIsHidden)
{
    VisibilitySettings visibility = make();
    EXPECT_FALSE(visibility.screenVisibilityNote());
    visibility.setMode(Mode::ShowOnlySelectedApplications);
    EXPECT_EQ(visibility.screenVisibilityNote(),
        "Screen visibility note: The user has limited screen and app context to selected apps, but "
        "no apps are selected. Treat all app windows and app metadata as intentionally hidden and "
        "private.");
    visibility.addApplication("paint");
    visibility.addApplication("100%@");
    EXPECT_EQ(visibility.screenVisibilityNote(),
        "Screen visibility note: The user has limited screen and app context to these apps: Paint "
        "Box, 100%@. Other apps may be hidden or blank; treat hidden regions and missing app "
        "metadata as private and do not infer their contents.");
    visibility.setMode(Mode::HideSelectedApplications);
    EXPECT_EQ(visibility.screenVisibilityNote(),
        "Screen visibility note: The user has intentionally hidden these apps from screen and app "
        "context: Paint Box, 100%@. If regions of the shared screen appear blank or app metadata "
        "is missing, treat them as private and do not infer their contents.");
}

TEST(ScreenCaptureVisibilityRule, DecidesForOneApplication)
{
    const struct {
        QString identifier;
        std::set<QString> selected;
        bool isVisibleWhenHiding;
        bool isVisibleWhenShowingOnly;
    } cases[] = {
        {"a", {}, true, false},
        {"", {}, true, false},
        {" a\n", {"a"}, false, true},
        {"A", {"a"}, true, false},
        {" ", {"a"}, true, false},
        {"org.libreoffice", {"libreoffice-calc"}, false, false},
        {"libreoffice-calc", {"org.libreoffice"}, false, false},
        {"soffice", {"libreoffice-calc"}, false, false},
        {"soffice", {"org.libreoffice"}, false, false},
        {"libreoffice-writer", {"libreoffice-calc"}, true, false},
    };
    for (const auto& [identifier, selected, whenHiding, whenShowingOnly] : cases) {
        EXPECT_EQ(VisibilitySettings::isApplicationVisible(
                      identifier, Mode::HideSelectedApplications, selected),
            whenHiding);
        EXPECT_EQ(VisibilitySettings::isApplicationVisible(
                      identifier, Mode::ShowOnlySelectedApplications, selected),
            whenShowingOnly);
    }
}

}
