#include "CompanionAppDelegate.h"

#include "PopupStyle.h"
#include "account/KeychainSupabaseAuthTokenStore.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "bar/windows/AdaptiveBarDisplays.h"
#include "bar/windows/AdaptiveBarWindows.h"
#include "base/Environment.h"
#include "platform/LoginItem.h"

#include <QApplication>

static const QProcessEnvironment& environment()
{
    static const QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    return environment;
}

CompanionAppDelegate::CompanionAppDelegate(
    const Configuration& configuration, SingleInstance& instance)
    : m_configuration(configuration)
    , m_instance(instance)
    , m_settings(configuration.settingsPath())
    , m_dockIcon(m_settings)
    , m_taskBar(m_dockIcon.isDockIconVisible())
    , m_dockIconChanges(m_dockIcon.isDockIconVisible.observeChanges(
          [this](bool isVisible) { m_taskBar.setVisible(isVisible); }))
    , m_clientContext(m_settings, configuration)
    , m_backend{apiBaseURL(environment(), configuration), m_http, m_clientContext}
    , m_analytics(m_clientContext, m_http)
    , m_updater(websiteBaseURL(environment(), configuration))
    , m_account(AccountConfiguration(environment(), configuration), m_settings, m_http, m_clock,
          m_analytics, makeDefaultTokenStore(environment(), configuration), openInBrowser)
    , m_devices(m_settings, m_notifications, m_clock)
    , m_providers(
          {m_backend, [this](std::stop_token stop) { return m_account.validAccessToken(stop); }},
          m_settings, m_clock)
    , m_appearance(m_settings)
    , m_palette(m_settings)
    , m_pages(PAGES, openInBrowser)
    , m_companion(companionServices())
    , m_lockChanges(m_screenLock.isLocked.observeChanges([this](bool isLocked) {
        m_companion.session().setScreenLocked(isLocked);
        if (!isLocked) m_companion.storage().refresh();
    }))
    , m_voiceChanges(m_companion.session().state().isVoiceHeard.observeChanges(
          [this](bool) { m_screenLock.putOff(); }))
    , m_panels(panelServices(), [this] {
        m_isReopening = true;
        quit();
    })
{
}

CompanionAppDelegate::~CompanionAppDelegate() { m_instance.stopListening(); }

CompanionSurroundings CompanionAppDelegate::companionServices()
{
    return {.account = m_account,
        .backend = m_backend,
        .makeClient =
            [this](auto provider, auto setup) {
                return m_providers.makeClient(provider, std::move(setup));
            },
        .standardProvider = standardProvider(environment()),
        .inputs = m_devices.inputs(),
        .takePicture =
            [this](double seconds, std::stop_token stop) {
                return m_devices.snapshots().captureJPEGFrame(seconds, stop);
            },
        .permissions = m_devices.permissions(),
        .screens = connectedBarScreens,
        .makeBarWindows =
            [this](AdaptiveBarManager& bar) {
                return std::make_unique<AdaptiveBarWindows>(
                    AdaptiveBarWindow::Services{.manager = bar,
                        .engine = m_pages,
                        .appearance = m_appearance,
                        .palette = m_palette,
                        .isScreenLocked = m_screenLock.isLocked,
                        .clock = m_clock});
            },
        .analytics = m_analytics,
        .clientContext = m_clientContext,
        .notifications = m_notifications,
        .settings = m_settings,
        .clock = m_clock};
}

CompanionPanelServices CompanionAppDelegate::panelServices()
{
    return {{.companion = m_companion,
                .account = m_account,
                .engine = m_pages,
                .appearance = m_appearance,
                .analytics = m_analytics,
                .notifications = m_notifications,
                .settings = m_settings,
                .clock = m_clock},
        m_dockIcon, m_devices.visibility(), m_configuration, companionServices().makeClient,
        [this] { m_updater.checkForUpdates(); }, [this] { quit(); }};
}

void CompanionAppDelegate::finishLaunching(const LaunchRequest& request)
{
    m_instance.listen([this](const LaunchRequest& further) { m_requests.add(further); });
    if (request) m_requests.add(request);

    qInfo("🎯 quillfern: Starting...");
    qInfo("🎯 quillfern: Version %s", qPrintable(m_configuration.version));
    const QString& toolTipDelay = UserDefaultsKeyCatalog::NSInitialToolTipDelay;
    m_settings.registerDefault(toolTipDelay, 0);
    QApplication::setStyle(
        new PopupStyle(m_settings.value<int>(toolTipDelay).value_or(0), m_palette));
    m_analytics.configureIfNeeded();
    if (const auto userID = m_account.storedUserID())
        m_analytics.identify(*userID, m_account.signedInEmail().value_or(QString()));
    m_analytics.capture("app_opened");
    m_companion.start();
    m_panels.showAtLaunch();
    registerAsLoginItem();

    QObject::connect(
        qApp, &QGuiApplication::applicationStateChanged, &m_context, [this](auto state) {
            if (state == Qt::ApplicationActive) m_companion.memory().challenges.refreshCurrentDay();
        });
    m_requests.handleWith([this](const LaunchRequest& further) {
        m_screenLock.noteUse(); // by a link, or from the desktop's menu
        m_panels.handle(further);
    });
}

void CompanionAppDelegate::quit()
{
    if (m_ending.isRunning()) return;
    m_instance.stopListening(); // a further start waits for our end, and then starts itself
    m_panels.close();
    m_ending.start([this](std::stop_token stop) -> Task<> {
        co_await m_companion.finish(stop);
        QCoreApplication::exit();
    });
}

void CompanionAppDelegate::registerAsLoginItem() const
{
    // What starts the program may have to start more than it.
    const LoginItem item(m_configuration.identifier, "Quillfern",
        environmentText(environment(), "QUILLFERN_START_COMMAND")
            .value_or(QCoreApplication::applicationFilePath()));
    if (item.status() != LoginItem::Status::NotRegistered) return;
    const QString error = item.registerItem();
    if (error.isEmpty())
        qInfo("🎯 quillfern: Registered as login item");
    else
        qWarning("⚠️ quillfern: Failed to register as login item: %s", qPrintable(error));
}
