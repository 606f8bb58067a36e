#include "Ids.h"

#include <QRegularExpression>

std::optional<QUuid> parseUuid(const QString& text)
{
    static const QRegularExpression form(
        QRegularExpression::anchoredPattern("[0-9A-Fa-f]{8}(-[0-9A-Fa-f]{4}){3}-[0-9A-Fa-f]{12}"));
    if (!form.match(text).hasMatch()) return std::nullopt;
    return QUuid(text);
}

QString formatUuid(const QUuid& id) { return id.toString(QUuid::WithoutBraces).toUpper(); }

QUuid JsonValue<QUuid>::read(const Json& json)
{
    if (const auto id = parseUuid(fromJson<QString>(json))) return *id;
    throw JsonError("not a UUID");
}
