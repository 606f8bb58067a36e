#include "OpenAIRealtimeWebSearchClient.h"

#include "base/JsonText.h"
#include "base/Localized.h"
#include "base/Text.h"
#include "live/values/LenientValues.h"

namespace {

QStringList normalizedDomains(const Json* value)
{
    QStringList domains;
    if (!value || !value->is_array()) return domains;
    for (const Json& entry : *value) {
        if (domains.size() == 4) break;
        if (!entry.is_string()) continue;
        const QString domain = firstCharacters(fromJson<QString>(entry).trimmed(), 80);
        if (!domain.isEmpty() && !domains.contains(domain, Qt::CaseInsensitive)) domains += domain;
    }
    return domains;
}

QString refusalText(const HttpReply& reply)
{
    const auto refusal = LiveServiceRefusal::of(reply);
    if (refusal.serverCode() == "openai_realtime_search_not_configured")
        return localized("Web search is not configured on the Quillfern API.");
    if (const auto message = refusal.displayMessage()) return *message;
    const QString format = localizable("Web search failed (%d): %@");
    const QString body = reply.body.isValidUtf8() ? QString::fromUtf8(reply.body)
                                                  : QString("Unknown web search error");
    return localizedFormat(format, {QString::number(reply.status), body});
}

}

std::optional<OpenAIRealtimeWebSearchRequest> OpenAIRealtimeWebSearchRequest::fromArguments(
    const Json& arguments)
{
    const auto query = nonEmptyText(arguments, {"query"});
    if (!query) return std::nullopt;
    OpenAIRealtimeWebSearchRequest request{.query = *query,
        .includeDomains =
            normalizedDomains(firstPresent(arguments, {"include_domains", "includeDomains"})),
        .excludeDomains =
            normalizedDomains(firstPresent(arguments, {"exclude_domains", "excludeDomains"}))};
    if (const Json* value = firstPresent(arguments, {"recency_days", "recencyDays"}))
        if (const auto days = lenientInteger(*value))
            request.recencyDays = std::clamp<qint64>(*days, 1, 365);
    const auto type = nonEmptyText(arguments, {"search_type", "searchType"});
    if (type && QStringList{"instant", "fast", "auto"}.contains(type->toLower()))
        request.searchType = type->toLower();
    return request;
}

Task<OpenAIRealtimeWebSearchResponse> OpenAIRealtimeWebSearchClient::search(
    OpenAIRealtimeWebSearchRequest request, std::optional<QString> liveSessionID, QString modelName,
    std::stop_token stop) const
{
    Json body = toJson(request);
    body["metadata"] = m_service.metadata(QuillfernLiveProvider::OpenAIRealtime, liveSessionID);
    body["metadata"]["model"] = toJson(modelName);
    const HttpReply reply = co_await m_service.post("live-web-search", body, stop);
    if (!reply.isSuccess()) throw OpenAIRealtimeWebSearchClientError(refusalText(reply));
    co_return fromJson<OpenAIRealtimeWebSearchResponse>(parseJson(reply.body));
}
