#include "DisplayTexts.h"

#include "base/Localized.h"

#include <QRegularExpression>

QString dateTimeFormat(const QLocale& locale)
{
    static const QRegularExpression weekday("^dddd[,، ]*|[,، ]*dddd$");
    const QString date = locale.dateFormat(QLocale::LongFormat).remove(weekday);
    // Qt writes the B of Taiwan's format as a letter. Without it, the hours count to 24.
    const QString time = locale.timeFormat(QLocale::ShortFormat).remove(":ss").remove('B');
    return QString(date).replace("MMMM", "MMM") + (date.endsWith(u'日') ? " " : ", ") + time;
}

QString dateText(const QDateTime& date)
{
    static const QLocale locale;
    static const QString format = dateTimeFormat(locale);
    return locale.toString(date.toLocalTime(), format);
}

QString durationText(double seconds)
{
    auto count = qint64(std::max(0.0, seconds));
    if (count >= 3600) count = (count + 30) / 60 * 60; // its seconds aren't shown
    const auto number = [](qint64 value) { return QStringList(QString::number(value)); };
    QStringList parts;
    if (count >= 3600) parts += localizedFormat("%dh", number(count / 3600));
    if (count / 60 % 60) parts += localizedFormat("%dm", number(count / 60 % 60));
    if (count % 60 || parts.isEmpty()) parts += localizedFormat("%ds", number(count % 60));
    return parts.join(' ');
}
