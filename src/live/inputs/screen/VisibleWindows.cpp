#include "VisibleWindows.h"

#include "WindowQueries.h"
#include "app/LibreOffice.h"

#include <QCoreApplication>
#include <QFile>

#include <xcb/res.h>

namespace {

// The web panels' helper processes count as this program, the browser that it opens doesn't.
bool isOwnProcess(qint64 process)
{
    while (process > 1 && process != QCoreApplication::applicationPid()) {
        QFile status(QString("/proc/%1/stat").arg(process)); // "12 (name) S <parent> …"
        if (!status.open(QIODevice::ReadOnly)) return false;
        const QByteArray line = status.readAll();
        if (!line.contains("(QtWebEngineProc")) return false;
        process = line.mid(line.lastIndexOf(')')).split(' ').value(2).toLongLong();
    }
    return process == QCoreApplication::applicationPid();
}

bool isOfType(xcb_connection_t* connection, xcb_window_t window, const char* type)
{
    const auto types =
        idsProperty(connection, window, atomNamed(connection, "_NET_WM_WINDOW_TYPE"));
    return std::ranges::count(types, atomNamed(connection, type));
}

bool isPopupMenu(xcb_connection_t* connection, xcb_window_t window)
{
    return isOfType(connection, window, "_NET_WM_WINDOW_TYPE_POPUP_MENU");
}

// The desktop shows them for all applications, and doesn't say for which. Chromium's suggestions
// have that type, too, but no class.
bool isNotification(xcb_connection_t* connection, xcb_window_t window)
{
    return isOfType(connection, window, "_NET_WM_WINDOW_TYPE_NOTIFICATION")
        && !windowProperty(connection, window, XCB_ATOM_WM_CLASS).isEmpty();
}

// Plasma shows in a menu of its own what an input method offers. Other menus take the keyboard.
bool isInputPanelOfPlasma(xcb_connection_t* connection, xcb_window_t window)
{
    if (!windowProperty(connection, window, XCB_ATOM_WM_CLASS).startsWith("plasmashell"))
        return false;
    const auto hints = idsProperty(connection, window, XCB_ATOM_WM_HINTS);
    return isPopupMenu(connection, window) && hints.size() > 1 && !hints[1];
}

// LibreOffice asks how to open a document before that has its window, and its start centre shows
// the last documents. What has no document's name, but isn't for another window, is a presentation.
bool isForAnyDocument(const std::set<QString>& names, bool isDialog)
{
    return std::ranges::any_of(names, LibreOffice::isStartCentre)
        || (isDialog && !names.empty() && std::ranges::all_of(names, LibreOffice::isOfNoKind));
}

}

ScreenVisibility ScreenVisibility::of(const ScreenCaptureApplicationVisibilitySettings& settings)
{
    const QStringList& selected = settings.selectedBundleIdentifiers();
    return {settings.mode(), {selected.begin(), selected.end()}};
}

bool ScreenVisibility::hidesAnything() const
{
    return mode == ScreenCaptureApplicationVisibilityMode::ShowOnlySelectedApplications
        || !selected.empty();
}

