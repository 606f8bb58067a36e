#include "Dates.h"

#include <QLocale>
#include <QRegularExpression>
#include <QTimeZone>

#include <cmath>

std::optional<QDateTime> parseDate(const QString& text)
{
    static const QRegularExpression form(QRegularExpression::anchoredPattern(
        "([0-9]{4})-([0-9]{2})-([0-9]{2})T([0-9]{2}):([0-9]{2}):([0-9]{2})(?:\\.([0-9]+))?"
        "(?:Z|([+-])([0-9]{2}):?([0-9]{2}))"));
    const auto match = form.match(text);
    if (!match.hasMatch()) return std::nullopt;
    const auto number = [&match](int group) { return match.capturedView(group).toInt(); };

    const QDate day(number(1), number(2), number(3));
    const int milliseconds = match.captured(7).leftJustified(3, '0', true).toInt();
    const QTime time(number(4), number(5), number(6), milliseconds);
    if (!day.isValid() || !time.isValid() || number(9) > 23 || number(10) > 59) return std::nullopt;
    const int offset = (number(9) * 60 + number(10)) * 60 * (match.captured(8) == "-" ? -1 : 1);
    const QDateTime date = QDateTime(day, time, Qt::UTC).addSecs(-offset);
    // An offset may lead out of the years that have four digits.
    if (date.date().year() < 1 || date.date().year() > 9999) return std::nullopt;
    return date;
}

QString formatDate(const QDateTime& date)
{
    return date.toUTC().toString(u"yyyy-MM-dd'T'HH:mm:ss'Z'");
}

QString todayText(const QDateTime& now)
{
    return "Today is " + QLocale::c().toString(now.toLocalTime().date(), "dddd, yyyy-MM-dd") + '.';
}

QDateTime JsonValue<QDateTime>::read(const Json& json)
{
    if (const auto date = parseDate(fromJson<QString>(json))) return *date;
    throw JsonError("Invalid ISO 8601 date.");
}

Json JsonValue<QDateTime>::write(const QDateTime& date) { return toJson(formatDate(date)); }

double wholeSecondsBetween(const QDateTime& start, const QDateTime& end)
{
    return std::round(double(std::max<qint64>(0, start.msecsTo(end))) / 1000);
}
