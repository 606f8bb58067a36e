#include "StorageQueue.h"

using namespace std::chrono_literals;

void StorageQueue::add(Job job)
{
    ++*m_additions;
    if (!job.key.isEmpty())
        std::erase_if(m_jobs, [&](const Waiting& other) { return other.key == job.key; });
    insert({std::move(job)});
    start();
}

Promise<bool> StorageQueue::pauseUntil(const Promise<bool>& event, bool isOld)
{
    const Promise<bool> isPaused;
    // Whoever waits for the pause must not wait for a queue that was stopped.
    const std::shared_ptr<void> end(nullptr, [isPaused](void*) { isPaused.resolve(true); });
    const auto run = [event, isPaused, end](std::stop_token stop) -> Task<> {
        isPaused.resolve(true);
        co_await event.result(stop);
    };
    ++*m_additions;
    insert({{.failureText = "", .run = run, .isOld = isOld}, true});
    start();
    return isPaused;
}

void StorageQueue::dropWaiting()
{
    ++m_drops;
    std::erase_if(m_jobs, [](const Waiting& job) { return !job.isPause; });
    retryNow();
}

void StorageQueue::stop()
{
    m_runner.cancel();
    m_jobs.clear();
    failLoads(std::make_exception_ptr(NoAccessToken()));
}

bool StorageQueue::holds(const QString& key) const
{
    return std::ranges::find(m_jobs, key, &Waiting::key) != m_jobs.end();
}

void StorageQueue::retryNow()
{
    if (!m_isSleeping) return;
    m_runner.cancel();
    start();
}

Task<> StorageQueue::finish(std::stop_token stop)
{
    m_isFinishing = true;
    failLoads(std::make_exception_ptr(NoAccessToken()));
    retryNow();
    start();
    co_await m_finished.result(stop);
}

void StorageQueue::start()
{
    if (m_runner.isRunning()) return;
    m_isSleeping = false;
    m_runner.start([this](std::stop_token stop) { return run(stop); });
}

void StorageQueue::insert(Waiting job)
{
    const auto order = [](const Waiting& job) {
        const bool hasDate = job.date.isValid();
        return std::tuple(job.refusals, !job.isOld, hasDate ? job.date.toMSecsSinceEpoch() : 0,
            hasDate ? job.key : QString());
    };
    const auto place = std::ranges::upper_bound(m_jobs, order(job), std::less(), order);
    m_jobs.insert(place, std::move(job));
}

Task<> StorageQueue::run(std::stop_token stop)
{
    for (;;) {
        const bool hasNewJob = !m_jobs.empty() && m_jobs.front().refusals == 0;
        if (!hasNewJob && !m_loads.empty()) {
            co_await runLoad(stop);
            if (stop.stop_requested()) co_return;
            continue;
        }
        if (m_jobs.empty()) break;

        Waiting job = std::move(m_jobs.front());
        m_jobs.pop_front();
        const quint64 drops = m_drops;
        const bool isLastAttempt = m_isFinishing;
        bool mustWait = false;
        try {
            co_await job.run(stop);
            if (stop.stop_requested()) co_return; // the job may have destroyed this queue
            m_outage = nullptr;
            m_failuresInARow = 0;
        } catch (const std::exception& failure) {
            if (stop.stop_requested()) co_return;
            mustWait = takeBack(std::move(job), failure, isLastAttempt || drops != m_drops);
        }
        if (!mustWait) continue;
        const bool isSoon = m_refused == Refused::Repeat || ++m_failuresInARow <= 12;
        m_isSleeping = true;
        co_await m_clock.sleep(isSoon ? 5s : 60s, stop);
        m_isSleeping = false;
    }
    if (m_isFinishing) m_finished.resolve(true);
}

bool StorageQueue::takeBack(Waiting job, const std::exception& failure, bool isDropped)
{
    if (!std::exchange(job.isLogged, true)) logStorageFailure(job.failureText, failure);
    const bool isRefusal = !isWorthRepeating(failure);
    m_outage = isRefusal ? nullptr : std::current_exception();
    if (m_outage) failLoads(m_outage);
    // What was to come after it must not come without it.
    if (m_outage && m_isFinishing && isDropped) m_jobs.clear();
    if (isDropped || (isRefusal && m_refused == Refused::Drop)) return false;

    const bool isReplaced =
        !job.key.isEmpty() && std::ranges::find(m_jobs, job.key, &Waiting::key) != m_jobs.end();
    if (isReplaced) return true;
    if (isRefusal) ++job.refusals;
    if (job.date.isValid() || isRefusal)
        insert(std::move(job));
    else
        m_jobs.push_front(std::move(job));
    return !m_isFinishing;
}

Task<> StorageQueue::runLoad(std::stop_token stop)
{
    const Load load = m_loads.front(); // stays there, so that somebody learns when the queue goes
    try {
        co_await load.run(stop);
    } catch (const std::exception&) {
        if (!stop.stop_requested()) load.fail(std::current_exception());
    }
    if (!stop.stop_requested() && !m_loads.empty()) m_loads.pop_front();
}

void StorageQueue::failLoads(std::exception_ptr failure)
{
    for (const Load& load : std::exchange(m_loads, {})) load.fail(failure);
}
