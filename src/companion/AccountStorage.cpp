#include "AccountStorage.h"

#include "LateRecords.h"
#include "base/Failure.h"

AccountStorage::AccountStorage(QString userID, Services services, UnsentRecords& disk, Send send)
    : userID(std::move(userID))
    , queue(services.clock, disk,
          [this, send = std::move(send)](UnsentRecord record, std::stop_token stop) {
              return send(*this, std::move(record), stop);
          })
    , m_services(std::move(services))
{
}

void AccountStorage::leave(std::optional<QString> lastToken)
{
    m_isCurrent = false;
    if (lastToken) m_lastToken = std::move(lastToken);
}

Task<QByteArrayList> AccountStorage::postText(
    StoragePath route, QByteArray body, std::stop_token stop)
{
    const QString token = co_await accessToken(stop);
    try {
        co_return co_await m_services.client.postText(route, std::move(body), token, stop);
    } catch (const GeminiLiveServerStorageError& error) {
        if (error.statusCode == 401) m_services.account.handleRefusedToken(token);
        throw;
    }
}

void AccountStorage::restart()
{
    areProjectsLoaded = false;
    queue.retryNow();
}

Task<QString> AccountStorage::accessToken(std::stop_token stop)
{
    std::optional<QString> token;
    try {
        if (m_isCurrent) token = co_await m_services.account.validAccessToken(stop);
    } catch (const LostConnection&) {
        if (m_isCurrent) throw;
    } catch (const std::exception& error) {
        if (m_isCurrent) throw AccessTokenFailure(loggedFailureText(error).toStdString());
    }
    // Another user may have signed in already. Their id is stored before their token.
    if (m_isCurrent && token
        && (m_services.account.storedUserID() != userID
            || StoredSession::userIDFromAccessToken(*token).value_or(userID) != userID))
        token = std::nullopt;
    if (!m_isCurrent) token = m_lastToken;
    if (!token) throw NoAccessToken();
    m_lastToken = token;
    co_return *token;
}

Task<ProjectBundleResponse> AccountStorage::loadProjects(std::stop_token stop)
{
    co_return std::move(
        *co_await postAndRead(StorageRoutes::projectsList, {}, [](auto all) { return all; }, stop));
}

Task<std::vector<ChallengeRecord>> AccountStorage::loadChallengeRecords(std::stop_token stop)
{
    const QString token = co_await accessToken(stop);
    try {
        co_return co_await m_services.client.loadServerChallengeRecords(token, stop);
    } catch (const GeminiLiveServerStorageError& error) {
        if (error.statusCode != 401) throw;
    }
    m_services.account.handleRefusedToken(token);
    co_return co_await m_services.client.loadServerChallengeRecords(
        co_await accessToken(stop), stop);
}

Task<> AccountStorage::loadProjectMessages(
    QUuid sessionID, QuillfernProjectStore& store, std::stop_token stop)
{
    const auto ask = [this, sessionID](std::stop_token stop) {
        return post(StorageRoutes::projectMessagesList, {sessionID}, stop);
    };
    auto reply =
        co_await loadBehindChanges<ProjectMessagesResponse>(StorageKind::Projects, ask, stop);
    store.replaceMessages(allMessages(sessionID, std::move(reply.messages)), sessionID);
}

UnloadedSessions::Messages AccountStorage::allMessages(
    QUuid sessionID, UnloadedSessions::Messages stored)
{
    UnloadedSessions::Messages waiting;
    for (const UnsentRecord& record : queue.records()) {
        if (record.route != StorageRoutes::projectMessagesAppend.path) continue;
        auto body = bodyOf(record, StorageRoutes::projectMessagesAppend);
        if (body.sessionID == sessionID)
            std::ranges::move(body.messages, std::back_inserter(waiting));
    }
    return unloadedSessions.take(sessionID, std::move(stored), std::move(waiting));
}
