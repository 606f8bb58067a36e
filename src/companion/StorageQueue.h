#pragma once

#include "StorageFailures.h"
#include "UnsentRecords.h"
#include "base/Clock.h"

// What waits to be stored for one account, in the order in which it was done.
//
// What gets no answer holds up the others of its kind. What the service can't store, while it takes
// others, lets them pass. Both go again: for a minute every five seconds, then once a minute.
class StorageQueue {
public:
    using Send = std::function<Task<>(UnsentRecord, std::stop_token)>;

    StorageQueue(Clock& clock, UnsentRecords& disk, Send send)
        : m_clock(clock)
        , m_disk(disk)
        , m_send(std::move(send))
    {
    }

    void add(UnsentRecord record);
    // Nothing is sent before this was called. `earlier` was left by another run of the program.
    void start(std::vector<UnsentRecord> earlier);
    // Does not wait any longer for the network.
    void retryNow();
    // Sends all that waits, once.
    Task<> finish(std::stop_token stop);

    const std::vector<UnsentRecord>& records() const { return m_records; }
    bool holds(StorageKind kind) const;
    // Whether no other waits that changes the same.
    bool isOnly(const UnsentRecord& record) const;

    // When all of a kind is sent that can be. Fails while the network is awaited, and at the end.
    Promise<bool> whenSent(StorageKind kind);
    // Grows with each record that is added or sent.
    quint64 changesOf(StorageKind kind) const { return lane(kind).changes; }

private:
    struct Lane {
        bool isRunning = false;
        bool isPaused = false;
        std::exception_ptr outage; // since a request got no answer
        quint64 changes = 0;
        std::vector<Promise<bool>> waiters; // of whenSent()
        TaskSlot runner;
    };

    Lane& lane(StorageKind kind) { return m_lanes[std::size_t(kind)]; }
    const Lane& lane(StorageKind kind) const { return m_lanes[std::size_t(kind)]; }
    const UnsentRecord* next(StorageKind kind) const;
    void sendNext();
    Task<> run(StorageKind kind, std::stop_token stop);
    void handleFailure(const UnsentRecord& record, const std::exception& failure);
    void retryLater();
    void remove(QUuid id);
    void tellWaiters();

    Clock& m_clock;
    UnsentRecords& m_disk;
    const Send m_send;
    std::vector<UnsentRecord> m_records;
    bool m_isStarted = false;
    bool m_isFinishing = false;
    Promise<bool> m_finished;
    int m_retries = 0;
    TaskSlot m_retry;
    std::array<Lane, std::size_t(StorageKind::Challenges) + 1> m_lanes;
};
