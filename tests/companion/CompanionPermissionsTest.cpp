#include "companion/CompanionPermissions.h"

#include "service/HttpService.h"
#include "support/LiveCompanionStage.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;

namespace {

// Permissions on a desktop that gives nothing at first. Analytics events arrive at a service.
class CompanionPermissionsTest : public testing::Test {
protected:
    CompanionPermissionsTest()
    {
        service.route("POST", "/events",
            [this](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
                const Json event = request.json();
                events += fromJson<QString>(event["event"]) + " "
                    + event["properties"].value("permission", Json("")).get<std::string>().c_str();
                co_return ServiceReply::json(Json::object());
            });
        Configuration configuration;
        configuration.analytics = QUrl(QString("http://127.0.0.1:%1").arg(service.listen(0)));
        configuration.analyticsToken = "token";
        analytics.configureIfNeeded({}, configuration);
        desktop.mayReadScreen = desktop.mayWatchKeys = false;
    }
    void request(const QByteArray& jpeg)
    {
        picture = jpeg;
        permissions.requestScreenContentPermission();
        permissions.requestScreenContentPermission();
        EXPECT_TRUE(waitUntil([this] { return !state.isRequestingScreenContent(); }));
    }

    HttpService service;
    QStringList events;
    ManualClock clock{QDateTime::currentDateTimeUtc()};
    Settings settings;
    HttpClient http;
    QuillfernClientContext context{settings};
    QuillfernAnalytics analytics{context, http};
    FakePermissions desktop;
    GeminiLiveShortcutMonitor shortcuts{settings};
    LiveSessionState session;
    CompanionState state;
    EventTracker tracker{analytics, context, session, state};
    QByteArray picture;
    int pictures = 0;
    CompanionPermissions permissions{{.state = state,
        .desktop = desktop,
        .shortcuts = shortcuts,
        .takePicture = [this](double, std::stop_token) -> Task<QByteArray> {
            ++pictures;
            if (picture.isEmpty()) throw std::runtime_error("no screen");
            co_return picture;
        },
        .analytics = analytics,
        .events = tracker,
        .settings = settings,
        .clock = clock}};
};

TEST_F(CompanionPermissionsTest, TellsWhatWasGrantedMeanwhile)
{
    permissions.refreshPermissions();
    permissions.start();
    EXPECT_EQ(permissions.permissionStatus(), CompanionPermissionStatus{.hasMicrophone = true});

    desktop.mayReadScreen = desktop.mayWatchKeys = true;
    clock.advance(1500ms);
    EXPECT_FALSE(permissions.hasRequiredLivePermissions());
    settings.set("hasScreenContentPermission", true);
    clock.advance(1500ms);
    EXPECT_TRUE(permissions.hasAllPermissions());

    // What was seen to work once stays; the keys are looked at anew.
    desktop.mayReadScreen = desktop.mayWatchKeys = false;
    clock.advance(3s);
    EXPECT_TRUE(permissions.hasRequiredLivePermissions());
    EXPECT_FALSE(permissions.hasAllPermissions());
    ASSERT_TRUE(waitUntil([&] { return events.size() >= 3; }));
    EXPECT_EQ(events,
        QStringList({"permission_granted accessibility", "permission_granted screen_recording",
            "all_permissions_granted "}));
}

TEST_F(CompanionPermissionsTest, OnlyAPictureProvesThatTheScreenCanBeRead)
{
    request({});
    request("no picture");
    EXPECT_FALSE(state.hasScreenContentPermission());
    EXPECT_EQ(pictures, 2);

    request(LiveCompanionStage::blankPicture());
    EXPECT_TRUE(state.hasScreenContentPermission());
    EXPECT_TRUE(settings.flag("hasScreenContentPermission"));
    request({});
    EXPECT_TRUE(state.hasScreenContentPermission());
    ASSERT_TRUE(waitUntil([&] { return !events.isEmpty(); }));
    EXPECT_EQ(events, QStringList("permission_granted screen_content"));
}

}
