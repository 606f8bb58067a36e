#include "SnapshotStorage.h"

namespace {

// Earlier versions counted the changes of a plan, from 1 on, and kept it here even without a
// project.
constexpr qint64 versionOfProjectPlan = 0;

using Context = QuillfernWorkingContextSnapshot;
using Profile = QuillfernUserProfileSnapshot;

}

Context withChanges(Context stored, const Context& changes)
{
    std::set<QString> knownIDs;
    for (const auto& event : stored.recentEvents) knownIDs.insert(event.id);
    for (const auto& event : changes.recentEvents)
        if (knownIDs.insert(event.id).second) stored.recentEvents.push_back(event);
    return stored;
}

void SnapshotStorage::syncWorkingContext(AccountStorage& account)
{
    const auto run = [this, &account](std::stop_token stop) -> Task<> {
        co_await loadWorkingContext(account, stop);
        auto sent = m_memory.workingContext.completeSnapshot();
        if (sent.activePlan) sent.activePlan->version = versionOfProjectPlan;
        if (const auto& stored = account.storedWorkingContext;
            stored && !account.areProjectsLoaded) {
            sent.summaryText = stored->summaryText;
            sent.activePlan = stored->activePlan; // it may be all that there is of it
        }
        if (sent == account.storedWorkingContext) co_return;
        co_await account.post(StorageRoutes::workingContextSync, {sent}, stop);
        account.storedWorkingContext = sent;
    };
    account.workingContext.add({"Failed to sync working context", run, "newest"});
}

Task<> SnapshotStorage::loadWorkingContext(AccountStorage& account, std::stop_token stop)
{
    if (account.isWorkingContextLoaded) co_return;
    const auto reply = co_await account.load(StorageRoutes::workingContextLoad, stop);
    if (std::exchange(account.isWorkingContextLoaded, true)) co_return; // it was cleared
    account.storedWorkingContext = reply.context;
    if (reply.context)
        m_memory.workingContext.replaceSnapshot(
            withChanges(*reply.context, m_memory.workingContext.completeSnapshot()));
    adoptPlan(account);
}

void SnapshotStorage::adoptPlan(AccountStorage& account)
{
    const auto stored = account.storedWorkingContext;
    if (account.areProjectsLoaded && stored && stored->activePlan
        && stored->activePlan->version != versionOfProjectPlan
        && m_memory.projects.planItems().empty())
        m_callbacks.onPlanWithoutProject(*stored);
}

void SnapshotStorage::syncUserProfile(AccountStorage& account)
{
    const auto run = [this, &account](std::stop_token stop) -> Task<> {
        co_await loadUserProfile(account, stop);
        const Profile sent = m_memory.userProfile.snapshot();
        const auto reply = co_await account.post(StorageRoutes::userProfileSync, {sent}, stop);
        if (account.userProfile.isLast())
            m_memory.userProfile.replaceSnapshot(reply.profile.value_or(sent));
    };
    account.userProfile.add({"Failed to sync user profile", run, "newest"});
}

Task<> SnapshotStorage::loadUserProfile(AccountStorage& account, std::stop_token stop)
{
    if (account.isUserProfileLoaded) co_return;
    const auto reply = co_await account.load(StorageRoutes::userProfileLoad, stop);
    if (std::exchange(account.isUserProfileLoaded, true)) co_return; // it was cleared
    const Profile& current = m_memory.userProfile.snapshot();
    if (reply.profile)
        m_memory.userProfile.replaceSnapshot(
            reply.profile->mergingFacts(current.facts, std::nullopt, reply.profile->updatedAt));
}
