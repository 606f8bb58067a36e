#include "ScreenCaptureApplicationVisibilitySettings.h"

#include "LibreOffice.h"
#include "UserDefaultsKeyCatalog.h"
#include "base/Localized.h"
#include "base/Text.h"

namespace {

constexpr qsizetype maximumSelection = 24;

// Empty when it is no usable identifier.
QString cleanedIdentifier(const QString& text)
{
    const QString trimmed = text.trimmed();
    return characterCount(trimmed) <= 256 ? trimmed : QString();
}

QStringList normalizedBundleIdentifiers(const QStringList& identifiers)
{
    QStringList normalized;
    for (const QString& text : identifiers) {
        const QString identifier = cleanedIdentifier(text);
        if (identifier.isEmpty() || normalized.contains(identifier)) continue;
        normalized << identifier;
        if (normalized.size() == maximumSelection) break;
    }
    return normalized;
}

bool isOtherNameOf(const QString& one, const QString& other)
{
    using namespace LibreOffice;
    return isWhole(one) && (isWhole(other) || isPart(other));
}

}

ScreenCaptureApplicationVisibilitySettings::ScreenCaptureApplicationVisibilitySettings(
    Settings& settings, Notifications& notifications, const InstalledApplications& installed,
    const Published<std::vector<ApplicationIdentity>>& running)
    : mode(settings.value<Mode>(UserDefaultsKeyCatalog::screenCaptureApplicationVisibilityMode)
              .value_or(Mode::HideSelectedApplications))
    , selectedBundleIdentifiers(normalizedBundleIdentifiers(settings
              .value<QStringList>(
                  UserDefaultsKeyCatalog::screenCaptureApplicationVisibilityBundleIdentifiers)
              .value_or(QStringList())))
    , m_settings(settings)
    , m_notifications(notifications)
    , m_installed(installed)
    , m_running(running)
    , m_runningChanges(running.observe([this](const auto&) { refreshAvailableApplications(); }))
{
}

void ScreenCaptureApplicationVisibilitySettings::setMode(Mode next)
{
    if (next == mode()) return;
    m_settings.set(UserDefaultsKeyCatalog::screenCaptureApplicationVisibilityMode, next);
    mode.set(next);
    Q_EMIT m_notifications.quillfernScreenCaptureApplicationVisibilitySettingsDidChange();
}

void ScreenCaptureApplicationVisibilitySettings::addApplication(const QString& bundleIdentifier)
{
    const QString identifier = cleanedIdentifier(bundleIdentifier);
    QStringList selection = selectedBundleIdentifiers();
    if (identifier.isEmpty() || selection.contains(identifier)
        || selection.size() >= maximumSelection)
        return;
    selection << identifier;
    storeSelection(std::move(selection));
}

void ScreenCaptureApplicationVisibilitySettings::removeApplication(const QString& bundleIdentifier)
{
    QStringList selection = selectedBundleIdentifiers();
    if (selection.removeAll(cleanedIdentifier(bundleIdentifier)))
        storeSelection(std::move(selection));
}

void ScreenCaptureApplicationVisibilitySettings::storeSelection(QStringList selection)
{
    m_settings.set(
        UserDefaultsKeyCatalog::screenCaptureApplicationVisibilityBundleIdentifiers, selection);
    selectedBundleIdentifiers.set(std::move(selection));
    Q_EMIT m_notifications.quillfernScreenCaptureApplicationVisibilitySettingsDidChange();
}

void ScreenCaptureApplicationVisibilitySettings::refreshAvailableApplications()
{
    std::map<QString, Application> found;
    for (const ApplicationIdentity& running : m_running()) {
        const QString identifier = cleanedIdentifier(running.identifier);
        const QString name = running.name.trimmed();
        if (!identifier.isEmpty() && !name.isEmpty())
            found[identifier] = {identifier, name, running.icon};
    }
    std::vector<Application> sorted;
    for (const auto& [identifier, application] : found) sorted.push_back(application);
    std::ranges::stable_sort(sorted, [](const Application& one, const Application& other) {
        return one.displayName.toCaseFolded().localeAwareCompare(other.displayName.toCaseFolded())
            < 0;
    });
    availableApplications.set(std::move(sorted));
}

ScreenCaptureApplicationVisibilityApplication
ScreenCaptureApplicationVisibilitySettings::application(const QString& bundleIdentifier) const
{
    const auto& available = availableApplications();
    const auto running =
        std::ranges::find(available, bundleIdentifier, &Application::bundleIdentifier);
    if (running != available.end()) return *running;
    if (const auto installed = m_installed.withIdentifier(bundleIdentifier))
        return {bundleIdentifier, installed->name, installed->icon};
    return {bundleIdentifier, bundleIdentifier, {}};
}

std::vector<ScreenCaptureApplicationVisibilityApplication>
ScreenCaptureApplicationVisibilitySettings::selectedApplications() const
{
    std::vector<Application> selected;
    for (const QString& identifier : selectedBundleIdentifiers())
        selected.push_back(application(identifier));
    return selected;
}

std::vector<ScreenCaptureApplicationVisibilityApplication>
ScreenCaptureApplicationVisibilitySettings::unselectedAvailableApplications() const
{
    std::vector<Application> unselected = availableApplications();
    std::erase_if(unselected, [this](const Application& application) {
        return selectedBundleIdentifiers().contains(application.bundleIdentifier);
    });
    return unselected;
}

std::optional<QString> ScreenCaptureApplicationVisibilitySettings::screenVisibilityNote() const
{
    const bool showsOnlySelected = mode() == Mode::ShowOnlySelectedApplications;
    QStringList names;
    for (const Application& application : selectedApplications()) names << application.displayName;
    if (names.isEmpty()) {
        if (!showsOnlySelected) return std::nullopt;
        return localized(
            "Screen visibility note: The user has limited screen and app context to selected apps, "
            "but no apps are selected. Treat all app windows and app metadata as intentionally "
            "hidden and private.");
    }
    return fillFormat(showsOnlySelected
            ? "Screen visibility note: The user has limited screen and app context to these apps: "
              "%@. Other apps may be hidden or blank; treat hidden regions and missing app "
              "metadata "
              "as private and do not infer their contents."
            : "Screen visibility note: The user has intentionally hidden these apps from screen "
              "and app context: %@. If regions of the shared screen appear blank or app metadata "
              "is missing, treat them as private and do not infer their contents.",
        {names.join(", ")});
}

bool ScreenCaptureApplicationVisibilitySettings::isApplicationVisible(
    const QString& bundleIdentifier, Mode mode, const std::set<QString>& selected)
{
    const QString identifier = bundleIdentifier.trimmed();
    const bool isSelected = !identifier.isEmpty() && selected.contains(identifier);
    if (mode == Mode::ShowOnlySelectedApplications) return isSelected;
    return !isSelected && std::ranges::none_of(selected, [&](const QString& hidden) {
        return isOtherNameOf(identifier, hidden) || isOtherNameOf(hidden, identifier);
    });
}
