#include "GeminiLiveSessionContextSupplement.h"

#include "base/Text.h"
#include "live/values/LenientValues.h"

#include <QRegularExpression>

namespace {

// A model sends a list of texts, or one text with lines or semicolons between the items.
QStringList normalizedSupplementItems(const Json* value, qsizetype maxLength)
{
    QStringList candidates;
    if (value && value->is_array()) {
        for (const Json& item : *value)
            if (item.is_string()) candidates += fromJson<QString>(item);
    } else if (value && value->is_string()) {
        static const QRegularExpression separators("[\n;]");
        candidates = fromJson<QString>(*value).split(separators);
    }
    std::set<QString> seen;
    QStringList items;
    for (const QString& candidate : candidates) {
        if (items.size() == 6) break;
        const QString text = candidate.simplified();
        // Compared whole: items that differ behind the cut are two.
        if (!text.isEmpty() && seen.insert(text.toLower()).second)
            items += firstCharacters(text, maxLength);
    }
    return items;
}

}

GeminiLiveSessionContextSupplement
GeminiLiveSessionContextSupplement::parseContextSupplementArguments(const Json& arguments)
{
    const auto items = [&arguments](JsonKeys keys, qsizetype maxLength) {
        return normalizedSupplementItems(firstPresent(arguments, keys), maxLength);
    };
    const QString sureness = textValue(arguments, {"confidence"}).value_or(QString());
    return {.visualContextNotes = items({"visualContextNotes", "visual_context_notes"}, 260),
        .implicitDecisions = items({"implicitDecisions", "implicit_decisions"}, 220),
        .unrecordedBlockers = items({"unrecordedBlockers", "unrecorded_blockers"}, 220),
        .confidence =
            valueNamed<Confidence>(sureness.trimmed().toLower()).value_or(Confidence::Low)};
}
