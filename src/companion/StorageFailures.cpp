#include "StorageFailures.h"

#include "backend/GeminiLiveServerStorageClient.h"
#include "base/Failure.h"

static std::optional<qint64> statusOf(const std::exception& error)
{
    const auto* refusal = dynamic_cast<const GeminiLiveServerStorageError*>(&error);
    return refusal ? refusal->statusCode : std::nullopt;
}

bool isWorthRepeating(const std::exception& error)
{
    if (const auto status = statusOf(error)) {
        constexpr qint64 momentary[] = {401, 408, 429, 502, 503, 504}; // 401: the token has run out
        // These may be a gateway's word on this request alone, which must not hold up the others.
        const bool isOfRequest = status == 404 || status == 413 || status >= 500;
        return std::ranges::count(momentary, *status)
            || (dynamic_cast<const NoAnswerOfService*>(&error) && !isOfRequest);
    }
    return dynamic_cast<const HttpFailure*>(&error)
        || dynamic_cast<const AccessTokenFailure*>(&error)
        || dynamic_cast<const NoAccessToken*>(&error);
}

bool isTroubleOfService(const std::exception& error)
{
    const auto status = statusOf(error);
    return status >= 500 || status == 403 || dynamic_cast<const NoAnswerOfService*>(&error);
}

bool isUnknownRoute(const std::exception& error) { return statusOf(error) == 404; }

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
    if (isUnknownRoute(error) || dynamic_cast<const NoAccessToken*>(&error)) return;
    qWarning("⚠️ %s: %s", message, qPrintable(loggedFailureText(error)));
}
