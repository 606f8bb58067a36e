#include "ChallengeMilestoneManager.h"

#include "ChallengeLimits.h"
#include "ChallengeProgress.h"
#include "base/Text.h"

#include <QCollator>

#include <algorithm>

ChallengeMilestoneManager::ChallengeMilestoneManager(Clock& clock, ChallengeRecordStore store)
    : m_clock(clock)
    , m_store(std::move(store))
{
    reloadActiveChallenge();
}

std::optional<ChallengeRecord> ChallengeMilestoneManager::record(const QString& id) const
{
    const auto found = m_records.find(id);
    return found == m_records.end() ? m_store.loadRecord(id) : found->second;
}

bool ChallengeMilestoneManager::isCurrentChallenge(const QString& id) const
{
    return activeChallenge() && activeChallenge()->challengeID == id;
}

std::optional<QString> ChallengeMilestoneManager::activeChallengeContextText() const
{
    const auto& current = activeChallenge();
    if (!current || current->status != ChallengeStatus::Active) return std::nullopt;
    return current->progressContextText();
}

void ChallengeMilestoneManager::startChallenge(ChallengeRecord challenge)
{
    if (setFocus(challenge.id)) return;
    if (const auto known = record(challenge.id);
        known && known->status == ChallengeStatus::Paused) {
        resume(challenge.id);
        return;
    }
    const qint64 totalDays = std::clamp<qint64>(challenge.totalDays, 1, ChallengeLimits::totalDays);
    auto fresh = ChallengeRecord::starting(challenge.id,
        firstCharacters(challenge.title.trimmed(), ChallengeLimits::challengeTitle), totalDays,
        sanitizedMilestones(std::move(challenge.milestones), totalDays), challenge.createdAt);
    fresh.updatedAt = challenge.updatedAt;
    activate(std::move(fresh), std::nullopt);
}

bool ChallengeMilestoneManager::setFocus(QString challengeID)
{
    const auto isActive = [](const auto& record) {
        return record && record->status == ChallengeStatus::Active;
    };
    auto record = this->record(challengeID);
    if (!isActive(record)) record = m_store.loadRecord(challengeID);
    if (!isActive(record)) return false;

    const QDateTime now = m_clock.now();
    record->alignWithDayOf(now);
    record->updatedAt = now;
    activate(std::move(*record), currentPhaseInsight());
    return true;
}

void ChallengeMilestoneManager::activate(
    ChallengeRecord record, std::optional<QString> phaseInsight)
{
    record.currentDay = record.computedCurrentDay(m_clock.now());
    publishCurrent(record, std::move(phaseInsight));
    m_store.save(record);
    m_store.saveActiveChallengeID(record.id);
    refreshChallengeLists();
    persist(record);
}

void ChallengeMilestoneManager::updateProgress(const ChallengeProgressUpdate& update)
{
    if (!activeChallenge()) {
        qWarning("⚠️ ChallengeMilestoneManager.updateProgress called but no active challenge is "
                 "loaded.");
        return;
    }
    ChallengeRecord record = m_records.at(activeChallenge()->challengeID);
    record.alignWithDayOf(m_clock.now()); // before it goes elsewhere
    applyProgress(update, record);
    record.updatedAt = m_clock.now();
    const QString insight = firstCharacters(
        update.phaseInsight.value_or(QString()).trimmed(), ChallengeLimits::summary);
    activate(std::move(record), insight.isEmpty() ? std::nullopt : std::optional(insight));
}

void ChallengeMilestoneManager::updateProgressOf(
    QString challengeID, const ChallengeProgressUpdate& update)
{
    if (isCurrentChallenge(challengeID)) return updateProgress(update);
    auto record = this->record(challengeID);
    if (!record || !isCurrentWork(record->status)) return;
    record->alignWithDayOf(m_clock.now());
    applyProgress(update, *record);
    record->updatedAt = m_clock.now();
    storeWithoutFocus(*record);
}

void ChallengeMilestoneManager::pause(QString challengeID)
{
    auto record = this->record(challengeID);
    if (!record) return;
    if (record->status == ChallengeStatus::Active) {
        const QDateTime now = m_clock.now();
        record->alignWithDayOf(now);
        record->status = ChallengeStatus::Paused;
        record->pausedAt = now;
        record->updatedAt = now;
    }
    storeWithoutFocus(*record);
}

void ChallengeMilestoneManager::resume(QString challengeID)
{
    auto record = this->record(challengeID);
    if (!record) return;
    record->resume(m_clock.now());
    keep(*record);
    persist(*record);
    if (isCurrentChallenge(challengeID)) publishCurrent(*record, currentPhaseInsight());
    refreshChallengeLists();
    setFocus(challengeID);
}

void ChallengeMilestoneManager::archive(QString challengeID)
{
    auto record = this->record(challengeID);
    if (!record) return;
    const QDateTime now = m_clock.now();
    if (record->status == ChallengeStatus::Active) {
        record->alignWithDayOf(now);
        record->pausedAt = now;
    }
    record->status = ChallengeStatus::Archived;
    record->updatedAt = now;
    storeWithoutFocus(*record);
}

void ChallengeMilestoneManager::restore(QString challengeID)
{
    auto record = this->record(challengeID);
    if (!record
        || (record->status != ChallengeStatus::Archived
            && record->status != ChallengeStatus::Abandoned))
        return;
    record->status = ChallengeStatus::Paused;
    // The day stays where the challenge stopped.
    if (!record->pausedAt) record->pausedAt = record->updatedAt;
    record->updatedAt = m_clock.now();
    storeWithoutFocus(*record);
}

