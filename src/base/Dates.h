#pragma once

#include "JsonRecord.h"

#include <QDateTime>

// Points in time as RFC 3339 texts: a date, "T", a time with or without a fraction, and "Z" or an
// offset. Nothing else is a date. Written are whole seconds in UTC, so a date that was stored and
// read back differs from the original by its fraction.
std::optional<QDateTime> parseDate(const QString& text);
QString formatDate(const QDateTime& date);

// Whole seconds between two times, none below zero.
double wholeSecondsBetween(const QDateTime& start, const QDateTime& end);

// "Today is Wednesday, 2026-12-30.", for models, which would else guess.
QString todayText(const QDateTime& now);

template <>
struct JsonValue<QDateTime> {
    static QDateTime read(const Json& json);
    static Json write(const QDateTime& date);
};
