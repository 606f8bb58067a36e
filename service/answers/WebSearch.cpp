#include "WebSearch.h"

#include "Topics.h"

#include <QUrl>

namespace {

// Whether the address belongs to one of the domains.
bool isWithin(const QString& url, const QStringList& domains)
{
    const QString host = QUrl(url).host();
    return std::ranges::any_of(domains,
        [&host](const QString& domain) { return host == domain || host.endsWith("." + domain); });
}

Json search(const Json& request)
{
    const auto domains = [&request](const char* key) {
        return fromJson<QStringList>(request.value(key, Json::array()));
    };
    const QStringList included = domains("include_domains");
    const QStringList excluded = domains("exclude_domains");
    const QString query = textOf(request, "query");
    const QString type = textOf(request, "search_type");

    Json results = Json::array();
    for (const auto& [title, url, highlight] : Topic::of(query).sources)
        if ((included.isEmpty() || isWithin(url, included)) && !isWithin(url, excluded))
            results.push_back({{"title", toJson(title)}, {"url", toJson(url)},
                {"highlights", Json::array({toJson(highlight)})}});
    return {{"query", toJson(query)}, {"search_type", toJson(type.isEmpty() ? "auto" : type)},
        {"results", results}};
}

}

WebSearch::WebSearch(Api& api)
{
    // For sessions without an account, too
    api.openRoute("live-web-search", [](const ServiceRequest& request) {
        const Json body = request.json();
        if (textOf(body, "query").trimmed().isEmpty())
            return ServiceReply::refusal("A query is required", "query_required");
        return ServiceReply::json(search(body));
    });
}
