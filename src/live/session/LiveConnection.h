#pragma once

#include "base/Clock.h"
#include "base/Ids.h"
#include "base/Localized.h"
#include "live/providers/QuillfernLiveClient.h"

// One connection to the model, with all that ends with it. Until it is made live it only remembers
// what happened to it. Letting go of it closes it, and nothing of it is heard any more.
class LiveConnection : private QuillfernLiveClientListener {
public:
    explicit LiveConnection(std::unique_ptr<QuillfernLiveClient> client)
        : m_client(std::move(client))
    {
        m_client->setListener(*this);
    }
    ~LiveConnection() override
    {
        m_client->removeAllCallbacks();
        m_client->disconnect();
        retire(std::move(m_client)); // it may be calling us
    }
    LiveConnection(const LiveConnection&) = delete;
    LiveConnection& operator=(const LiveConnection&) = delete;

    // Returns when the provider has confirmed it, and fails when that takes too long.
    Task<> connect(
        Clock& clock, std::optional<QString> sessionResumptionHandle, std::stop_token stop)
    {
        Deadline deadline(clock, confirmationTimeLimit, stop);
        try {
            co_await m_client->connect(sessionResumptionHandle, deadline.token());
        } catch (const Cancelled&) {
            if (!deadline.hasPassed()) throw;
            throw QuillfernLiveClientError(localized("The Live provider did not answer in time."));
        }
        throwIfLost();
    }
    // One that only needs another setup is replaced once it is live.
    void throwIfLost() const
    {
        if (m_firstError && m_firstError->next == QuillfernLiveClientError::Next::SameSetup)
            throw *m_firstError;
    }

    // The listener learns what is still of interest, and may answer it by letting go of this.
    void goLive(QuillfernLiveClientListener& listener)
    {
        m_client->setListener(listener);
        if (m_firstError) return listener.onError(*m_firstError);
        if (m_resumptionHandle) listener.onSessionResumptionHandle(*m_resumptionHandle);
        if (m_goAway) listener.onGoAway(m_goAway->secondsLeft);
    }

    QuillfernLiveClient& client() const { return *m_client; }

    const QString id = newUuidText();

private:
    static constexpr std::chrono::seconds confirmationTimeLimit{20};

    void onError(const QuillfernLiveClientError& error) override
    {
        if (!m_firstError) m_firstError.emplace(error);
    }
    void onGoAway(std::optional<double> secondsLeft) override { m_goAway = {secondsLeft}; }
    void onSessionResumptionHandle(const QString& handle) override { m_resumptionHandle = handle; }

    struct GoAway {
        std::optional<double> secondsLeft;
    };

    std::unique_ptr<QuillfernLiveClient> m_client;
    std::optional<QuillfernLiveClientError> m_firstError;
    std::optional<GoAway> m_goAway;
    std::optional<QString> m_resumptionHandle;
};
