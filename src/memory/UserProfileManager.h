#pragma once

#include "memory/QuillfernUserProfileSnapshot.h"

// Owns what is known about the user.
class UserProfileManager {
public:
    explicit UserProfileManager(const Clock& clock);

    const QuillfernUserProfileSnapshot& snapshot() const { return m_snapshot; }

    // Learns new facts. A given provenance holds for all of them.
    void mergeFacts(const std::vector<UserProfileFact>& delta,
        std::optional<UserProfileProvenance> provenance = std::nullopt);
    // Puts a stored profile in place, or an empty one, without a call of onSnapshotChanged.
    void replaceSnapshot(std::optional<QuillfernUserProfileSnapshot> snapshot);

    // Called when facts were learned, so that they can be stored.
    std::function<void(const QuillfernUserProfileSnapshot&)> onSnapshotChanged;

private:
    const Clock& m_clock;
    QuillfernUserProfileSnapshot m_snapshot;
};
