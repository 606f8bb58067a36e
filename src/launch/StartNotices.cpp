#include "StartNotices.h"

#include "app/QuillfernAppearanceSettings.h"
#include "app/QuillfernIcon.h"
#include "app/WebUILocale.h"
#include "base/Localized.h"
#include "base/Text.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QMessageBox>
#include <QPushButton>

static QString titleOf(DisplayProblem::Kind problem)
{
    return problem == DisplayProblem::Kind::WaylandSession
        ? localized("Quillfern needs an Xorg session")
        : localized("Quillfern can't see this screen");
}

static QString wayOn(DisplayProblem::Kind problem)
{
    return problem == DisplayProblem::Kind::WaylandSession
        ? localized("This is a Wayland session, in which Quillfern can't see your screen. Log out, "
                    "and choose the session “on Xorg” (or “X11”) when you log in again.")
        : localized("Its display lacks the extension Composite, as it does in a session from afar "
                    "through X2Go. Log in at the computer itself.");
}

static bool notify(const QString& iconName, DisplayProblem::Kind problem)
{
    QDBusMessage call = QDBusMessage::createMethodCall("org.freedesktop.Notifications",
        "/org/freedesktop/Notifications", "org.freedesktop.Notifications", "Notify");
    call.setArguments({QString("Quillfern"), 0U, iconName, titleOf(problem), wayOn(problem),
        QStringList(), QVariantMap(), -1});
    constexpr int longest = 5000; // milliseconds
    return QDBusConnection::sessionBus().call(call, QDBus::Block, longest).type()
        == QDBusMessage::ReplyMessage;
}

// Tells whether it was answered by OK, and not just closed.
static bool showWindow(const QString& title, const QString& text,
    const Configuration& configuration, SingleInstance& instance, const QString& otherChoice = {})
{
    const QString path = configuration.settingsPath();
    const Settings settings(Settings::isDamaged(path) ? QString() : path);
    const QuillfernPalette palette(settings);
    QMessageBox notice(QMessageBox::NoIcon, "Quillfern", title);
    notice.setInformativeText(text);
    notice.setIconPixmap(quillfernIcon().pixmap(48));
    notice.setStyleSheet(
        fillFormat("* { background: %@; color: %@; font: 14px Lato, Carlito, sans-serif }"
                   "#qt_msgbox_label, #qt_msgbox_informativelabel { min-width: 340px }"
                   "#qt_msgbox_label { font-weight: 600 }"
                   "QPushButton { background: %@; border-radius: 8px; padding: 7px 16px }",
            {palette.background().name(), palette.primaryText().name(), palette.surface().name()}));
    if (!otherChoice.isEmpty()) notice.addButton(otherChoice, QMessageBox::RejectRole);
    QPushButton* const ok = notice.addButton(localized("OK"), QMessageBox::AcceptRole);
    notice.setDefaultButton(ok);
    // Whoever starts it again is shown this one.
    instance.listen([&notice](const LaunchRequest&) {
        notice.raise();
        notice.activateWindow();
    });
    notice.exec();
    instance.stopListening();
    return notice.clickedButton() == ok;
}

void showDisplayNotice(int argc, char** argv, DisplayProblem::Kind problem,
    const Configuration& configuration, SingleInstance& instance, NoticeForm form)
{
    const auto texts = programTexts(preferredWebUILocale());
    if (form == NoticeForm::Notification) {
        const QCoreApplication application(argc, argv);
        QCoreApplication::installTranslator(texts.get());
        if (notify(configuration.identifier, problem)) return;
    }
    const QApplication application(argc, argv);
    QCoreApplication::installTranslator(texts.get());
    QApplication::setWindowIcon(quillfernIcon());
    showWindow(titleOf(problem), wayOn(problem), configuration, instance);
}

bool showSettingsNotice(const Configuration& configuration, SingleInstance& instance)
{
    return showWindow(localized("Quillfern can't read its settings"),
        localizedFormat(
            "Mend %@ before you choose OK. Else Quillfern begins with new settings, which hide no "
            "application. The old ones then stay beside them, as settings.json.unreadable-…",
            {configuration.settingsPath()}),
        configuration, instance, localized("Quit"));
}