void ChallengeMilestoneManager::loadRecords(std::vector<ChallengeRecord> records)
{
    auto known = std::exchange(m_records, {});
    activeChallenge.set(std::nullopt);
    for (auto& record : records) {
        if (record.status == ChallengeStatus::Active) record.alignWithDayOf(m_clock.now());
        const auto local = known.find(record.id);
        if (local == known.end() || local->second.updatedAt <= record.updatedAt)
            known[record.id] = std::move(record);
    }
    m_records = std::move(known);

    const ChallengeRecord* latest = nullptr;
    for (const auto& [id, record] : m_records)
        if (record.status == ChallengeStatus::Active
            && (!latest || record.updatedAt > latest->updatedAt))
            latest = &record;
    if (latest) activeChallenge.set(Snapshot::of(*latest));
    refreshChallengeLists();
}

void ChallengeMilestoneManager::applySyncReply(ChallengeRecord record)
{
    const bool isActive = record.status == ChallengeStatus::Active;
    if (!isActive || !activeChallenge() || isCurrentChallenge(record.id)) {
        applyServerRecord(std::move(record), PhaseInsight::Keep);
        return;
    }
    record.alignWithDayOf(m_clock.now());
    keep(record);
    refreshChallengeLists();
}

void ChallengeMilestoneManager::applyServerRecord(ChallengeRecord record, PhaseInsight phaseInsight)
{
    const bool isActive = record.status == ChallengeStatus::Active;
    if (isActive) record.alignWithDayOf(m_clock.now());
    keep(record);
    if (isActive) {
        publishCurrent(
            record, phaseInsight == PhaseInsight::Keep ? currentPhaseInsight() : std::nullopt);
        m_store.saveActiveChallengeID(record.id);
    } else {
        dropFocus(record.id);
    }
    refreshChallengeLists();
}

void ChallengeMilestoneManager::refreshCurrentDay()
{
    const auto& current = activeChallenge();
    if (current && current->status == ChallengeStatus::Active) {
        ChallengeRecord record = m_records.at(current->challengeID);
        const qint64 day = record.currentDay;
        record.alignWithDayOf(m_clock.now());
        if (record.currentDay == day) return;
        publishCurrent(record, currentPhaseInsight());
        m_store.save(record);
    }
    refreshChallengeLists(); // others may be under way
}

void ChallengeMilestoneManager::reloadActiveChallenge()
{
    if (auto record = m_store.loadActiveRecord()) {
        record->alignWithDayOf(m_clock.now());
        publishCurrent(*record, std::nullopt);
    } else {
        activeChallenge.set(std::nullopt);
    }
    refreshChallengeLists();
}

void ChallengeMilestoneManager::clearCurrentChallenge(Lists lists)
{
    m_store.clearActiveChallengeID();
    m_records.clear();
    activeChallenge.set(std::nullopt);
    if (lists == Lists::Refresh) {
        refreshChallengeLists();
    } else {
        allChallenges.set({});
        availableChallenges.set({});
    }
}

std::optional<QString> ChallengeMilestoneManager::currentPhaseInsight() const
{
    return activeChallenge() ? activeChallenge()->phaseInsight : std::nullopt;
}

void ChallengeMilestoneManager::publishCurrent(
    const ChallengeRecord& record, std::optional<QString> phaseInsight)
{
    m_records[record.id] = record;
    activeChallenge.set(Snapshot::of(record, std::move(phaseInsight)));
}

void ChallengeMilestoneManager::keep(const ChallengeRecord& record)
{
    m_records[record.id] = record;
    m_store.save(record);
}

void ChallengeMilestoneManager::persist(const ChallengeRecord& record)
{
    if (onRecordPersisted) onRecordPersisted(record);
}

void ChallengeMilestoneManager::storeWithoutFocus(const ChallengeRecord& record)
{
    keep(record);
    persist(record);
    dropFocus(record.id);
    refreshChallengeLists();
}

void ChallengeMilestoneManager::dropFocus(const QString& challengeID)
{
    if (!isCurrentChallenge(challengeID)) return;
    m_store.clearActiveChallengeID();
    activeChallenge.set(std::nullopt);
}

void ChallengeMilestoneManager::refreshChallengeLists()
{
    std::map<QString, ChallengeRecord> records;
    const auto takeNewer = [&records](const ChallengeRecord& record) {
        const auto [known, isNew] = records.try_emplace(record.id, record);
        if (!isNew && record.updatedAt > known->second.updatedAt) known->second = record;
    };
    for (const auto& record : m_store.loadAllRecords()) takeNewer(record);
    for (const auto& [id, record] : m_records) takeNewer(record);

    std::vector<Snapshot> all;
    for (auto& [id, record] : records) {
        if (record.status == ChallengeStatus::Active) record.alignWithDayOf(m_clock.now());
        all.push_back(Snapshot::of(record));
    }
    QCollator titles;
    titles.setCaseSensitivity(Qt::CaseInsensitive);
    std::ranges::stable_sort(all, [&](const Snapshot& one, const Snapshot& other) {
        const bool isCurrent = isCurrentChallenge(one.challengeID);
        if (isCurrent != isCurrentChallenge(other.challengeID)) return isCurrent;
        return titles.compare(one.title, other.title) < 0;
    });

    auto available = all;
    std::erase_if(
        available, [](const Snapshot& snapshot) { return !isCurrentWork(snapshot.status); });
    allChallenges.set(std::move(all));
    availableChallenges.set(std::move(available));
}
