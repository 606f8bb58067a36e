#include "MenuBarPanelManager.h"

#include "LaunchSurface.h"
#include "PanelPlacement.h"
#include "app/QuillfernIcon.h"

#include <QGuiApplication>

using namespace std::chrono_literals;

static bool isDevelopmentBuild(const CompanionPanelServices& services)
{
    return services.configuration.identifier.endsWith(".dev");
}

MenuBarPanelManager::MenuBarPanelManager(const CompanionPanelServices& services, Ways ways)
    : m_services(services)
    , m_ways(std::move(ways))
    , m_page(
          "companion/state", [this] { return companionPageState(m_services, m_selectedPage); },
          services.appearance, services.clock)
    , m_panel(services.engine, "companion", m_page)
    , m_actions(m_page, services, [this] { hidePanel(); })
    , m_tray(isDevelopmentBuild(services) ? developmentIcon() : quillfernIcon(),
          isDevelopmentBuild(services) ? "Quillfern Dev" : "Quillfern", [this] { togglePanel(); })
    , m_doubleClick(services.clock, [] {})
    , m_clickCheck(services.clock, [this] { hideAfterClickElsewhere(); })
{
    followCompanion(m_page, m_services);
    answerPanelActions();
    observeNotifications();
}

void MenuBarPanelManager::observeNotifications()
{
    Notifications& center = m_services.notifications;
    const auto observe = [&](auto notification, auto observer) {
        QObject::connect(&center, notification, &m_context, observer);
    };
    const auto showHomePage = [this, &center] {
        m_selectedPage = CompanionPanelPage::Home;
        if (showPanelIfReady()) center.quillfernOpenHomePage();
    };
    observe(&Notifications::quillfernDismissPanel, [this] { hidePanel(); });
    observe(&Notifications::quillfernShowHomePanel, showHomePage);
    observe(&Notifications::quillfernToggleHomePanel, [this, showHomePage] {
        if (m_panel.isVisible())
            hidePanel();
        else
            showHomePage();
    });
    observe(&Notifications::quillfernShowSettingsPanel, [this, &center] {
        openSettingsPage();
        if (showPanelIfReady()) center.quillfernOpenSettingsPage();
    });
    observe(&Notifications::quillfernShowChallengesPanel, [this] {
        hidePanel();
        m_ways.showChallenges();
    });
    observe(&Notifications::quillfernPanelLayoutDidChange,
        [this] { later(&m_context, [this] { placeAgain(); }); });
}

void MenuBarPanelManager::answerPanelActions()
{
    for (const char* type : {"close", "companion/close"})
        m_page.on(type, [this](const Json&) { hidePanel(); });
    for (const char* type : {"companion/openHomePage", "companion/back"})
        m_page.on(type, [this](const Json&) {
            openHomePage();
            m_page.sendNow();
        });
    m_page.on("companion/openSettingsPage", [this](const Json&) {
        openSettingsPage();
        m_services.analytics.capture("settings_opened", {{"source", "panel_button"}});
        m_page.sendNow();
    });
    m_page.on("companion/showOnboarding", [this](const Json& payload) {
        const QString name = textIn(payload, "step").value_or(QString());
        const auto step =
            name == "shortcut" ? OnboardingStep::FirstSession : valueNamed<OnboardingStep>(name);
        hidePanel();
        m_ways.showOnboarding(step == OnboardingStep::Home ? OnboardingStep::FirstSession
                                                           : step.value_or(OnboardingStep::SignIn));
    });
    m_page.on("companion/showHistory", [this](const Json& payload) {
        hidePanel();
        m_ways.showHistory(
            namedValueIn<HistoryPanelTab>(payload, "tab").value_or(HistoryPanelTab::Projects));
    });
    m_page.on("companion/showChallenges", [this](const Json&) {
        hidePanel();
        m_ways.showChallenges();
    });
    m_contentHeight.follow(
        m_page, [this](double wanted) { return companionPanelHeight(wanted, screenOf(place())); },
        [this] { placeAgain(); });
    m_page.hideOnChangeOf("page");
}

void MenuBarPanelManager::showPanel()
{
    m_clickCheck.cancel();
    m_panel.showExactlyAt(place());
    m_panel.window()->host().dragOverlay().onGrabbed = [this] { m_isMovedByUser = true; };
    m_clicksElsewhere.emplace([this] { m_clickCheck.schedule(300ms); });
}

