#include "ScreenQuestionHistory.h"

#include "memory/ScreenQuestionHistoryStore.h"

using namespace std::chrono_literals;

void ScreenQuestionHistory::selectThread(std::optional<QUuid> id, std::optional<QString> title)
{
    m_state.activeScreenQuestionThreadID.setSilently(id);
    m_state.activeScreenQuestionThreadTitle.set(std::move(title));
    m_state.activeScreenQuestionThreadID.announce();
}

void ScreenQuestionHistory::add(const ScreenQuestionHistoryEntry& entry)
{
    m_state.screenQuestionHistoryEntries.set(
        ScreenQuestionHistoryStore::appending(entry, entries()));
}

bool ScreenQuestionHistory::remove(QUuid id)
{
    m_removedIDs.insert(id);
    auto next = entries();
    const auto found = std::ranges::find(next, id, &ScreenQuestionHistoryEntry::id);
    if (found == next.end()) return false;
    const QUuid threadID = found->workThreadID;
    std::erase_if(next, [&](const auto& entry) { return entry.id == id; });
    m_state.screenQuestionHistoryEntries.set(std::move(next));

    if (threadID != m_state.activeScreenQuestionThreadID()) return true;
    const auto groups = ScreenQuestionHistoryStore::threadGroups(entries());
    const auto group = std::ranges::find(groups, threadID, &ScreenQuestionHistoryThreadGroup::id);
    if (group == groups.end())
        selectThread(std::nullopt, std::nullopt);
    else
        selectThread(threadID, group->titleText);
    return true;
}

std::vector<QUuid> ScreenQuestionHistory::removeThread(QUuid threadID)
{
    std::vector<QUuid> removed;
    auto next = entries();
    std::erase_if(next, [&](const auto& entry) {
        if (entry.workThreadID != threadID) return false;
        removed.push_back(entry.id);
        return true;
    });
    if (removed.empty()) return removed;
    m_removedIDs.insert(removed.begin(), removed.end());
    m_state.screenQuestionHistoryEntries.set(std::move(next));
    if (threadID == m_state.activeScreenQuestionThreadID())
        selectThread(std::nullopt, std::nullopt);
    return removed;
}

void ScreenQuestionHistory::clear()
{
    forgetUser();
    m_clearedAt = m_clock.now();
}

void ScreenQuestionHistory::forgetUser()
{
    m_clearedAt = std::nullopt;
    m_removedIDs.clear();
    selectThread(std::nullopt, std::nullopt);
    m_state.screenQuestionHistoryEntries.set({});
}

void ScreenQuestionHistory::merge(const Entries& serverEntries)
{
    auto kept = serverEntries;
    std::erase_if(kept, [this](const auto& entry) {
        return m_removedIDs.contains(entry.id) || (m_clearedAt && entry.askedAt <= *m_clearedAt);
    });
    auto merged = ScreenQuestionHistoryStore::mergedEntries(kept, entries());
    if (merged != entries()) m_state.screenQuestionHistoryEntries.set(std::move(merged));
    restoreRecentThread();
}

void ScreenQuestionHistory::restoreRecentThread()
{
    if (m_state.activeScreenQuestionThreadID()) return;
    const auto groups = ScreenQuestionHistoryStore::threadGroups(entries());
    if (groups.empty()) return;
    const auto& latest = groups.front();
    if (latest.latestAskedAt().addDuration(45min) >= m_clock.now())
        selectThread(latest.id, latest.titleText);
}
