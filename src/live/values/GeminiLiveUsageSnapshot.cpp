#include "GeminiLiveUsageSnapshot.h"

Json GeminiLiveUsageSnapshot::analyticsProperties(
    const QString& sessionID, qint64 snapshotSequence) const
{
    Json properties = {{"session_id", toJson(sessionID)}, {"snapshot_sequence", snapshotSequence}};
    if (isFinalSnapshot) properties["is_final_snapshot"] = true;

    const auto add = [&properties](const std::string& key, qint64 count) {
        if (count > 0) properties[key] = count;
    };
    const auto addSplit = [&add](const std::string& prefix, const GeminiLiveUsageTokenCounts& of) {
        add(prefix + "_text_token_count", of.text);
        add(prefix + "_audio_token_count", of.audio);
        add(prefix + "_image_token_count", of.image);
        add(prefix + "_video_token_count", of.video);
        add(prefix + "_document_token_count", of.document);
        add(prefix + "_other_token_count", of.other);
    };
    add("prompt_token_count", promptTokenCount);
    add("cached_content_token_count", cachedContentTokenCount);
    add("candidates_token_count", candidatesTokenCount);
    add("tool_use_prompt_token_count", toolUsePromptTokenCount);
    add("thoughts_token_count", thoughtsTokenCount);
    add("total_token_count", totalTokenCount);
    addSplit("prompt", promptTokens);
    addSplit("cached_content", cachedContentTokens);
    addSplit("candidates", candidatesTokens);
    addSplit("tool_use_prompt", toolUsePromptTokens);
    add("web_search_query_count", webSearchQueryCount);
    add("image_search_query_count", imageSearchQueryCount);
    add("search_query_count", webSearchQueryCount + imageSearchQueryCount);
    return properties;
}
