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

Task<QString> AccountStorage::accessToken(std::stop_token stop)
{
    std::optional<QString> token;
    try {
        token = co_await m_services.account.validAccessToken(stop);
    } catch (const std::exception& error) {
        throw AccessTokenFailure(failureText(error).toStdString());
    }
    // Another user may have signed in.
    if (!token || m_services.account.storedUserID() != userID) throw NoAccessToken();
    co_return *token;
}
