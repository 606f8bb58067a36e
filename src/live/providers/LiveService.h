#pragma once

// What the program's own service does for live sessions, and how its replies are read.

#include "backend/Backend.h"

struct LiveService {
    Backend backend;
    // None while nobody is signed in: the service then refuses.
    std::function<Task<std::optional<QString>>(std::stop_token)> accessToken;

    // What each request tells of this installation and of the session.
    Json metadata(
        QuillfernLiveProvider provider, const std::optional<QString>& liveSessionID) const;
    Task<HttpReply> post(QString path, Json body, std::stop_token stop) const;
    // The same for a session's credential, which may be asked for twice.
    Task<HttpReply> askForCredential(QString path, Json body, std::stop_token stop) const;
};

// The body that comes with an error status.
struct LiveServiceRefusal {
    std::optional<QString> error;
    std::optional<QString> code;
    std::optional<QString> errorCode;

    // All absent when the body can't be read.
    static LiveServiceRefusal of(const HttpReply& reply);
    std::optional<QString> serverCode() const { return errorCode ? errorCode : code; }
    std::optional<QString> displayMessage() const
    {
        return GeminiScreenAnalysisServerErrorResponse{.error = error, .code = serverCode()}
            .displayMessage();
    }

    static void fields(auto& self, auto&& field)
    {
        field("error", self.error);
        field("code", self.code);
        field("error_code", self.errorCode);
    }
};

// A provider's short-lived credential, as the service or the provider itself hands it out.
struct LiveCredentialKind {
    const char* key;
    QString missingText;
    // A code of the service whose text says all.
    QString refusalCode;
    QString refusalText;

    // Throws a LiveSessionTokenProviderError, an HttpFailure for a gateway's page, or a JsonError
    // for a reply of another form.
    QString read(const HttpReply& reply, const QString& requestName) const;
};
