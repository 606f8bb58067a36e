#include "launch/LaunchRequests.h"
#include "launch/LaunchArguments.h"

#include <gtest/gtest.h>

namespace {

TEST(LaunchArguments, TellLinksFromTheRest)
{
    const struct {
        QStringList arguments;
        QString link;
        bool isTest;
    } cases[] = {
        {{}, "", false},
        {{"quillfern://challenges/x?a=1"}, "quillfern://challenges/x?a=1", false},
        {{"-style", "fusion", "quillfern-dev://auth/callback"}, "quillfern-dev://auth/callback",
            false},
        {{"quillfern://projects/a.xctest?XCTest"}, "quillfern://projects/a.xctest?XCTest", false},
        {{"/tmp/Some.xctest"}, "", true},
        {{"-XCTest=all", "quillfern://x"}, "quillfern://x", true},
    };
    for (const auto& [arguments, link, isTest] : cases) {
        EXPECT_EQ(launchRequest(arguments).value_or(QUrl()).toString(), link);
        EXPECT_EQ(isRunningUnderTests({}, arguments), isTest) << qPrintable(arguments.join(' '));
    }
}

TEST(LaunchArguments, TestRunIsToldByTheEnvironment)
{
    const struct {
        const char* name;
        const char* value;
        bool isTest;
    } cases[] = {{"QUILLFERN_AGENT_TEST", "1", true}, {"QUILLFERN_AGENT_TEST", "true", false},
        {"QUILLFERN_AGENT_TEST", " 1", false}, {"XCTestBundlePath", "", true},
        {"XCTestConfigurationFilePath", "", true}};
    for (const auto& [name, value, isTest] : cases) {
        QProcessEnvironment environment;
        environment.insert(name, value);
        EXPECT_EQ(isRunningUnderTests(environment, {"quillfern"}), isTest) << name << value;
    }
}

TEST(LaunchRequests, WaitForTheStartAndKeepTheirOrder)
{
    const QUrl first("quillfern://1"), second("quillfern://2"), third("quillfern://3");
    LaunchRequests requests;
    requests.add(first);
    requests.add(std::nullopt);

    std::vector<LaunchRequest> handled;
    requests.handleWith([&](const LaunchRequest& request) {
        if (request == first) {
            requests.add(second);
            EXPECT_TRUE(handled.empty()) << "one after the other";
        }
        handled.push_back(request);
    });
    requests.add(third);
    EXPECT_EQ(handled, (std::vector<LaunchRequest>{first, std::nullopt, second, third}));
}

}
