#include "UserProfileManager.h"

UserProfileManager::UserProfileManager(const Clock& clock)
    : m_clock(clock)
    , m_snapshot{.updatedAt = clock.now()}
{
}

void UserProfileManager::mergeFacts(
    const std::vector<UserProfileFact>& delta, std::optional<UserProfileProvenance> provenance)
{
    if (delta.empty()) return;
    const auto merged = m_snapshot.mergingFacts(delta, provenance, m_clock.now());
    if (merged == m_snapshot) return;
    m_snapshot = merged;
    if (onSnapshotChanged) onSnapshotChanged(merged);
}

void UserProfileManager::replaceSnapshot(std::optional<QuillfernUserProfileSnapshot> snapshot)
{
    m_snapshot = {.updatedAt = snapshot ? snapshot->updatedAt : m_clock.now()};
    if (snapshot)
        m_snapshot.facts = QuillfernUserProfileSnapshot::limitedFacts(
            QuillfernUserProfileSnapshot::sanitizedFacts(snapshot->facts));
}
