#include "LaunchArguments.h"

#include "app/Configuration.h"

static bool isLink(const QString& argument)
{
    return !argument.startsWith('-') && !QUrl(argument).scheme().isEmpty();
}

LaunchRequest launchRequest(const QStringList& arguments)
{
    const auto link = std::ranges::find_if(arguments, isLink);
    return link == arguments.end() ? std::nullopt : LaunchRequest(*link);
}

bool isRunningUnderTests(const QProcessEnvironment& environment, const QStringList& arguments)
{
    // A link may hold any text, and must not turn the program off.
    const auto namesTest = [](const QString& argument) {
        return !isLink(argument) && (argument.contains("XCTest") || argument.contains(".xctest"));
    };
    return isRunningTests(environment) || std::ranges::any_of(arguments, namesTest);
}
