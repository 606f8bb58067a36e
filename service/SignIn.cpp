#include "SignIn.h"

#include "Website.h"

#include "base/Dates.h"
#include "base/Ids.h"
#include "base/JsonText.h"
#include "base/Localized.h"

#include <QCryptographicHash>
#include <QRandomGenerator>

namespace {

constexpr qint64 accessSeconds = 3600;
constexpr qint64 codeSeconds = 300;

// Rows that belong to no account
const QString service = "service";

QString base64(const QByteArray& bytes)
{
    return bytes.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
}

QString randomText()
{
    std::array<quint32, 8> random;
    QRandomGenerator::system()->fillRange(random.data(), random.size());
    return base64(QByteArray(reinterpret_cast<const char*>(random.data()), sizeof random));
}

// The same account has the same id on every computer.
QString userIDOf(const QString& email)
{
    return formatUuid(QUuid::createUuidV5(QUuid(), email)).toLower();
}

ServiceReply refusal(const QString& message, int status = 400)
{
    return ServiceReply::json({{"message", toJson(message)}}, status);
}

}

SignIn::SignIn(HttpService& http, Store& store, Clock& clock) : m_store(store), m_clock(clock)
{
    http.route("GET", "/auth/v1/authorize", [this](const auto&) { return authorizePage(); });
    http.route("POST", "/auth/v1/authorize",
        [this](const auto& request) { return chooseAccount(request); });
    http.route("GET", "/auth/callback",
        [this](const auto& request) { return callbackPage(request, "quillfern"); });
    http.route("GET", "/auth/dev/callback",
        [this](const auto& request) { return callbackPage(request, "quillfern-dev"); });
    http.route("POST", "/auth/v1/token", [this](const ServiceRequest& request) {
        if (m_key && request.header("apikey") != *m_key) return refusal("Invalid API key", 401);
        const QString grant = request.query.queryItemValue("grant_type");
        if (grant == "pkce") return redeemCode(request.json());
        if (grant == "refresh_token") return refresh(request.json());
        return refusal("Unsupported grant type");
    });
    http.route(
        "POST", "/rest/v1/rpc/record_app_user_sign_in", [this](const ServiceRequest& request) {
            return saveInAccount(request,
                {{"time_zone", request.json().value("time_zone", Json())},
                    {"last_sign_in", toJson(m_clock.now())}},
                "recorded");
        });
    http.route("POST", "/rest/v1/rpc/set_app_user_role",
        [this](const auto& request) { return saveInAccount(request, request.json(), "saved"); });
}

std::optional<QString> SignIn::accountOf(const ServiceRequest& request) const
{
    const QByteArray authorization = request.header("Authorization");
    if (!authorization.startsWith("Bearer ")) return std::nullopt;
    const auto token = m_store.get(service, "access-tokens", authorization.mid(7));
    if (!token || (*token)["expires_at"].get<qint64>() <= m_clock.now().toSecsSinceEpoch())
        return std::nullopt;
    return textOf(*token, "user_id");
}

ServiceReply SignIn::authorizePage() const
{
    QString buttons;
    for (const Json& account : m_store.list(service, "accounts")) {
        const QString email = textOf(account, "email").toHtmlEscaped();
        buttons += "<button name=known value=\"" + email + "\">" + email + "</button>";
    }
    const bool isFirst = buttons.isEmpty();
    QString loss;
    if (const QString before = m_store.fileBefore(); !before.isEmpty())
        loss = "<p>"
            + localizedFormat(
                "A file with earlier work was damaged. It is kept as %@.", {before.toHtmlEscaped()})
            + "</p>";
    const QString known = isFirst ? QString() : "<form method=post>" + buttons + "</form>";
    return ServiceReply::html(webPage(
        localized(isFirst ? "Welcome to Quillfern" : "Who is working?"),
        "<p>"
            + localized("Your account stays on this computer. The address only tells people apart "
                        "who share it; no mail is sent.")
            + "</p>" + loss + known + "<form method=post><label>"
            + localized(isFirst ? "Your e-mail" : "Another e-mail")
            + "<input name=email type=email "
            + (isFirst ? "placeholder=me@quillfern.example></label>"
                         "<input name=known type=hidden value=me@quillfern.example>"
                       : "required></label>")
            + "<button>" + localized("Continue") + "</button></form>"));
}

