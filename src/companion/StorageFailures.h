#pragma once

#include <chrono>
#include <stdexcept>

#include <QString>

// Nobody is signed in.
class NoAccessToken : public std::runtime_error {
public:
    NoAccessToken() : runtime_error("Nobody is signed in.") { }
};

// Somebody is signed in, but the token can't be had for the moment.
class AccessTokenFailure : public std::runtime_error {
    using runtime_error::runtime_error;
};

// Whether the same request may succeed later: it got no answer, or none that says anything of it.
bool isWorthRepeating(const std::exception& error);

// The service or its gateway is in trouble, which says nothing against the request. It may be for
// this request alone.
bool isTroubleOfService(const std::exception& error);

// Either of them
bool maySucceedLater(const std::exception& error);

bool isUnknownRoute(const std::exception& error);

// How long to wait before the next attempt, after so many.
std::chrono::seconds pauseAfter(int attempts);

// For developers. Says nothing of a route that the server doesn't have, nor when nobody is signed
// in.
void logStorageFailure(const char* message, const std::exception& error);
