#pragma once

#include "panels/CompanionPageState.h"
#include "support/LiveCompanionStage.h"
#include "webpanel/WebPanelPage.h"

#include <gtest/gtest.h>

// A program whose panels have real windows. The companion's time stands still.
struct PanelStage : LiveCompanionStage {
    using LiveCompanionStage::LiveCompanionStage;

    PanelServices panelServices()
    {
        return {.companion = *companion,
            .account = *account,
            .engine = engine,
            .appearance = appearance,
            .analytics = analytics,
            .notifications = notifications,
            .settings = settings,
            .clock = panelClock};
    }
    CompanionPanelServices companionPanelServices()
    {
        return {panelServices(), dockIcon, screenCapture, configuration, services().makeClient,
            [this] { asked += "updates"; }, [this] { asked += "quit"; }};
    }

    QStringList asked;
    std::vector<QString> openedLinks;
    WebPanelEngine engine{
        PAGES, [this](const QUrl& url) { openedLinks.push_back(url.toString()); }};
    QuillfernAppearanceSettings appearance{settings};
    SystemClock panelClock;
    DockIconVisibilityManager dockIcon{settings};
    const InstalledApplications installed{QStringList()};
    const Published<std::vector<ApplicationIdentity>> running;
    ScreenCaptureApplicationVisibilitySettings screenCapture{
        settings, notifications, installed, running};
    const Configuration configuration;
};

// What the page gets for an action. Fails the test when it is answered otherwise than once.
inline Json post(WebPanelPage& page, const QString& type, const Json& payload = Json::object())
{
    std::vector<Json> answers;
    page.handleWebPanelAction(
        type, payload, WebPanelCompletion([&](const QByteArray& value, const QString& error) {
            answers.push_back(error.isEmpty() ? Json::parse(value.toStdString()) : toJson(error));
        }));
    EXPECT_EQ(answers.size(), 1) << qPrintable(type);
    return answers.empty() ? Json() : answers.front();
}