ServiceReply SignIn::chooseAccount(const ServiceRequest& request)
{
    const QUrlQuery form = request.form();
    QString email = form.queryItemValue("email", QUrl::FullyDecoded);
    if (email.isEmpty()) email = form.queryItemValue("known", QUrl::FullyDecoded);
    email = email.trimmed().toLower();
    QUrl redirect(request.query.queryItemValue("redirect_to", QUrl::FullyDecoded));
    const QString challenge = request.query.queryItemValue("code_challenge", QUrl::FullyDecoded);
    if (!email.contains('@') || challenge.isEmpty()
        || !QStringList{"http", "https", "quillfern", "quillfern-dev"}.contains(redirect.scheme()))
        return ServiceReply::html(
            webPage(localized("This sign-in can't go on"), "<p>" + localized("Start it again.")),
            400);

    const QString code = randomText();
    m_store.put(service, "codes", code,
        {{"email", toJson(email)}, {"challenge", toJson(challenge)},
            {"expires_at", m_clock.now().toSecsSinceEpoch() + codeSeconds}});
    QUrlQuery query(redirect);
    query.addQueryItem("code", code);
    redirect.setQuery(query);
    return ServiceReply::redirect(redirect);
}

// Browsers may want a click before they open another program, and GNOME Web shows an error in place
// of a page that leaves itself for one. A page that comes back with its browser is over.
ServiceReply SignIn::callbackPage(const ServiceRequest& request, const QString& scheme) const
{
    const QString link = scheme + "://auth/callback?" + request.query.toString(QUrl::FullyEncoded);
    return ServiceReply::html(webPage(localized("Back to Quillfern"),
        "<p>" + localized("Go on there. This page can be closed.") + "</p><a id=back href=\""
            + link.toHtmlEscaped() + "\"><button>" + localized("Open Quillfern")
            + "</button></a>"
              "<script>if (performance.getEntriesByType('navigation')[0].type === 'navigate')"
              "document.body.append(Object.assign(document.createElement('iframe'),"
              "{hidden: true, src: document.getElementById('back').href}))</script>"));
}

ServiceReply SignIn::redeemCode(const Json& body)
{
    const QString code = textOf(body, "auth_code");
    const auto stored = m_store.get(service, "codes", code);
    m_store.remove(service, "codes", code);
    const QString challenge = base64(QCryptographicHash::hash(
        textOf(body, "code_verifier").toUtf8(), QCryptographicHash::Sha256));
    if (!stored || textOf(*stored, "challenge") != challenge
        || (*stored)["expires_at"].get<qint64>() <= m_clock.now().toSecsSinceEpoch())
        return refusal("This sign-in code is not valid.");
    return ServiceReply::json(newSession(textOf(*stored, "email")));
}

ServiceReply SignIn::refresh(const Json& body)
{
    const QString token = textOf(body, "refresh_token");
    const auto stored = m_store.get(service, "refresh-tokens", token);
    if (!stored) return refusal("Invalid Refresh Token: Already Used");
    Json session;
    m_store.together([&] {
        m_store.remove(service, "refresh-tokens", token);
        session = newSession(textOf(*stored, "email"));
    });
    return ServiceReply::json(session);
}

Json SignIn::newSession(const QString& email)
{
    const QString userID = userIDOf(email);
    const qint64 expiresAt = m_clock.now().toSecsSinceEpoch() + accessSeconds;
    // Looks like the tokens of the hosted service. Only its presence in the store makes it valid.
    const Json claims{{"sub", toJson(userID)}, {"email", toJson(email)}, {"exp", expiresAt}};
    const QString accessToken =
        base64(R"({"alg":"none"})") + "." + base64(jsonText(claims)) + "." + randomText();
    const QString refreshToken = randomText();
    m_store.together([&] {
        m_store.put(service, "access-tokens", accessToken,
            {{"user_id", toJson(userID)}, {"expires_at", expiresAt}});
        m_store.put(service, "refresh-tokens", refreshToken, {{"email", toJson(email)}});
        if (!m_store.get(service, "accounts", userID))
            m_store.put(service, "accounts", userID, {{"email", toJson(email)}});
    });
    return {{"access_token", toJson(accessToken)}, {"token_type", "bearer"},
        {"expires_in", accessSeconds}, {"expires_at", expiresAt},
        {"refresh_token", toJson(refreshToken)},
        {"user", {{"id", toJson(userID)}, {"email", toJson(email)}}}};
}

ServiceReply SignIn::saveInAccount(
    const ServiceRequest& request, const Json& details, const char* result)
{
    const auto userID = accountOf(request);
    if (!userID) return refusal("JWT expired", 401);
    Json account = m_store.get(service, "accounts", *userID).value_or(Json::object());
    account.update(details);
    m_store.put(service, "accounts", *userID, account);
    return ServiceReply::json(Json::array({{{result, true}}}));
}
