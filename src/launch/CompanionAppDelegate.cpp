#include "CompanionAppDelegate.h"

#include "ToolTipStyle.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "platform/LoginItem.h"

#include <QApplication>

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
    , m_analytics(m_clientContext, m_http)
    , m_updater(websiteBaseURL(QProcessEnvironment::systemEnvironment(), configuration))
{
}

CompanionAppDelegate::~CompanionAppDelegate() { m_instance.stopListening(); }

void CompanionAppDelegate::finishLaunching(const LaunchRequest& request)
{
    m_instance.listen([this](const LaunchRequest& further) { m_requests.add(further); });
    if (request) m_requests.add(request);

    qInfo("🎯 quillfern: Starting...");
    qInfo("🎯 quillfern: Version %s", qPrintable(m_configuration.version));
    const QString& toolTipDelay = UserDefaultsKeyCatalog::NSInitialToolTipDelay;
    m_settings.registerDefault(toolTipDelay, 0);
    QApplication::setStyle(new ToolTipStyle(m_settings.value<int>(toolTipDelay).value_or(0)));
    m_analytics.configureIfNeeded();
    m_analytics.capture("app_opened");
    registerAsLoginItem();
}

void CompanionAppDelegate::registerAsLoginItem() const
{
    const LoginItem item(
        m_configuration.identifier, "Quillfern", QCoreApplication::applicationFilePath());
    if (item.status() != LoginItem::Status::NotRegistered) return;
    const QString error = item.registerItem();
    if (error.isEmpty())
        qInfo("🎯 quillfern: Registered as login item");
    else
        qWarning("⚠️ quillfern: Failed to register as login item: %s", qPrintable(error));
}
