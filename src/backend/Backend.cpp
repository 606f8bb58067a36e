#include "Backend.h"

#include "base/Failure.h"
#include "base/JsonText.h"
#include "base/Localized.h"
#include "live/values/LenientValues.h"

QUrl Backend::url(const QString& path) const
{
    if (!apiBaseURL.isValid() || apiBaseURL.isRelative()) return {};
    return QUrl(apiBaseURL.toString(QUrl::StripTrailingSlash | QUrl::FullyEncoded) + "/" + path);
}

HttpRequest Backend::request(
    const QString& path, const std::optional<QString>& accessToken, const Json& body) const
{
    HttpRequest request{.url = url(path),
        .headers = {{"Content-Type", "application/json"}},
        .body = jsonText(body)};
    if (accessToken && !accessToken->isEmpty())
        request.headers.emplace_back("Authorization", "Bearer " + accessToken->toUtf8());
    return request;
}

QString requestedLanguage(GeminiResolvedResponseLanguage language)
{
    return language == GeminiResolvedResponseLanguage::TraditionalChineseTaiwan
        ? "traditional_chinese_taiwan"
        : "english";
}

std::optional<QString> GeminiScreenAnalysisServerErrorResponse::displayMessage() const
{
    if (code == "supabase_access_token_required")
        return localized("Supabase access token required");
    return error;
}

Json refusalBody(const HttpReply& reply)
{
    Json body = parseJson(reply.body);
    if (const Json* error = objectValue(body, {"error"}))
        if (const auto message = textValue(*error, {"message"})) body["error"] = toJson(*message);
    return body;
}

BackendRefusal::BackendRefusal(const HttpReply& reply, const std::optional<QString>& unknownReason)
    : status(QString::number(reply.status))
{
    GeminiScreenAnalysisServerErrorResponse body;
    try {
        body = fromJson<GeminiScreenAnalysisServerErrorResponse>(refusalBody(reply));
    } catch (const JsonError&) {
    }
    const auto text =
        reply.body.isValidUtf8() ? std::optional(QString::fromUtf8(reply.body)) : unknownReason;
    reason = reply.isWebPage() ? failureText(LostConnection())
                               : body.displayMessage().value_or(text.value_or(QString()));
    failure = {reply.status, text, body.code, body.upstreamStatus, body.upstreamCode,
        body.upstreamMessage};
}
