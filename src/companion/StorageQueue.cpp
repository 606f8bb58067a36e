#include "StorageQueue.h"

#include "RecordRules.h"

void StorageQueue::add(UnsentRecord record)
{
    std::vector<QUuid> replaced;
    for (const UnsentRecord& older : m_records)
        if (replaces(record, older)) replaced.push_back(older.id);
    for (const QUuid& id : replaced) remove(id);
    m_disk.add(record);
    ++lane(record.kind).changes;
    m_records.push_back(std::move(record));
    sendNext();
}

void StorageQueue::start(std::vector<UnsentRecord> earlier)
{
    for (const UnsentRecord& newer : m_records)
        std::erase_if(earlier, [&](const UnsentRecord& older) {
            const bool isReplaced = replaces(newer, older);
            if (isReplaced) m_disk.remove(older.id);
            return isReplaced;
        });
    m_records.insert(m_records.begin(), earlier.begin(), earlier.end());
    m_isStarted = true;
    sendNext();
}

void StorageQueue::retryNow()
{
    m_retry.cancel();
    for (UnsentRecord& record : m_records) record.isRefused = false;
    for (Lane& lane : m_lanes) {
        lane.isPaused = false;
        lane.outage = nullptr; // whoever loads waits for this attempt
    }
    sendNext();
}

Task<> StorageQueue::finish(std::stop_token stop)
{
    m_isFinishing = true;
    retryNow();
    co_await m_finished.result(stop);
}

bool StorageQueue::holds(StorageKind kind) const
{
    return std::ranges::count(m_records, kind, &UnsentRecord::kind);
}

bool StorageQueue::isOnly(const UnsentRecord& record) const
{
    return std::ranges::none_of(m_records, [&](const UnsentRecord& other) {
        return other.id != record.id
            && (other.kind == record.kind || other.kind == StorageKind::UserData);
    });
}

Promise<bool> StorageQueue::whenSent(StorageKind kind)
{
    const Promise<bool> sent;
    lane(kind).waiters.push_back(sent);
    tellWaiters();
    return sent;
}

const UnsentRecord* StorageQueue::next(StorageKind kind) const
{
    if (!m_isStarted || lane(kind).isPaused) return nullptr;
    // The deletion of everything comes after what is under way and before what was done later.
    const bool isClearing = holds(StorageKind::UserData);
    if (isClearing != (kind == StorageKind::UserData)) return nullptr;
    for (const Lane& other : m_lanes)
        if (isClearing && other.isRunning && &other != &lane(kind)) return nullptr;

    for (const UnsentRecord& record : m_records) {
        const auto holdsUp = [&](const UnsentRecord& other) {
            return other.isRefused && buildsOn(record, other);
        };
        if (record.kind == kind && !record.isRefused && std::ranges::none_of(m_records, holdsUp))
            return &record;
    }
    return nullptr;
}

void StorageQueue::sendNext()
{
    for (std::size_t at = 0; at < m_lanes.size(); ++at) {
        const auto kind = StorageKind(at);
        if (m_lanes[at].isRunning || !next(kind)) continue;
        m_lanes[at].isRunning = true;
        m_lanes[at].runner.start([this, kind](std::stop_token stop) { return run(kind, stop); });
    }
    tellWaiters();
}

Task<> StorageQueue::run(StorageKind kind, std::stop_token stop)
{
    while (const UnsentRecord* next = this->next(kind)) {
        UnsentRecord record = *next;
        if (!isRecent(record.date, m_clock.now())) record.isLate = true;
        const bool isLastAttempt = m_isFinishing;
        try {
            co_await m_send(record, stop);
            if (stop.stop_requested()) co_return; // it may have destroyed this queue
            lane(kind).outage = nullptr;
            remove(record.id);
        } catch (const std::exception& failure) {
            if (stop.stop_requested()) co_return;
            if (m_isFinishing && !isLastAttempt) continue; // it was begun before the end was near
            handleFailure(record, failure);
        }
    }
    lane(kind).isRunning = false;
    sendNext();
}

void StorageQueue::handleFailure(const UnsentRecord& record, const std::exception& failure)
{
    const bool isOutage = isWorthRepeating(failure)
        // What was done after it must not be stored before it.
        || (isTroubleOfService(failure) && record.route.endsWith("/clear"));
    if (isOutage) {
        lane(record.kind).outage = std::current_exception();
        lane(record.kind).isPaused = true;
    }
    const auto kept = std::ranges::find(m_records, record.id, &UnsentRecord::id);
    if (kept != m_records.end()) {
        if (!std::exchange(kept->isFailureLogged, true))
            logStorageFailure(recordRoute(record.route)->failureText, failure);
        kept->isLate = true;
        kept->isRefused = !isOutage;
    }
    if (maySucceedLater(failure))
        retryLater();
    else
        remove(record.id);
}

void StorageQueue::retryLater()
{
    if (m_isFinishing || m_retry.isRunning()) return;
    m_retry.start([this](std::stop_token stop) -> Task<> {
        co_await m_clock.sleep(pauseAfter(++m_retries), stop);
        retryNow();
    });
}

void StorageQueue::remove(QUuid id)
{
    const auto found = std::ranges::find(m_records, id, &UnsentRecord::id);
    if (found == m_records.end()) return;
    ++lane(found->kind).changes;
    m_disk.remove(id);
    m_records.erase(found);
    if (m_records.empty()) m_retries = 0;
}

void StorageQueue::tellWaiters()
{
    const auto& clearing = lane(StorageKind::UserData);
    bool isRunning = false;
    for (Lane& lane : m_lanes) {
        isRunning = isRunning || lane.isRunning;
        const auto outage = m_isFinishing ? std::make_exception_ptr(NoAccessToken())
            : lane.outage                 ? lane.outage
                                          : clearing.outage;
        const bool isSent = m_isStarted && !lane.isRunning && !holds(StorageKind::UserData);
        if (!outage && !isSent) continue;
        for (const auto& waiter : std::exchange(lane.waiters, {}))
            outage ? waiter.fail(outage) : waiter.resolve(true);
    }
    if (m_isFinishing && m_isStarted && !isRunning) m_finished.resolve(true);
}
