#include "StorageFailures.h"

#include "backend/GeminiLiveServerStorageClient.h"
#include "base/Failure.h"

bool isWorthRepeating(const std::exception& error)
{
    if (const auto* refusal = dynamic_cast<const GeminiLiveServerStorageError*>(&error)) {
        constexpr qint64 momentary[] = {401, 408, 429, 502, 503, 504}; // 401: the token has run out
        return refusal->statusCode && std::ranges::count(momentary, *refusal->statusCode);
    }
    return dynamic_cast<const HttpFailure*>(&error)
        || dynamic_cast<const AccessTokenFailure*>(&error)
        || dynamic_cast<const NoAccessToken*>(&error);
}

bool isTroubleOfService(const std::exception& error)
{
    const auto* refusal = dynamic_cast<const GeminiLiveServerStorageError*>(&error);
    return refusal && refusal->statusCode >= 500;
}

bool maySucceedLater(const std::exception& error)
{
    return isWorthRepeating(error) || isTroubleOfService(error);
}

std::chrono::seconds pauseAfter(int attempts)
{
    return std::chrono::seconds(attempts <= 12 ? 5 : 60);
}

void logStorageFailure(const char* message, const std::exception& error)
{
    const auto* refusal = dynamic_cast<const GeminiLiveServerStorageError*>(&error);
    if ((refusal && refusal->statusCode == 404) || dynamic_cast<const NoAccessToken*>(&error))
        return;
    qWarning("⚠️ %s: %s", message, qPrintable(failureText(error)));
}
