#pragma once

#include "base/Clock.h"

#include <QStringList>
#include <QUrl>

class SupabaseGoogleOAuthError : public std::runtime_error {
public:
    explicit SupabaseGoogleOAuthError(const QString& message) : runtime_error(message.toStdString())
    {
    }
};

struct SupabaseGoogleOAuthCredentials {
    QString authCode;
    QString codeVerifier;
    QUrl redirectURL;
};

// The browser's half of the Google sign-in: opens the authorize page and waits for the link by
// which the browser hands the authorisation code back. One flow at a time; a new one ends the old.
class SupabaseGoogleOAuthClient {
public:
    // Opens a page in the user's browser; false when that failed.
    using OpenURL = std::function<bool(const QUrl&)>;

    SupabaseGoogleOAuthClient(OpenURL openURL, QStringList allowedCallbackSchemes, Clock& clock);

    Task<SupabaseGoogleOAuthCredentials> authenticate(
        QUrl authBaseURL, QUrl redirectURL, std::stop_token stop);
    void handleCallback(const QUrl& url);
    void cancelPendingFlow();
    static QString cancellationText();

    static bool isAuthCallbackURL(const QUrl& url);

    static QString makeCodeVerifier();
    static QString makeCodeChallenge(const QString& codeVerifier);
    static QUrl makeAuthorizeURL(
        QUrl authBaseURL, const QUrl& redirectURL, const QString& codeChallenge);

private:
    using Code = Promise<QString>;

    std::optional<Code> takePendingFlow();
    void failPendingFlow(const QString& message);

    OpenURL m_openURL;
    QStringList m_allowedCallbackSchemes;
    Clock& m_clock;
    std::optional<Code> m_pendingFlow;
    TaskSlot m_callbackTimeout;
};
