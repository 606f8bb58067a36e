#pragma once

#include <QDeadlineTimer>
#include <QEventLoop>
#include <QTimer>

// Not QTest::qWaitFor, whose naps make Chromium crawl: the main loop runs all the time.
template <typename Condition>
bool waitUntil(Condition condition)
{
    const QDeadlineTimer deadline(20000);
    while (!condition()) {
        if (deadline.hasExpired()) return false;
        QEventLoop loop;
        QTimer::singleShot(2, &loop, &QEventLoop::quit);
        loop.exec();
    }
    return true;
}
