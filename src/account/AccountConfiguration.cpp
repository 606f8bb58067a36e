#include "AccountConfiguration.h"

#include "SupabaseAuthClient.h"
#include "base/Environment.h"

namespace {

std::optional<QString> usableText(const QProcessEnvironment& environment, const char* name)
{
    const auto text = environmentText(environment, name);
    // A reference that whoever started the program meant to be filled in.
    return text && text->contains("$(") ? std::nullopt : text;
}

std::optional<QUrl> usableURL(const QProcessEnvironment& environment, const char* name)
{
    const auto text = usableText(environment, name);
    const QUrl url(text.value_or(QString()), QUrl::StrictMode);
    return url.isValid() && !url.isEmpty() ? std::optional(url) : std::nullopt;
}

std::optional<QUrl> defaultRedirectURL(const Configuration& build)
{
    if (!build.signInRedirect.isEmpty()) return build.signInRedirect;
    if (build.name.isEmpty()) return std::nullopt;
    QUrl url = build.website;
    url.setPath(build.name.endsWith("-dev") ? "/auth/dev/callback" : "/auth/callback");
    return url;
}

}

AccountConfiguration::AccountConfiguration(
    const QProcessEnvironment& environment, const Configuration& build)
    : supabaseURL(secureBaseURL(environment, "SUPABASE_URL", build.supabase))
    , publishableKey(usableText(environment, "SUPABASE_PUBLISHABLE_KEY"))
    , authURL(usableURL(environment, "SUPABASE_AUTH_URL"))
    , redirectURL(usableURL(environment, "SUPABASE_GOOGLE_REDIRECT_URL"))
    , callbackSchemes(build.name)
{
    if (!publishableKey && !build.supabasePublishableKey.isEmpty())
        publishableKey = build.supabasePublishableKey;
    // The build's page hands out codes for the build's own project only.
    if (!authURL && !build.supabaseAuth.isEmpty() && supabaseURL == build.supabase)
        authURL = build.supabaseAuth;
    if (!authURL) authURL = SupabaseAuthClient::authBaseURL(supabaseURL);
    if (!redirectURL) redirectURL = defaultRedirectURL(build);
}
