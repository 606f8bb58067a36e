#pragma once

#include "RecordDelivery.h"

// Loads all that is stored for a user when the program starts or somebody signs in. What could not
// be had is asked for again: for a minute every five seconds, then once a minute.
class StorageBootstrap {
public:
    StorageBootstrap(CompanionMemory& memory, const StorageCallbacks& callbacks,
        RecordDelivery& delivery, Clock& clock)
        : m_memory(memory)
        , m_callbacks(callbacks)
        , m_delivery(delivery)
        , m_clock(clock)
    {
    }

    void start(AccountStorage& account);
    void stop();
    // Does not wait any longer for the network or a sign-in.
    void retryNow();

    // For somebody who comes back to this computer and may have worked on another one: loads
    // challenges and projects again, where that was more than five minutes ago.
    void refresh(AccountStorage& account);
    void stopRefresh();
    // Whether challenges and projects are awaited, again or for the first time.
    bool isRefreshing() const
    {
        return m_refresh.isRunning() || isMissing(StorageKind::Challenges)
            || isMissing(StorageKind::Projects);
    }
    Task<> refreshed(std::stop_token stop) const;

    // Waits for the attempt to load challenges and projects that is under way. False as long as
    // they are not all there.
    Task<bool> hasChallengesAndProjects(std::stop_token stop) const;
    PublishedBy<StorageBootstrap, bool> isLoading; // set again with each list that has come
    // What is empty in memory may not be so on the server.
    bool isMissing(StorageKind kind) const { return isLoading() && m_missing.contains(kind); }

private:
    struct Step {
        const char* failureText;
        StorageKind kind;
        Task<> (StorageBootstrap::*load)(AccountStorage&, std::stop_token);
    };
    static const std::vector<Step> steps;

    Task<> run(AccountStorage& account, std::stop_token stop);
    Task<> loadChallenges(AccountStorage& account, std::stop_token stop);
    Task<> loadProjects(AccountStorage& account, std::stop_token stop);
    Task<> loadNews(AccountStorage& account, std::stop_token stop);
    Task<> loadSessionHistory(AccountStorage& account, std::stop_token stop);
    Task<> loadScreenQuestions(AccountStorage& account, std::stop_token stop);
    Task<> loadWorkflowMemory(AccountStorage& account, std::stop_token stop);
    Task<> loadWorkingContext(AccountStorage& account, std::stop_token stop);
    Task<> loadUserProfile(AccountStorage& account, std::stop_token stop);
    void migrateChallenges(AccountStorage& account, const std::vector<ChallengeRecord>& legacy,
        const std::vector<ChallengeRecord>& stored);
    // To be called when projects or the working context were loaded.
    void adoptPlan(const AccountStorage& account);

    CompanionMemory& m_memory;
    const StorageCallbacks& m_callbacks;
    RecordDelivery& m_delivery;
    Clock& m_clock;
    Promise<bool> m_attemptEnd; // to load challenges and projects
    std::set<StorageKind> m_missing;
    std::optional<QDateTime> m_loadedAt; // the projects
    Promise<bool> m_refreshEnd;
    TaskSlot m_refresh;
    Promise<bool> m_pauseEnd;
    TaskSlot m_pause; // between two attempts
    TaskSlot m_job;
};
