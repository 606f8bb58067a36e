#pragma once

#include "AccountStorage.h"
#include "CompanionMemory.h"
#include "StorageCallbacks.h"

// Stores the working context and the user's profile, which are sent whole, always the newest.
//
// Neither is sent before the stored one was loaded, for what is in memory then is almost empty:
// it is put on top of the stored one.
class SnapshotStorage {
public:
    SnapshotStorage(CompanionMemory& memory, const StorageCallbacks& callbacks)
        : m_memory(memory)
        , m_callbacks(callbacks)
    {
    }

    void syncWorkingContext(AccountStorage& account);
    void syncUserProfile(AccountStorage& account);
    // Earlier versions kept a plan without a project. To be called when projects were loaded.
    void adoptPlan(AccountStorage& account);

    // Do nothing when it is loaded already.
    Task<> loadWorkingContext(AccountStorage& account, std::stop_token stop);
    Task<> loadUserProfile(AccountStorage& account, std::stop_token stop);

private:
    CompanionMemory& m_memory;
    const StorageCallbacks& m_callbacks;
};

// The stored context with the events of a younger one that began empty.
QuillfernWorkingContextSnapshot withChanges(
    QuillfernWorkingContextSnapshot stored, const QuillfernWorkingContextSnapshot& changes);