void MenuBarPanelManager::hidePanel()
{
    m_panel.hide();
    m_isMovedByUser = false;
    openHomePage();
    m_services.notifications.quillfernPanelDidHide();
    if (m_panel.window())
        m_panel.window()->host().sendMessage("companion/panelDidHide", Json::object());
    m_clicksElsewhere.reset();
    // The click on the tray icon was such a click, too, and the next one may open the panel.
    m_clickCheck.cancel();
}

void MenuBarPanelManager::hideAfterClickElsewhere()
{
    // A click that leaves a text field of the panel the keyboard was on an on-screen keyboard.
    if (m_panel.window()->isActiveWindow()
        && QInputMethod::queryFocusObject(Qt::ImEnabled, QVariant()).toBool())
        return;
    // Somebody who still has to allow something does that in other windows.
    const bool isActive = QGuiApplication::applicationState() == Qt::ApplicationActive;
    if (isActive || m_services.companion.permissions().hasAllPermissions()) hidePanel();
}

void MenuBarPanelManager::togglePanel()
{
    if (!isReady()) return;
    // The second half of a double click would undo what the first one did. Some trays tell of both.
    if (m_panel.isVisible() && !m_doubleClick.isPending()) return hidePanel();
    m_doubleClick.schedule(500ms);
    showPanel();
}

bool MenuBarPanelManager::showPanelIfReady()
{
    if (!isReady()) return false;
    showPanel();
    return true;
}

bool MenuBarPanelManager::isReady()
{
    const auto step = launchSurfaceDecision(m_services);
    if (!step) return true;
    hidePanel();
    m_ways.showOnboarding(*step);
    return false;
}

void MenuBarPanelManager::openHomePage()
{
    m_selectedPage = CompanionPanelPage::Home;
    // Or the next keys that are held together anywhere would become the talk key.
    m_services.companion.shortcuts().cancelHoldShortcutRecording();
}

void MenuBarPanelManager::openSettingsPage()
{
    m_selectedPage = CompanionPanelPage::Settings;
    m_services.screenCapture.refreshAvailableApplications();
    m_services.screenCapture.setMode(
        ScreenCaptureApplicationVisibilityMode::HideSelectedApplications);
}

void MenuBarPanelManager::placeAgain()
{
    if (m_panel.isVisible()) m_panel.setGeometry(place());
}

QRect MenuBarPanelManager::place() const
{
    const int height = m_contentHeight.pixels();
    const QRect panel = m_panel.geometry();
    if (m_isMovedByUser)
        return movedInto(screenOf(panel), {panel.topLeft(), QSize(panel.width(), height)});
    const auto icon = m_tray.geometry();
    if (icon) return companionPanelFrame(icon, screenOf(*icon), height);
    // The pointer may be on another screen by now.
    return companionPanelFrame(
        icon, m_panel.isVisible() ? screenOf(panel) : screenUnderPointer(), height);
}

double companionPanelHeight(double contentHeight, const QRect& screen)
{
    constexpr double lowest = 128;
    const double highest = std::clamp<double>(screen.height() - 8, lowest, 620);
    return std::clamp(contentHeight, lowest, highest);
}

QRect companionPanelFrame(const std::optional<QRect>& icon, const QRect& screen, int contentHeight)
{
    constexpr int width = 320;
    constexpr int margin = 8;
    constexpr int gap = 4; // to the icon
    QRect panel(0, screen.top() + 12, width, int(companionPanelHeight(contentHeight, screen)));

    const int leftmost = screen.left() + margin;
    const int rightmost = screen.left() + screen.width() - width - margin;
    const int wanted = icon ? icon->left() + (icon->width() - width) / 2 : rightmost - 4;
    panel.moveLeft(rightmost < leftmost ? centeredIn(screen, panel.size()).left()
                                        : std::clamp(wanted, leftmost, rightmost));
    if (!icon) return panel;

    panel.moveTop(icon->top() + icon->height() + gap);
    if (panel.bottom() > screen.bottom()) panel.moveTop(icon->top() - gap - panel.height());
    return movedInto(screen, panel);
}
