#pragma once

#include "account/BetaAccessManager.h"
#include "backend/Backend.h"

// Asks the backend as the user who is signed in. A token that it refuses, perhaps because a clock
// is wrong, is renewed first: only who is refused again is signed out.
template <typename Result>
Task<Result> askWithAccessToken(BetaAccessManager& account,
    std::function<Task<Result>(std::optional<QString> token)> ask, std::stop_token stop)
{
    const auto token = co_await account.validAccessToken(stop);
    std::exception_ptr refusal;
    try {
        co_return co_await ask(token);
    } catch (const BackendError& error) {
        if (error.statusCode != 401 || !token) throw;
        refusal = std::current_exception();
    }
    account.handleRefusedToken(*token);
    const auto renewed = co_await account.validAccessToken(stop);
    if (!renewed || renewed == token) std::rethrow_exception(refusal);
    co_return co_await ask(renewed);
}
