#include "LiveService.h"

#include "LiveSessionTokenProviderError.h"
#include "base/JsonText.h"
#include "base/Localized.h"
#include "live/values/LenientValues.h"

Json LiveService::metadata(
    QuillfernLiveProvider provider, const std::optional<QString>& liveSessionID) const
{
    Json metadata = backend.context.liveProviderEventProperties(provider);
    metadata["client_instance_id"] = toJson(backend.context.clientInstanceID());
    if (liveSessionID) metadata["session_id"] = toJson(*liveSessionID);
    return metadata;
}

Task<HttpReply> LiveService::post(QString path, Json body, std::stop_token stop) const
{
    const auto token = co_await accessToken(stop);
    co_return co_await backend.http.send(backend.request(path, token, body), stop);
}

Task<HttpReply> LiveService::askForCredential(QString path, Json body, std::stop_token stop) const
{
    HttpRequest request = backend.request(path, co_await accessToken(stop), body);
    request.mayGoTwice = true;
    co_return co_await backend.http.send(std::move(request), stop);
}

LiveServiceRefusal LiveServiceRefusal::of(const HttpReply& reply)
{
    try {
        return fromJson<LiveServiceRefusal>(refusalBody(reply));
    } catch (const JsonError&) {
        return {};
    }
}

QString LiveCredentialKind::read(const HttpReply& reply, const QString& requestName) const
{
    if (reply.isWebPage()) throw LostConnection();
    if (reply.isSuccess()) {
        const auto credential = textValue(parseJson(reply.body), {key});
        if (!credential) throw JsonError("missing", key);
        if (credential->isEmpty()) throw LiveSessionTokenProviderError(localized(missingText));
        return *credential;
    }
    const auto refusal = LiveServiceRefusal::of(reply);
    const auto code = refusal.serverCode();
    if (code == refusalCode)
        throw LiveSessionTokenProviderError(localized(refusalText), reply.status, code);
    const QString reason = refusal.displayMessage().value_or(
        reply.body.isValidUtf8() ? QString::fromUtf8(reply.body) : "Unknown token error");
    const QString format = localizable("%@ failed (%d): %@");
    throw LiveSessionTokenProviderError(
        localizedFormat(format, {localized(requestName), QString::number(reply.status), reason}),
        reply.status, code);
}
