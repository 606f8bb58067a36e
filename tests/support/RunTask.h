#pragma once

#include "base/Task.h"
#include "support/WaitUntil.h"

// Runs a coroutine to its end in the main loop and gives its result, or throws its error.
template <typename Function>
auto runTask(Function function)
{
    using Result = decltype(function(std::stop_token()).await_resume());
    std::exception_ptr error;
    std::optional<std::conditional_t<std::is_void_v<Result>, bool, Result>> result;
    QEventLoop loop;
    TaskSlot slot;
    slot.start([&](std::stop_token stop) -> Task<> {
        try {
            if constexpr (std::is_void_v<Result>) {
                co_await function(stop);
                result = true;
            } else {
                result = co_await function(stop);
            }
        } catch (const Cancelled&) {
            error = std::current_exception();
        } catch (const std::exception&) {
            error = std::current_exception();
        }
        loop.quit();
    });
    loop.exec();
    if (error) std::rethrow_exception(error);
    if constexpr (!std::is_void_v<Result>) return std::move(*result);
}
