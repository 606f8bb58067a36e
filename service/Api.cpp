#include "Api.h"

namespace {
ServiceReply strangerRefusal()
{
    return ServiceReply::refusal(
        "Supabase access token required", "supabase_access_token_required", 401);
}
}

void Api::route(const QString& path, Handler handler)
{
    openRoute(path, [this, handler](const ServiceRequest& request) {
        const auto account = m_signIn.accountOf(request);
        return account ? handler(*account, request) : strangerRefusal();
    });
}

void Api::route(const QString& path, SlowHandler handler)
{
    openRoute(
        path, [this, handler](ServiceRequest request, std::stop_token stop) -> Task<ServiceReply> {
            const auto account = m_signIn.accountOf(request);
            if (!account) co_return strangerRefusal();
            co_return co_await handler(*account, std::move(request), stop);
        });
}

void Api::openRoute(const QString& path, HttpService::PlainHandler handler)
{
    m_http.route("POST", pathOf(path), std::move(handler));
}

void Api::openRoute(const QString& path, HttpService::Handler handler)
{
    m_http.route("POST", pathOf(path), std::move(handler));
}
