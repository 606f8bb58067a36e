#pragma once

#include "SupabaseAuthTokenStore.h"
#include "app/Configuration.h"

#include <future>

class KeychainThread;

struct SupabaseTokens {
    std::optional<QString> accessToken;
    std::optional<QString> refreshToken;
};

// Keeps the tokens in the desktop's secret service. Reading never asks the user to unlock it;
// saving may, so it happens on a thread of its own.
class KeychainSupabaseAuthTokenStore : public SupabaseAuthTokenStoring {
public:
    // `serviceName` tells the sessions of different builds apart.
    explicit KeychainSupabaseAuthTokenStore(QString serviceName);
    ~KeychainSupabaseAuthTokenStore() override;

    Task<> saveTokens(QString accessToken, QString refreshToken, std::stop_token stop) override;
    std::optional<QString> loadAccessToken() override { return load(m_accessToken); }
    std::optional<QString> loadRefreshToken() override { return load(m_refreshToken); }
    void clearTokens() override;

private:
    std::optional<QString> load(const std::optional<QString>& token);

    std::future<SupabaseTokens> m_reading; // still running when the service answers slowly
    // Saved or cleared by us. What the service holds from then on is at best the same.
    bool m_isCurrent = false;
    std::optional<QString> m_accessToken;
    std::optional<QString> m_refreshToken;
    std::unique_ptr<KeychainThread> m_service;
};

// The store of a build; a test run gets one that forgets.
std::unique_ptr<SupabaseAuthTokenStoring> makeDefaultTokenStore(
    const QProcessEnvironment& environment, const Configuration& configuration);
