#pragma once

// What all clients of the program's own service have in common.

#include "analytics/QuillfernClientContext.h"
#include "base/HttpClient.h"
#include "live/values/ResponseLanguage.h"

// Where the service is and what reaches it. Clients keep a copy.
struct Backend {
    QUrl apiBaseURL; // with or without a slash at its end
    HttpClient& http;
    const QuillfernClientContext& context;

    // Not valid when the base is none.
    QUrl url(const QString& path) const;
    // A missing or empty token is not sent.
    HttpRequest request(
        const QString& path, const std::optional<QString>& accessToken, const Json& body) const;
};

// As requests name it.
QString requestedLanguage(GeminiResolvedResponseLanguage language);

// The body that comes with an error status.
struct GeminiScreenAnalysisServerErrorResponse {
    std::optional<QString> error;
    std::optional<QString> code;
    std::optional<qint64> upstreamStatus; // upstream: the services that ours asked itself
    std::optional<QString> upstreamCode;
    std::optional<QString> upstreamMessage;

    std::optional<QString> displayMessage() const;

    static void fields(auto& self, auto&& field)
    {
        field("error", self.error);
        field("code", self.code);
        field("upstream_status", self.upstreamStatus);
        field("upstream_code", self.upstreamCode);
        field("upstream_message", self.upstreamMessage);
    }
    bool operator==(const GeminiScreenAnalysisServerErrorResponse&) const = default;
};

// The body of a reply with an error status. The providers tell their "error" as an object, of which
// only the message stays.
Json refusalBody(const HttpReply& reply);

// What the service told of a failure. All absent when it was not asked.
struct BackendFailure {
    // The code by which only the local service tells that the provider of the user's own key has
    // refused the question.
    static constexpr char providerRefused[] = "provider_refused";

    std::optional<qint64> statusCode;
    std::optional<QString> responseText;
    std::optional<QString> serverErrorCode;
    std::optional<qint64> upstreamStatusCode;
    std::optional<QString> upstreamErrorCode;
    std::optional<QString> upstreamErrorMessage;

    // What the provider says of such a refusal, for the user.
    std::optional<QString> providersWords() const
    {
        return serverErrorCode == providerRefused ? upstreamErrorMessage : std::nullopt;
    }

    bool operator==(const BackendFailure&) const = default;
};

// Each client has its own kind of it. A request without a complete reply ends in an HttpFailure,
// a reply that can't be read in a JsonError.
class BackendError : public std::runtime_error, public BackendFailure {
public:
    explicit BackendError(const QString& message, BackendFailure failure = {})
        : runtime_error(message.toStdString())
        , BackendFailure(std::move(failure))
    {
    }
};

// A reply with an error status, ready to be told.
struct BackendRefusal {
    BackendFailure failure;
    QString status;
    QString reason; // of the service, else its whole reply, unless that is a web page

    // `unknownReason` stands for a reply that is no text.
    explicit BackendRefusal(
        const HttpReply& reply, const std::optional<QString>& unknownReason = {});
};
