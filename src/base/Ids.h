#pragma once

#include "JsonRecord.h"

#include <QUuid>

// Ids as texts of 36 characters: read in either case, written in upper case, never with braces.
std::optional<QUuid> parseUuid(const QString& text);
QString formatUuid(const QUuid& id);
inline QString newUuidText() { return formatUuid(QUuid::createUuid()); }

template <>
struct JsonValue<QUuid> {
    static QUuid read(const Json& json);
    static Json write(const QUuid& id) { return toJson(formatUuid(id)); }
};
