#include "StorageBootstrap.h"

#include "LateRecords.h"
#include "LegacyChallenges.h"

const std::vector<StorageBootstrap::Step> StorageBootstrap::steps = {
    {"Failed to sync challenges", StorageKind::Challenges, &StorageBootstrap::loadChallenges},
    {"Failed to sync projects", StorageKind::Projects, &StorageBootstrap::loadProjects},
    {"Failed to sync server storage", StorageKind::SessionHistory,
        &StorageBootstrap::loadSessionHistory},
    {"Failed to sync screen question history", StorageKind::ScreenQuestions,
        &StorageBootstrap::loadScreenQuestions},
    {"Failed to sync server storage", StorageKind::WorkflowMemory,
        &StorageBootstrap::loadWorkflowMemory},
    {"Failed to sync server storage", StorageKind::WorkingContext,
        &StorageBootstrap::loadWorkingContext},
    {"Failed to sync user profile", StorageKind::UserProfile, &StorageBootstrap::loadUserProfile},
};

void StorageBootstrap::start(AccountStorage& account)
{
    stop();
    m_attemptEnd = {};
    for (const Step& step : steps) m_missing.insert(step.kind);
    isLoading.set(true);
    m_job.start([this, &account](std::stop_token stop) { return run(account, stop); });
}

void StorageBootstrap::stop()
{
    stopRefresh();
    m_loadedAt = std::nullopt;
    m_pause.cancel();
    m_job.cancel();
    m_attemptEnd.resolve(true);
    if (isLoading()) isLoading.set(false);
}

void StorageBootstrap::retryNow()
{
    if (!m_pause.isRunning()) return; // an attempt is under way
    m_pause.cancel();
    m_attemptEnd = {};
    m_pauseEnd.resolve(true);
}

void StorageBootstrap::refresh(AccountStorage& account)
{
    // The clock may have been put back.
    if (isRefreshing() || !m_loadedAt || std::abs(m_loadedAt->secsTo(m_clock.now())) <= 300) return;
    m_refreshEnd = {};
    m_refresh.start([this, &account](std::stop_token stop) -> Task<> {
        // After standby each connection that was kept is lost at its first request: up to six.
        for (int retries = 6;; --retries) {
            try {
                co_await loadNews(account, stop);
                break;
            } catch (const std::exception& error) {
                if (retries && dynamic_cast<const LostConnection*>(&error)) continue;
                logStorageFailure("Failed to sync projects", error); // the next sign tries again
                break;
            }
        }
        m_refreshEnd.resolve(true);
    });
}

void StorageBootstrap::stopRefresh()
{
    m_refresh.cancel();
    m_refreshEnd.resolve(true);
}

Task<> StorageBootstrap::refreshed(std::stop_token stop) const
{
    co_await m_attemptEnd.result(stop);
    co_await m_refreshEnd.result(stop);
}

Task<> StorageBootstrap::loadNews(AccountStorage& account, std::stop_token stop)
{
    auto challenges =
        co_await account.loadBehindChanges<std::vector<ChallengeRecord>>(StorageKind::Challenges,
            std::bind_front(&AccountStorage::loadChallengeRecords, &account), stop);
    auto projects = co_await account.loadBehindChanges<ProjectBundleResponse>(
        StorageKind::Projects, std::bind_front(&AccountStorage::loadProjects, &account), stop);
    if (lacksProjectOfTalk(projects, account.queue.records(), m_memory.atWork)) co_return;
    m_loadedAt = m_clock.now();
    if (!m_delivery.showNews(account, std::move(challenges), std::move(projects))) co_return;
    if (const auto sessionID = m_memory.projects.selectedSessionID())
        co_await account.loadProjectMessages(*sessionID, m_memory.projects, stop);
}

Task<bool> StorageBootstrap::hasChallengesAndProjects(std::stop_token stop) const
{
    co_await m_attemptEnd.result(stop);
    co_return !m_missing.contains(StorageKind::Challenges)
        && !m_missing.contains(StorageKind::Projects);
}

Task<> StorageBootstrap::run(AccountStorage& account, std::stop_token stop)
{
    std::vector<Step> missing = steps;
    for (int attempt = 1;; ++attempt) {
        std::vector<Step> failed;
        for (const Step& step : missing) {
            if (step.kind != StorageKind::Challenges && step.kind != StorageKind::Projects)
                m_attemptEnd.resolve(true);
            try {
                co_await (this->*step.load)(account, stop);
                m_delivery.showWaiting(account);
                m_missing.erase(step.kind);
                isLoading.set(true);
            } catch (const std::exception& error) {
                if (attempt == 1) logStorageFailure(step.failureText, error);
                if (isUnknownRoute(error))
                    m_missing.erase(step.kind); // there is nothing to wait for
                else
                    failed.push_back(step);
            }
        }
        missing = std::move(failed);
        m_attemptEnd.resolve(true);
        if (missing.empty()) break;
        m_pauseEnd = {};
        m_pause.start([this, attempt](std::stop_token stop) -> Task<> {
            co_await m_clock.sleep(pauseAfter(attempt), stop);
            retryNow();
        });
        co_await m_pauseEnd.result(stop);
    }
    isLoading.set(false);
}