VisibleWindows::VisibleWindows(xcb_connection_t* connection, const InstalledApplications& installed,
    const ScreenVisibility& visibility)
    : m_connection(connection)
    , m_installed(installed)
    , m_visibility(visibility)
{
    // The server knows which process is behind each of its clients. Properties could lie.
    const xcb_res_client_id_spec_t all = {0, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const XcbReply<xcb_res_query_client_ids_reply_t> reply(xcb_res_query_client_ids_reply(
        connection, xcb_res_query_client_ids(connection, 1, &all), nullptr));
    if (!reply) return;
    for (auto id = xcb_res_query_client_ids_ids_iterator(reply.get()); id.rem;
        xcb_res_client_id_value_next(&id))
        if (xcb_res_client_id_value_value_length(id.data) > 0)
            m_processes[clientOf(id.data->spec.client)] = *xcb_res_client_id_value_value(id.data);
}

xcb_window_t VisibleWindows::clientOf(xcb_window_t window) const
{
    return window & ~xcb_get_setup(m_connection)->resource_id_mask;
}

qint64 VisibleWindows::processOf(xcb_window_t window) const
{
    const auto found = m_processes.find(clientOf(window));
    return found == m_processes.end() ? 0 : found->second;
}

bool VisibleWindows::isVisible(xcb_window_t window)
{
    const auto [known, isNew] = m_decisions.try_emplace(window);
    if (isNew) known->second = decide(window);
    return known->second;
}

bool VisibleWindows::decide(xcb_window_t window)
{
    const qint64 process = processOf(window);
    if (isOwnProcess(process)) return false;
    if (!m_visibility.hidesAnything()) return true;
    if (!process) return false;
    if (isNotification(m_connection, window)) return false;

    const auto isAllowed = [&](const QString& identifier) {
        return ScreenCaptureApplicationVisibilitySettings::isApplicationVisible(
            identifier, m_visibility.mode, m_visibility.selected);
    };
    const std::set<QString> identifiers = identifiersOf(window);
    return identifiers.empty() ? isAllowed({}) : std::ranges::all_of(identifiers, isAllowed);
}

// A dialog also belongs to the application of the window that it is for, which may be another
// process: the desktop's portal asks for files. Its menus and lists don't say so, and belong there,
// too. A menu that doesn't tell belongs to all that its process runs. So does, where applications
// are hidden, a window with a name that none has: toolkits call many "Toplevel" or "Menu".
std::set<QString> VisibleWindows::identifiersOf(xcb_window_t window)
{
    const qint64 process = processOf(window);
    std::vector<xcb_window_t> chain{window};
    const auto owner = [&] {
        return idProperty(m_connection, chain.back(), XCB_ATOM_WM_TRANSIENT_FOR);
    };
    // The root window is the server's own, its client 0.
    for (auto next = owner(); clientOf(next) && processOf(next) && !std::ranges::count(chain, next);
        next = owner())
        chain.push_back(next);
    auto identifiers = identifiersAmong(chain);
    const bool hidesSelected =
        m_visibility.mode == ScreenCaptureApplicationVisibilityMode::HideSelectedApplications;
    const bool isDialog = chain.size() > 1 && !isPopupMenu(m_connection, window);
    if (hidesSelected && isForAnyDocument(identifiers, isDialog))
        for (const QString& hidden : m_visibility.selected)
            if (LibreOffice::isAny(hidden)) identifiers.insert(hidden);
    const auto isInstalled = [this](const QString& identifier) {
        const auto [known, isNew] = m_areInstalled.try_emplace(identifier);
        if (isNew) known->second = m_installed.withIdentifier(identifier).has_value();
        return known->second;
    };
    if (identifiers.empty() || (hidesSelected && std::ranges::none_of(identifiers, isInstalled)))
        identifiers.merge(identifiersAmong(windowsOf(process).named | std::views::values));
    if (processOf(chain.back()) == process)
        identifiers.merge(identifiersAmong(windowsOf(process).served));
    return identifiers;
}

const VisibleWindows::ProcessWindows& VisibleWindows::windowsOf(qint64 process)
{
    if (!m_windows.empty()) return m_windows[process];
    const auto managed = clientWindows(m_connection);
    auto all = managed;
    std::ranges::copy(topLevelWindows(m_connection), std::back_inserter(all));
    const auto names = windowProperties(m_connection, all, XCB_ATOM_WM_CLASS);
    for (size_t index = 0; index < all.size(); ++index) {
        ProcessWindows& windows = m_windows[processOf(all[index])];
        windows.all.push_back(all[index]);
        if (!names[index].isEmpty()) windows.named.try_emplace(names[index], all[index]);
    }
    for (const xcb_window_t window : managed) {
        ProcessWindows& windows = m_windows[processOf(window)];
        windows.areManaged = true;
        const auto owner = idProperty(m_connection, window, XCB_ATOM_WM_TRANSIENT_FOR);
        if (processOf(owner) && processOf(owner) != processOf(window))
            windows.served.push_back(owner);
    }
    return m_windows[process];
}

std::set<QString> VisibleWindows::identifiersAmong(std::ranges::range auto&& windows)
{
    std::set<QString> identifiers;
    for (const xcb_window_t window : windows) {
        const auto [known, isNew] = m_identifiers.try_emplace(window);
        if (isNew) known->second = m_installed.ownerOfWindow(m_connection, window).identifier;
        identifiers.insert(known->second);
    }
    identifiers.erase(QString());
    return identifiers;
}

// It has nothing but popups, and they show what is typed into any window.
bool VisibleWindows::isOfInputMethod(xcb_window_t window)
{
    if (isInputPanelOfPlasma(m_connection, window)) return true;
    const ProcessWindows& windows = windowsOf(processOf(window));
    if (windows.areManaged) return false;
    const auto attributes = askAll<xcb_get_window_attributes, xcb_get_window_attributes_reply>(
        m_connection, windows.all);
    return std::ranges::none_of(attributes, [](const auto& known) {
        return known && known->map_state == XCB_MAP_STATE_VIEWABLE && !known->override_redirect;
    });
}

std::vector<VisibleWindow> VisibleWindows::onScreen()
{
    struct TopLevel {
        VisibleWindow shown;
        bool isFrame = false;
        bool holdsHidden = false;
    };
    struct Node {
        xcb_window_t window;
        size_t topLevel;
    };
    std::vector<TopLevel> topLevels;
    std::vector<Node> level;

    const auto stateOf = [this, property = atomNamed(m_connection, "WM_STATE")](
                             xcb_window_t window) {
        return managedStateOf(m_connection, window, property);
    };
    const auto windows = topLevelWindows(m_connection);
    const auto attributes =
        askAll<xcb_get_window_attributes, xcb_get_window_attributes_reply>(m_connection, windows);
    for (size_t index = 0; index < windows.size(); ++index) {
        if (!attributes[index] || attributes[index]->map_state != XCB_MAP_STATE_VIEWABLE
            || attributes[index]->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT
            || stateOf(windows[index]) == ManagedState::PutAway)
            continue;
        level.push_back({windows[index], topLevels.size()});
        topLevels.push_back({{windows[index], {}}});
    }

    while (!level.empty()) {
        std::vector<Node> nextLevel;
        const auto families =
            childWindows(m_connection, level | std::views::transform(&Node::window));
        for (size_t parent = 0; parent < level.size(); ++parent) {
            TopLevel& topLevel = topLevels[level[parent].topLevel];
            for (const xcb_window_t child : families[parent]) {
                nextLevel.push_back({child, level[parent].topLevel});
                if (clientOf(child) == clientOf(level[parent].window)) continue;
                // The window manager's frame shows as much as the application within it.
                if (const ManagedState state = stateOf(child); state != ManagedState::None) {
                    if (state == ManagedState::Shown && !topLevel.shown.content)
                        topLevel.shown.content = child;
                    topLevel.isFrame = true;
                    topLevel.holdsHidden |= !isVisible(child);
                } else if (!isVisible(child)) {
                    topLevel.shown.hiddenParts.push_back(child);
                }
            }
        }
        level = std::move(nextLevel);
    }

    // The window manager's own windows, such as its switcher, have previews of all others. So has
    // the one with which xscreensaver fades. Only others of the same client say whose it is.
    std::set<xcb_window_t> previewers{clientOf(windowManagerWindow(m_connection))};
    const auto names = windowProperties(m_connection, windows, XCB_ATOM_WM_CLASS);
    for (size_t index = 0; index < windows.size(); ++index)
        if (names[index].split('\0').value(1) == "XScreenSaver")
            previewers.insert(clientOf(windows[index]));
    std::vector<VisibleWindow> visible;
    for (auto& [shown, isFrame, holdsHidden] : topLevels) {
        if (isLogoutQuestion(m_connection, shown.content ? shown.content : shown.window)) continue;
        if (isFrame ? shown.content && !holdsHidden
                    : !previewers.contains(clientOf(shown.window)) && isVisible(shown.window)
                    && !(m_visibility.hidesAnything() && isOfInputMethod(shown.window)))
            visible.push_back(std::move(shown));
    }
    return visible;
}
