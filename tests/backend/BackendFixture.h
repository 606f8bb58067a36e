#pragma once

#include "backend/Backend.h"
#include "base/Failure.h"
#include "base/JsonText.h"
#include "service/HttpService.h"
#include "support/RunTask.h"
#include "support/SentMessages.h"

#include <QScopeGuard>

#include <gtest/gtest.h>

// A backend that gives one reply to all, and remembers what it was asked.
class BackendTest : public testing::Test {
protected:
    BackendTest()
    {
        server.route(
            "POST", "/*", [this](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
                asked = std::move(request);
                keepSentMessage(asked.path, asked.json());
                ++questions;
                co_return reply;
            });
    }

    void answer(const QByteArray& body, int status = 200)
    {
        reply = {.status = status, .body = body};
    }

    // The text for the user, or "done".
    template <typename Call>
    QString failureOf(Call call)
    {
        try {
            runTask(call);
            return "done";
        } catch (const std::exception& error) {
            return failureText(error);
        }
    }

    HttpService server;
    const QUrl address{QString("http://127.0.0.1:%1").arg(server.listen(0))};
    HttpClient http;
    Settings settings;
    const QuillfernClientContext context{settings};
    const Backend backend{QUrl(address.toString() + "/functions/v1/quillfern-api"), http, context};
    ServiceReply reply;
    ServiceRequest asked;
    int questions = 0;
};

inline const QString unreadable =
    "The data couldn't be read because it isn't in the correct format.";
