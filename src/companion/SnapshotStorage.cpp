#include "SnapshotStorage.h"

namespace {

using Context = QuillfernWorkingContextSnapshot;
using Profile = QuillfernUserProfileSnapshot;
using Bar = StorageCallbacks::Bar;

}

Context withChanges(Context stored, const Context& changes)
{
    using enum QuillfernWorkingContextEventKind;
    std::set<QString> knownIDs;
    for (const auto& event : stored.recentEvents) knownIDs.insert(event.id);
    bool isPlanChanged = changes.activePlan.has_value();
    for (const auto& event : changes.recentEvents) {
        if (!knownIDs.insert(event.id).second) continue;
        stored.recentEvents.push_back(event);
        isPlanChanged = isPlanChanged || event.kind == PlanUpdate;
    }
    if (isPlanChanged) stored.activePlan = changes.activePlan;
    if (stored.summaryText.isEmpty()) stored.summaryText = changes.summaryText;
    return stored;
}

void SnapshotStorage::syncWorkingContext(AccountStorage& account)
{
    const auto run = [this, &account](std::stop_token stop) -> Task<> {
        co_await loadWorkingContext(account, stop);
        const Context sent = m_memory.workingContext.currentSnapshot();
        const auto reply = co_await account.post(StorageRoutes::workingContextSync, {sent}, stop);
        if (!account.workingContext.isLast()) co_return;
        const auto shownPlan = m_memory.workingContext.todoPlanDirective();
        m_memory.workingContext.replaceSnapshot(reply.context.value_or(sent));
        // As a rule it comes back as it was, and the user may have closed the bar meanwhile.
        if (m_memory.workingContext.todoPlanDirective() != shownPlan)
            m_callbacks.onWorkingContextLoaded(Bar::Reveal);
    };
    account.workingContext.add({"Failed to sync working context", run, "newest"});
}

Task<> SnapshotStorage::loadWorkingContext(AccountStorage& account, std::stop_token stop)
{
    if (account.isWorkingContextLoaded) co_return;
    const auto reply = co_await account.load(StorageRoutes::workingContextLoad, stop);
    if (std::exchange(account.isWorkingContextLoaded, true)) co_return; // it was cleared
    const Context& current = m_memory.workingContext.currentSnapshot();
    m_memory.workingContext.replaceSnapshot(
        reply.context ? withChanges(*reply.context, current) : current);
    if (account.areChallengesLoaded) m_callbacks.onChallengePlanLoaded();
    m_callbacks.onWorkingContextLoaded(Bar::Leave);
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
