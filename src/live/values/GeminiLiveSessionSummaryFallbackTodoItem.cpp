#include "GeminiLiveSessionSummaryFallbackTodoItem.h"

#include "base/Text.h"

#include <QRegularExpression>

std::vector<GeminiLiveSessionSummaryFallbackTodoItem>
GeminiLiveSessionSummaryFallbackTodoItem::parseItems(const std::optional<QString>& text)
{
    // An item runs on, over line breaks too, until the next numbered entry.
    static const QRegularExpression entry(R"(\d+\.\s+\[([^\]]+)\]\s+(.+?)(?=\s+\d+\.\s+\[|$))",
        QRegularExpression::DotMatchesEverythingOption
            | QRegularExpression::UseUnicodePropertiesOption);

    std::vector<GeminiLiveSessionSummaryFallbackTodoItem> items;
    for (const auto& match : entry.globalMatch(text.value_or(QString()).trimmed())) {
        const QString status = match.captured(1).trimmed();
        const auto item = normalizedSingleLineText(match.captured(2), 220);
        if (!status.isEmpty() && item) items.push_back({status, *item});
    }
    return items;
}
