#pragma once

#include "Notifications.h"
#include "base/Settings.h"
#include "platform/RunningApplications.h"

enum class ScreenCaptureApplicationVisibilityMode {
    HideSelectedApplications,
    ShowOnlySelectedApplications
};

template <>
inline constexpr auto namesOf<ScreenCaptureApplicationVisibilityMode> =
    std::to_array<Name<ScreenCaptureApplicationVisibilityMode>>(
        {{ScreenCaptureApplicationVisibilityMode::HideSelectedApplications,
             "hideSelectedApplications"},
            {ScreenCaptureApplicationVisibilityMode::ShowOnlySelectedApplications,
                "showOnlySelectedApplications"}});

struct ScreenCaptureApplicationVisibilityApplication {
    QString bundleIdentifier;
    QString displayName;
    QString icon; // a name in the icon theme, or a path

    bool operator==(const ScreenCaptureApplicationVisibilityApplication& other) const
    {
        return bundleIdentifier == other.bundleIdentifier && displayName == other.displayName;
    }
};

// Which applications the live model may see. A change is stored first, and then announced by the
// published value and by a notification.
class ScreenCaptureApplicationVisibilitySettings {
public:
    using Mode = ScreenCaptureApplicationVisibilityMode;
    using Application = ScreenCaptureApplicationVisibilityApplication;

    ScreenCaptureApplicationVisibilitySettings(Settings& settings, Notifications& notifications,
        const InstalledApplications& installed,
        const Published<std::vector<ApplicationIdentity>>& running);

    PublishedBy<ScreenCaptureApplicationVisibilitySettings, Mode> mode;
    PublishedBy<ScreenCaptureApplicationVisibilitySettings, QStringList>
        selectedBundleIdentifiers; // in the order in which they were added
    PublishedBy<ScreenCaptureApplicationVisibilitySettings, std::vector<Application>>
        availableApplications; // running now, by name

    void setMode(Mode next);
    void addApplication(const QString& bundleIdentifier);
    void removeApplication(const QString& bundleIdentifier);
    void refreshAvailableApplications();

    std::vector<Application> selectedApplications() const;
    std::vector<Application> unselectedAvailableApplications() const;

    // Tells the model what is hidden from it.
    std::optional<QString> screenVisibilityNote() const;

    // `bundleIdentifier` may be empty: an application that doesn't tell who it is. Any thread.
    static bool isApplicationVisible(
        const QString& bundleIdentifier, Mode mode, const std::set<QString>& selected);

private:
    void storeSelection(QStringList selection);
    Application application(const QString& bundleIdentifier) const;

    Settings& m_settings;
    Notifications& m_notifications;
    const InstalledApplications& m_installed;
    const Published<std::vector<ApplicationIdentity>>& m_running;
    Observation m_runningChanges;
};
