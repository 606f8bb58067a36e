#pragma once

#include "base/Task.h"

#include <QString>

#include <stdexcept>

class SupabaseAuthTokenStoreError : public std::runtime_error {
public:
    static constexpr int noSecretService = -2; // a status
    explicit SupabaseAuthTokenStoreError(int status);
};

// Keeps the two tokens of a session. What is saved can be loaded at once, while it is still being
// written. After a save that fails, the tokens last as long as this object. Cleared ones may still
// be there at the next start, when the place where they are kept was locked.
class SupabaseAuthTokenStoring {
public:
    virtual ~SupabaseAuthTokenStoring() = default;
    virtual Task<> saveTokens(QString accessToken, QString refreshToken, std::stop_token stop) = 0;
    virtual std::optional<QString> loadAccessToken() = 0;
    virtual std::optional<QString> loadRefreshToken() = 0;
    // Also ends a saving that still waits, for the user or for a service that hangs.
    virtual void clearTokens() = 0;
};

// For test runs: forgets with the process.
class VolatileSupabaseAuthTokenStore : public SupabaseAuthTokenStoring {
public:
    Task<> saveTokens(QString accessToken, QString refreshToken, std::stop_token) override
    {
        m_accessToken = accessToken;
        m_refreshToken = refreshToken;
        co_return;
    }
    std::optional<QString> loadAccessToken() override { return m_accessToken; }
    std::optional<QString> loadRefreshToken() override { return m_refreshToken; }
    void clearTokens() override { m_accessToken = m_refreshToken = std::nullopt; }

private:
    std::optional<QString> m_accessToken;
    std::optional<QString> m_refreshToken;
};
