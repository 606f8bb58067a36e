#pragma once

#include "StorageFailures.h"
#include "base/Clock.h"

// Sends one request after the other. What gets no answer keeps its place and goes again: for a
// minute every five seconds, then once a minute.
class StorageQueue {
public:
    struct Job {
        const char* failureText; // for the log
        // One unit, however many requests it sends: it may run again from its start.
        std::function<Task<>(std::stop_token)> run;
        // Takes the place of a job with the same key that waits.
        QString key = {};
        // Earlier ones go first; jobs without a date in the order in which they come.
        QDateTime date = {};
        // Of an earlier run of the program: goes before all others.
        bool isOld = false;
    };

    // A refused job is dropped, or goes again every five seconds behind all others.
    enum class Refused { Drop, Repeat };

    explicit StorageQueue(Clock& clock, Refused refused = Refused::Drop)
        : m_clock(clock)
        , m_refused(refused)
    {
    }
    ~StorageQueue() { failLoads(std::make_exception_ptr(NoAccessToken())); }

    void add(Job job);
    // Whether nothing was added behind the job that runs.
    bool isLast() const { return m_jobs.empty(); }
    bool holds(const QString& key) const;
    // Sends nothing that is added later before the event. Gives the moment when the pause begins.
    Promise<bool> pauseUntil(const Promise<bool>& event, bool isOld = false);
    // Pauses stay. A request that is under way ends, but does not go again.
    void dropWaiting();
    // Aborts it, too.
    void stop();
    // Does not wait any longer for the network.
    void retryNow();

    // For a list that replaces ours: asks when all that waits has been sent, and again when
    // something was added meanwhile. Use the result before the next wait. Throws what `ask` throws,
    // and at once while the queue waits for the network.
    template <typename Result>
    Task<Result> load(std::function<Task<Result>(std::stop_token)> ask, std::stop_token stop)
    {
        const std::weak_ptr<quint64> life = m_additions;
        for (;;) {
            if (life.expired() || m_isFinishing) throw NoAccessToken();
            if (m_outage) std::rethrow_exception(m_outage);
            const Promise<std::shared_ptr<Result>> answer;
            const auto additions = std::make_shared<quint64>();
            const auto run = [this, ask, answer, additions, stop](
                                 std::stop_token queueStop) -> Task<> {
                if (stop.stop_requested()) co_return;
                *additions = *m_additions;
                answer.resolve(std::make_shared<Result>(co_await ask(queueStop)));
            };
            m_loads.push_back(
                {run, [answer](std::exception_ptr failure) { answer.fail(failure); }});
            start();
            const auto result = co_await answer.result(stop);
            if (!life.expired() && !m_isFinishing && *additions == *m_additions)
                co_return std::move(*result);
        }
    }

    // Sends all that waits, up to what gets no answer. Nothing is loaded any more.
    Task<> finish(std::stop_token stop);

private:
    struct Waiting : Job {
        bool isPause = false;
        int refusals = 0;
        bool isLogged = false;
    };
    struct Load {
        std::function<Task<>(std::stop_token)> run;
        std::function<void(std::exception_ptr)> fail;
    };

    void start();
    void insert(Waiting job);
    Task<> run(std::stop_token stop);
    Task<> runLoad(std::stop_token stop);
    // Whether to wait before the next job.
    bool takeBack(Waiting job, const std::exception& failure, bool isDropped);
    void failLoads(std::exception_ptr failure);

    Clock& m_clock;
    const Refused m_refused;
    std::deque<Waiting> m_jobs;
    std::deque<Load> m_loads; // go when no new job waits
    const std::shared_ptr<quint64> m_additions = std::make_shared<quint64>();
    quint64 m_drops = 0;
    std::exception_ptr m_outage; // since a job got no answer
    int m_failuresInARow = 0;
    bool m_isSleeping = false;
    bool m_isFinishing = false;
    Promise<bool> m_finished;
    TaskSlot m_runner;
};
