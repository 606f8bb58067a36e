#pragma once

#include <QString>

#include <optional>
#include <vector>

// One entry of a plan text such as "1. [done] Draft the script", for the summary that is made
// without the service.
struct GeminiLiveSessionSummaryFallbackTodoItem {
    QString statusText;
    QString itemText;

    static std::vector<GeminiLiveSessionSummaryFallbackTodoItem> parseItems(
        const std::optional<QString>& text);

    bool operator==(const GeminiLiveSessionSummaryFallbackTodoItem&) const = default;
};
