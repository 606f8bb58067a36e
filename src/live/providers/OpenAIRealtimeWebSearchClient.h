#pragma once

#include "LiveService.h"

struct OpenAIRealtimeWebSearchRequest {
    QString query;
    std::optional<qint64> recencyDays;
    QStringList includeDomains;
    QStringList excludeDomains;
    std::optional<QString> searchType;

    // What the model called the tool with. None without a query.
    static std::optional<OpenAIRealtimeWebSearchRequest> fromArguments(const Json& arguments);

    static void fields(auto& self, auto&& field)
    {
        field("query", self.query);
        field("recency_days", self.recencyDays);
        field("include_domains", self.includeDomains);
        field("exclude_domains", self.excludeDomains);
        field("search_type", self.searchType);
    }
    bool operator==(const OpenAIRealtimeWebSearchRequest&) const = default;
};

struct OpenAIRealtimeWebSearchResult {
    QString title;
    QString url;
    std::optional<QString> publishedDate;
    std::optional<QString> author;
    QStringList highlights;

    static void fields(auto& self, auto&& field)
    {
        field("title", self.title);
        field("url", self.url);
        field("published_date", self.publishedDate);
        field("author", self.author);
        field("highlights", self.highlights);
    }
    bool operator==(const OpenAIRealtimeWebSearchResult&) const = default;
};

struct OpenAIRealtimeWebSearchResponse {
    QString query;
    QString searchType;
    std::vector<OpenAIRealtimeWebSearchResult> results;

    static void fields(auto& self, auto&& field)
    {
        field("query", self.query);
        field("search_type", self.searchType);
        field("results", self.results);
    }
    bool operator==(const OpenAIRealtimeWebSearchResponse&) const = default;
};

class OpenAIRealtimeWebSearchClientError : public std::runtime_error {
public:
    explicit OpenAIRealtimeWebSearchClientError(const QString& message)
        : runtime_error(message.toStdString())
    {
    }
};

// Searches the web for a model that can't do so by itself.
class OpenAIRealtimeWebSearchClient {
public:
    explicit OpenAIRealtimeWebSearchClient(LiveService service) : m_service(std::move(service)) { }

    Task<OpenAIRealtimeWebSearchResponse> search(OpenAIRealtimeWebSearchRequest request,
        std::optional<QString> liveSessionID, QString modelName, std::stop_token stop) const;

private:
    const LiveService m_service;
};
