#pragma once

#include <QString>

#include <memory>
#include <optional>
#include <stop_token>

class SecretServiceCalls;

// The desktop's secret service, for one thread that may wait. Each call returns as soon as it is
// stopped, whatever the service does.
class DesktopSecrets {
public:
    // `name` tells the secrets of different builds apart.
    explicit DesktopSecrets(const QString& name);
    ~DesktopSecrets();

    // Starts one where none runs. Plasma's doesn't come by itself when it is asked for.
    void start(std::stop_token stop);
    // Opens a keyring that has no password, as a login without one leaves it. Never asks the user.
    void openWithoutQuestion(std::stop_token stop);
    // Never asks the user for a password: what is locked isn't found.
    std::optional<QString> find(const char* account, std::stop_token stop);
    // May ask the user. Where there is nothing else yet it is kept until the logout only. Gives 0,
    // or the status of a SupabaseAuthTokenStoreError.
    int store(const char* account, const QString& secret, std::stop_token stop);
    void remove(const char* account, std::stop_token stop);

private:
    QByteArray ownerOf(const char* busName, std::stop_token stop);
    bool isDefaultStillMissing(std::stop_token stop);
    bool isOpenWallet(std::stop_token stop);

    const QByteArray m_name;
    const std::unique_ptr<SecretServiceCalls> m_calls;
    bool m_isWalletDenied = false;
};
