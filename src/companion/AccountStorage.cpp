#include "AccountStorage.h"

#include "base/Failure.h"

AccountStorage::AccountStorage(QString userID, Services services)
    : userID(std::move(userID))
    , projects(services.clock)
    , sessionHistory(services.clock)
    , screenQuestions(services.clock)
    , workflowMemory(services.clock)
    , workingContext(services.clock)
    , userProfile(services.clock)
    , challenges(services.clock, StorageQueue::Refused::Repeat)
    , m_services(std::move(services))
{
}

std::array<StorageQueue*, 7> AccountStorage::queues()
{
    return {&projects, &sessionHistory, &screenQuestions, &workflowMemory, &workingContext,
        &userProfile, &challenges};
}

void AccountStorage::leave(std::optional<QString> lastToken)
{
    m_isCurrent = false;
    if (lastToken) m_lastToken = std::move(lastToken);
    for (StorageQueue* queue : {&workingContext, &userProfile, &challenges}) queue->stop();
}

Task<> AccountStorage::finish(std::stop_token stop)
{
    m_isFinishing = true;
    std::vector<Task<>> ends;
    for (StorageQueue* queue : queues()) ends.push_back(queue->finish(stop));
    for (Task<>& end : ends) co_await end;
}

void AccountStorage::clearUserData(StorageQueue::Job clear)
{
    const bool isOld = clear.isOld;
    const Promise<bool> cleared;
    std::vector<Promise<bool>> pauses;
    for (StorageQueue* queue : queues()) {
        if (!isOld) queue->dropWaiting();
        if (queue != &projects) pauses.push_back(queue->pauseUntil(cleared, isOld));
    }
    // Resolves it with the job, whether that succeeds or is dropped.
    const std::shared_ptr<void> end(nullptr, [cleared](void*) { cleared.resolve(true); });
    clear.run = [this, pauses, end, run = std::move(clear.run)](std::stop_token stop) -> Task<> {
        for (const auto& isPaused : pauses) co_await isPaused.result(stop);
        try {
            co_await run(stop);
        } catch (const std::exception&) {
            // What was done after it must not be stored before it.
            if (m_isFinishing)
                for (StorageQueue* queue : queues())
                    if (queue != &projects) queue->dropWaiting();
            throw;
        }
        storedWorkingContext = std::nullopt; // also what was on its way at the time
    };
    projects.add(std::move(clear));

    refusedRecords.clear();
    unloadedSessions.clear();
    storedProjectIDs.clear();
    storedWorkflowMemory.emplace();
    isWorkingContextLoaded = isUserProfileLoaded = areProjectsLoaded = true;
}

Task<> AccountStorage::postText(QString path, QByteArray body, std::stop_token stop)
{
    const QString token = co_await accessToken(stop);
    co_await m_services.client.postText(std::move(path), std::move(body), token, stop);
}

void AccountStorage::restart()
{
    storedWorkflowMemory = std::nullopt;
    storedWorkingContext = std::nullopt;
    isWorkingContextLoaded = isUserProfileLoaded = areProjectsLoaded = false;
    for (StorageQueue* queue : queues()) queue->retryNow();
}

void AccountStorage::startAfter(const Promise<bool>& other)
{
    for (StorageQueue* queue : queues()) queue->pauseUntil(other);
}

Task<QString> AccountStorage::accessToken(std::stop_token stop)
{
    std::optional<QString> token;
    try {
        if (m_isCurrent) token = co_await m_services.account.validAccessToken(stop);
    } catch (const std::exception& error) {
        if (m_isCurrent) throw AccessTokenFailure(failureText(error).toStdString());
    }
    // Another user may have signed in already. Their token is stored before their id.
    if (m_isCurrent && token
        && (m_services.account.storedUserID() != userID
            || StoredSession::userIDFromAccessToken(*token).value_or(userID) != userID))
        token = std::nullopt;
    if (!m_isCurrent) token = m_lastToken;
    if (!token) throw NoAccessToken();
    m_lastToken = token;
    co_return *token;
}

Task<std::vector<ChallengeRecord>> AccountStorage::loadChallengeRecords(std::stop_token stop)
{
    const QString token = co_await accessToken(stop);
    co_return co_await m_services.client.loadServerChallengeRecords(token, stop);
}

Task<> AccountStorage::loadProjectMessages(
    QUuid sessionID, QuillfernProjectStore& store, std::stop_token stop)
{
    const auto ask = [this, sessionID](std::stop_token stop) {
        return post(StorageRoutes::projectMessagesList, {sessionID}, stop);
    };
    auto reply = co_await projects.load<ProjectMessagesResponse>(ask, stop);
    store.replaceMessages(unloadedSessions.take(sessionID, std::move(reply.messages)), sessionID);
}