Task<> StorageBootstrap::loadChallenges(AccountStorage& account, std::stop_token stop)
{
    const auto ask = [&account](
                         std::stop_token stop) { return account.loadChallengeRecords(stop); };
    const auto stored = co_await account.loadBehindChanges<std::vector<ChallengeRecord>>(
        StorageKind::Challenges, ask, stop);
    const auto legacy = loadLegacyChallenges(account.userID);
    auto records = stored;
    records.insert(records.end(), legacy.begin(), legacy.end());
    m_memory.challenges.loadRecords(std::move(records));
    if (!legacy.empty()) migrateChallenges(account, legacy, stored);
}

void StorageBootstrap::migrateChallenges(AccountStorage& account,
    const std::vector<ChallengeRecord>& legacy, const std::vector<ChallengeRecord>& stored)
{
    std::vector<ChallengeRecord> missing;
    for (const auto& record : legacy) {
        const auto known = std::ranges::find(stored, record.id, &ChallengeRecord::id);
        if (known == stored.end() || isOlder(*known, record)) missing.push_back(record);
    }
    if (missing.empty()) return removeLegacyChallenges(account.userID);
    for (const auto& record : missing) account.unstoredLegacyChallenges.insert(record.id);
    for (const auto& record : missing)
        m_delivery.add(account, StorageRoutes::challengeSync, {record}, record.id);
}

Task<> StorageBootstrap::loadProjects(AccountStorage& account, std::stop_token stop)
{
    const auto ask = [&account](std::stop_token stop) { return account.loadProjects(stop); };
    auto stored =
        co_await account.loadBehindChanges<ProjectBundleResponse>(StorageKind::Projects, ask, stop);
    m_delivery.showProjects(account, std::move(stored));
    m_loadedAt = m_clock.now();
    account.areProjectsLoaded = true;
    adoptPlan(account);
    m_callbacks.onProjectsLoaded();
    if (const auto sessionID = m_memory.projects.selectedSessionID())
        co_await account.loadProjectMessages(*sessionID, m_memory.projects, stop);
}

Task<> StorageBootstrap::loadSessionHistory(AccountStorage& account, std::stop_token stop)
{
    const auto ask = [this, &account](std::stop_token stop) -> Task<SessionHistoryEntries> {
        const auto clean = [known = m_memory.sessionHistory.entries()](auto reply) {
            return normalizedSessionHistory(std::move(reply.entries), known);
        };
        co_return std::move(
            *co_await account.postAndRead(StorageRoutes::sessionHistoryList, {}, clean, stop));
    };
    m_memory.sessionHistory.replace(co_await account.loadBehindChanges<SessionHistoryEntries>(
        StorageKind::SessionHistory, ask, stop));
}

Task<> StorageBootstrap::loadScreenQuestions(AccountStorage& account, std::stop_token stop)
{
    using Reply = EntriesResponse<ScreenQuestionHistoryEntry>;
    const auto ask = [&account](std::stop_token stop) {
        return account.post(StorageRoutes::screenQuestionHistoryList, {}, stop);
    };
    m_memory.screenQuestions.merge(
        (co_await account.loadBehindChanges<Reply>(StorageKind::ScreenQuestions, ask, stop))
            .entries);
}

Task<> StorageBootstrap::loadWorkflowMemory(AccountStorage& account, std::stop_token stop)
{
    const auto reply = co_await account.loadBehindChanges(
        StorageKind::WorkflowMemory, StorageRoutes::workflowMemoryList, stop);
    m_callbacks.onWorkflowMemoryLoaded(reply.entries);
}

Task<> StorageBootstrap::loadWorkingContext(AccountStorage& account, std::stop_token stop)
{
    const auto reply = co_await account.loadBehindChanges(
        StorageKind::WorkingContext, StorageRoutes::workingContextLoad, stop);
    account.storedWorkingContext = reply;
    if (reply.context)
        m_memory.workingContext.replaceSnapshot(
            withChanges(*reply.context, m_memory.workingContext.completeSnapshot(), Work::Unknown));
    adoptPlan(account);
    m_memory.workingContext.onSnapshotChanged(); // the work in hand may be another
}

void StorageBootstrap::adoptPlan(const AccountStorage& account)
{
    const auto& stored = account.storedWorkingContext;
    if (account.areProjectsLoaded && stored && stored->context
        && isPlanWithoutProject(stored->context->activePlan)
        && m_memory.projects.planItems().empty())
        m_callbacks.onPlanWithoutProject(*stored->context);
}

Task<> StorageBootstrap::loadUserProfile(AccountStorage& account, std::stop_token stop)
{
    const auto reply = co_await account.loadBehindChanges(
        StorageKind::UserProfile, StorageRoutes::userProfileLoad, stop);
    if (reply.profile)
        m_memory.userProfile.replaceSnapshot(
            withFacts(*reply.profile, m_memory.userProfile.snapshot()));
}
