#include "platform/DesktopHabits.h"

#include "Xcb.h"
#include "platform/WindowHints.h"

#include <QProcess>
#include <QScreen>
#include <QSettings>
#include <QStandardPaths>

// A panel tells how far it reaches from the edge of the whole desktop, in pixels.
static QRect besidePanels(const QScreen& screen)
{
    const double scale = screen.devicePixelRatio();
    const QRect whole(screen.geometry().topLeft(), screen.geometry().size() * scale);
    QRect free = whole;
    xcb_connection_t* const connection = displayConnection();
    const QRect desktop = frameOf(connection, rootWindow(connection)).value_or(whole);
    const xcb_atom_t property = atomNamed(connection, "_NET_WM_STRUT_PARTIAL");
    for (const xcb_window_t window : clientWindows(connection)) {
        const auto reach = idsProperty(connection, window, property);
        if (reach.size() < 4) continue; // no panel
        const auto frame = frameOf(connection, window);
        if (!frame || !whole.contains(frame->center())) continue;
        free &= desktop.adjusted(int(reach[0]), int(reach[2]), -int(reach[1]), -int(reach[3]));
    }
    return {pointOf(free.topLeft(), screen), free.size() / scale};
}

// The desktop tells one rectangle for all screens. Where they differ in size, it may leave out far
// more of one than any panel takes, or all of it, and no panel of a smaller one.
QRect workAreaOf(const QScreen& screen)
{
    const QRect whole = screen.geometry();
    const QRect free = screen.availableGeometry();
    const QSize least = whole.size() * 0.8;
    const bool isLikely = free.width() >= least.width() && free.height() >= least.height();
    if (screen.virtualSiblings().size() == 1) return free;
    return (isLikely ? free : whole) & besidePanels(screen);
}

int roomForNotifications()
{
    xcb_connection_t* connection = displayConnection();
    const bool isGnome = connection && windowManagerName(connection) == "GNOME Shell";
    return isGnome ? 140 : 0; // for two lines and a row of buttons
}

// Empty where there is no such setting
static QString settingOfGnome(const QString& schema, const QString& key)
{
    QProcess question;
    question.start("gsettings", {"get", schema, key});
    return question.waitForFinished(2000) ? QString(question.readAll().trimmed()) : QString();
}

static bool isDesktop(const QString& name)
{
    return qEnvironmentVariable("XDG_CURRENT_DESKTOP").split(':').contains(name);
}

bool doesGnomeSwitchLayoutsByAltShift()
{
    static const QRegularExpression altShift("(?i)'<(alt>shift|shift>alt)_[lr]'");
    return isDesktop("GNOME")
        && settingOfGnome("org.gnome.desktop.wm.keybindings", "switch-input-source")
               .contains(altShift);
}

// Desktops tell it to all toolkits by XSETTINGS, under GTK's name. Plasma needs a further package
// for that, and GNOME doesn't when they have been off since the login.
bool areAnimationsSwitchedOff()
{
    if (isDesktop("KDE")) {
        const QString path =
            QStandardPaths::locate(QStandardPaths::GenericConfigLocation, "kdeglobals");
        const QSettings plasma(path, QSettings::IniFormat);
        return plasma.value("KDE/AnimationDurationFactor", 1).toDouble() == 0;
    }
    if (isDesktop("GNOME"))
        return settingOfGnome("org.gnome.desktop.interface", "enable-animations") == "false";
    const XcbConnection own = openXcbConnection();
    xcb_connection_t* const connection = own.get();
    if (xcb_connection_has_error(connection)) return false;
    const QByteArray settings = windowProperty(connection,
        selectionOwner(connection, "_XSETTINGS_S0"), atomNamed(connection, "_XSETTINGS_SETTINGS"));
    // A serial number and the value follow the name, which needs no padding.
    const QByteArray name = "Gtk/EnableAnimations";
    const qsizetype found = settings.indexOf(name);
    return found >= 0 && settings.mid(found + name.size() + 4, 4) == QByteArray(4, 0);
}
