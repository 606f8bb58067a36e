#include "GeminiLiveUsage.h"

#include "live/values/LenientValues.h"

namespace {

// Far more than any session uses, yet the sum of many can't overflow.
constexpr qint64 greatestCount = 1'000'000'000'000;

qint64 countOf(const Json& object, JsonKeys keys)
{
    const Json* value = firstPresent(object, keys);
    const auto count = value ? lenientInteger(*value) : std::nullopt;
    return std::clamp(count.value_or(0), -greatestCount, greatestCount);
}

// Adds the lengths of all lists of queries, wherever they stand.
void countSearchQueries(const Json& value, GeminiLiveUsageSnapshot& snapshot)
{
    if (!value.is_structured()) return;
    for (const auto& [key, entry] : value.items()) {
        const bool isList = value.is_object() && entry.is_array();
        if (isList && (key == "webSearchQueries" || key == "web_search_queries"))
            snapshot.webSearchQueryCount += qint64(entry.size());
        else if (isList && (key == "imageSearchQueries" || key == "image_search_queries"))
            snapshot.imageSearchQueryCount += qint64(entry.size());
        else
            countSearchQueries(entry, snapshot);
    }
}

qint64& countFor(const QString& modality, GeminiLiveUsageTokenCounts& counts)
{
    if (modality == "text") return counts.text;
    if (modality == "audio") return counts.audio;
    if (modality == "image") return counts.image;
    if (modality == "video") return counts.video;
    if (modality == "document") return counts.document;
    return counts.other;
}

// What the details don't explain of the total counts as other.
GeminiLiveUsageTokenCounts tokenCounts(const Json& usage, const char* detailsKey, qint64 total)
{
    GeminiLiveUsageTokenCounts counts;
    qint64 explained = 0;
    for (const Json& entry : objectList(usage, detailsKey)) {
        const qint64 count = countOf(entry, {"tokenCount", "token_count"});
        if (count <= 0) continue;
        const QString modality = textValue(entry, {"modality"}).value_or(QString());
        countFor(modality.trimmed().toLower().remove("modality_"), counts) += count;
        explained += count;
    }
    counts.other += std::max<qint64>(0, total - explained);
    return counts;
}

}

bool isTrue(const Json& object, const char* key)
{
    const Json* value = firstPresent(object, {key});
    return value && *value == true;
}

bool endsModelTurn(const Json& serverContent)
{
    return isTrue(serverContent, "turnComplete") || isTrue(serverContent, "generationComplete");
}

std::optional<GeminiLiveUsageSnapshot> usageSnapshot(const Json& message)
{
    const Json* usage = objectValue(message, {"usageMetadata"});
    if (!usage) return std::nullopt;
    GeminiLiveUsageSnapshot snapshot{.promptTokenCount = countOf(*usage, {"promptTokenCount"}),
        .cachedContentTokenCount = countOf(*usage, {"cachedContentTokenCount"}),
        .candidatesTokenCount = countOf(*usage, {"responseTokenCount", "candidatesTokenCount"}),
        .toolUsePromptTokenCount = countOf(*usage, {"toolUsePromptTokenCount"}),
        .thoughtsTokenCount = countOf(*usage, {"thoughtsTokenCount"}),
        .totalTokenCount = countOf(*usage, {"totalTokenCount"})};
    snapshot.promptTokens = tokenCounts(*usage, "promptTokensDetails", snapshot.promptTokenCount);
    snapshot.cachedContentTokens =
        tokenCounts(*usage, "cacheTokensDetails", snapshot.cachedContentTokenCount);
    // Live sessions name them after the response, single requests after the candidates.
    const char* const answerDetails = usage->contains("responseTokensDetails")
        ? "responseTokensDetails"
        : "candidatesTokensDetails";
    snapshot.candidatesTokens = tokenCounts(*usage, answerDetails, snapshot.candidatesTokenCount);
    snapshot.toolUsePromptTokens =
        tokenCounts(*usage, "toolUsePromptTokensDetails", snapshot.toolUsePromptTokenCount);
    countSearchQueries(message, snapshot);
    if (const Json* content = objectValue(message, {"serverContent"}))
        snapshot.isFinalSnapshot = endsModelTurn(*content);
    return snapshot;
}
