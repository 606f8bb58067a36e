#include "Api.h"

void Api::route(const QString& path, Handler handler)
{
    openRoute(path, [this, handler](const ServiceRequest& request) {
        if (const auto account = m_signIn.accountOf(request)) return handler(*account, request);
        return ServiceReply::refusal(
            "Supabase access token required", "supabase_access_token_required", 401);
    });
}

void Api::openRoute(const QString& path, HttpService::PlainHandler handler)
{
    m_http.route("POST", "/functions/v1/quillfern-api/" + path, std::move(handler));
}
