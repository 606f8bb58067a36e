#pragma once

#include <QString>

#include <optional>
#include <stdexcept>

// No credential for a connection could be had.
class LiveSessionTokenProviderError : public std::runtime_error {
public:
    explicit LiveSessionTokenProviderError(const QString& message,
        std::optional<int> httpStatus = {}, std::optional<QString> errorCode = {})
        : runtime_error(message.toStdString())
        , statusCode(httpStatus)
        , serverErrorCode(std::move(errorCode))
    {
    }

    std::optional<int> statusCode; // of a reply that refused it
    std::optional<QString> serverErrorCode;
};
