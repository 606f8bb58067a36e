#pragma once

#include <QDateTime>
#include <QLocale>

// Dates and times as people read them, for any thread.

// The locale's own order, without the weekday, and with short months.
QString dateTimeFormat(const QLocale& locale);
// In the user's time zone: "24 Dec 2026, 09:41".
QString dateText(const QDateTime& date);
// The two largest units: "39m 12s". Less than nothing is nothing.
QString durationText(double seconds);

// For pages that sort by it.
inline double secondsSince1970(const QDateTime& date)
{
    return double(date.toMSecsSinceEpoch()) / 1000;
}
