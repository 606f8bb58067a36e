#pragma once

#include "backend/Backend.h"
#include "service/Service.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

// The whole service, a person who is signed in, and the way that the program's clients reach it.
class SignedInTest : public testing::Test {
protected:
    QString signIn(const QString& email)
    {
        return textOf(service.signIn().newSession(email), "access_token");
    }

    Service service{":memory:"};
    const QUrl address{QString("http://127.0.0.1:%1").arg(service.listen(0))};
    HttpClient http;
    Settings settings;
    const QuillfernClientContext context{settings};
    const Backend backend{QUrl(address.toString() + "/functions/v1/quillfern-api"), http, context};
    const QString token = signIn("ada@example.org");
};
