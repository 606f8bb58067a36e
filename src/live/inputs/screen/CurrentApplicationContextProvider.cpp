#include "CurrentApplicationContextProvider.h"

#include "WindowQueries.h"
#include "base/Text.h"

#include <QCoreApplication>
#include <QFileInfo>

namespace {

constexpr qsizetype maximumNameLength = 120;
constexpr qsizetype maximumTitleLength = 180;

QString sanitizedContextValue(const QString& value)
{
    return normalizedSingleLineText(value, maximumNameLength).value_or("unknown");
}

QStringList toolIdentityHintLines(const QStringList& metadata)
{
    QStringList lines = {"App identity rule: use native foreground app and focused window metadata "
                         "for app identity. Do not rename the app to another product from visual "
                         "similarity alone."};
    const QString haystack = metadata.join(' ').toLower();
    if (haystack.contains("codex") && !haystack.contains("copilot"))
        lines << "Detected tool: OpenAI Codex. Do not call it GitHub Copilot unless metadata or "
                 "visible UI explicitly says GitHub Copilot."
              << "Codex model note: in Codex CLI, /model chooses the active model and /status "
                 "verifies it.";
    return lines;
}

QString hiddenApplicationContextText(const QString& displayName)
{
    return QStringList{"Shared display: " + displayName,
        "Foreground app: hidden by screen visibility settings",
        "Bundle ID: hidden by screen visibility settings",
        "Focused window: hidden by screen visibility settings",
        "Focused window is on shared display: unknown",
        "Accessibility context: hidden by screen visibility settings",
        "Application metadata privacy: foreground app and focused window metadata are "
        "intentionally hidden by the user's screen visibility settings.",
        "Confidence: low"}
        .join('\n');
}

bool isOnScreen(xcb_connection_t* connection, xcb_window_t window)
{
    return isMapped(connection, window)
        && managedStateOf(connection, window, atomNamed(connection, "WM_STATE"))
        != ManagedState::PutAway;
}

}

CurrentApplicationContextProvider::CurrentApplicationContextProvider(
    const ScreenCaptureApplicationVisibilitySettings& applicationVisibilitySettings,
    const InstalledApplications& installed, const Permissions& permissions)
    : m_applicationVisibilitySettings(applicationVisibilitySettings)
    , m_installed(installed)
    , m_permissions(permissions)
    , m_connection(openXcbConnection())
{
    if (xcb_connection_has_error(m_connection.get())) return;
    const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(
        m_connection.get(), rootWindow(m_connection.get()), XCB_CW_EVENT_MASK, &events);
    m_notifier = std::make_unique<QSocketNotifier>(
        xcb_get_file_descriptor(m_connection.get()), QSocketNotifier::Read);
    QObject::connect(m_notifier.get(), &QSocketNotifier::activated, m_notifier.get(),
        [this] { noteFrontWindow(); });
    noteFrontWindow();
}

void CurrentApplicationContextProvider::noteFrontWindow()
{
    xcb_connection_t* const connection = m_connection.get();
    dropEvents(connection);
    do {
        const xcb_window_t active = idProperty(
            connection, rootWindow(connection), atomNamed(connection, "_NET_ACTIVE_WINDOW"));
        if (active && processOfWindow(connection, active) != QCoreApplication::applicationPid())
            m_frontWindow = active;
    } while (dropEvents(connection)); // an answer may bring events that wake nobody
    if (xcb_connection_has_error(connection)) m_notifier->setEnabled(false);
}

std::optional<QString> CurrentApplicationContextProvider::currentApplicationContextText(
    const std::optional<SharedScreen>& sharedScreen)
{
    if (!m_notifier) return std::nullopt;
    noteFrontWindow();
    if (!isOnScreen(m_connection.get(), m_frontWindow)) return std::nullopt;

    const QString displayName =
        sanitizedContextValue(sharedScreen ? sharedScreen->name : QString());
    VisibleWindows visibleWindows(
        m_connection.get(), m_installed, ScreenVisibility::of(m_applicationVisibilitySettings));
    if (!visibleWindows.isVisible(m_frontWindow)) return hiddenApplicationContextText(displayName);

    const ApplicationIdentity application =
        m_installed.ownerOfWindow(m_connection.get(), m_frontWindow);
    const QString name = foregroundApplicationName(application);
    const QString identifier = sanitizedContextValue(application.identifier);
    const WindowContext window = focusedWindowContextLines(sharedScreen);
    QStringList lines = {
        "Shared display: " + displayName, "Foreground app: " + name, "Bundle ID: " + identifier};
    lines << window.lines << toolIdentityHintLines({name, identifier, window.title})
          << "Confidence: " + window.confidence;
    return lines.join('\n');
}

QString CurrentApplicationContextProvider::foregroundApplicationName(
    const ApplicationIdentity& application) const
{
    if (const auto name = normalizedSingleLineText(application.name, maximumNameLength))
        return *name;
    const qint64 process = processOfWindow(m_connection.get(), m_frontWindow);
    const QString program = QFileInfo(QString("/proc/%1/exe").arg(process)).symLinkTarget();
    return sanitizedContextValue(QFileInfo(program).completeBaseName());
}

CurrentApplicationContextProvider::WindowContext
CurrentApplicationContextProvider::focusedWindowContextLines(
    const std::optional<SharedScreen>& sharedScreen) const
{
    if (!m_permissions.canWatchKeys())
        return {
            .lines = {"Focused window: unavailable", "Focused window is on shared display: unknown",
                "Accessibility context: not granted"}};
    const QString title = focusedWindowTitle().value_or("untitled");
    const auto frame = frameOf(m_connection.get(), m_frontWindow);
    QString isOnDisplay = "unknown";
    if (sharedScreen && frame) {
        const QPoint centre = frame->topLeft() + QPoint(frame->width(), frame->height()) / 2;
        isOnDisplay = sharedScreen->frame.contains(centre) ? "true" : "false";
    }
    return {
        .lines = {"Focused window: " + title, "Focused window is on shared display: " + isOnDisplay,
            "Accessibility context: granted"},
        .title = title,
        .confidence = isOnDisplay == "true" ? "high" : "medium"};
}

std::optional<QString> CurrentApplicationContextProvider::focusedWindowTitle() const
{
    for (const xcb_atom_t property : {atomNamed(m_connection.get(), "_NET_WM_NAME"),
             xcb_atom_t(XCB_ATOM_WM_NAME)}) // some old programs have only that
        if (const auto title = normalizedSingleLineText(
                QString::fromUtf8(windowProperty(m_connection.get(), m_frontWindow, property)),
                maximumTitleLength))
            return title;
    return std::nullopt;
}
