#include "LenientValues.h"

#include "base/Text.h"

#include <QRegularExpression>

namespace {

bool matches(const QString& text, const char* expression)
{
    const QString whole = QRegularExpression::anchoredPattern(QString::fromLatin1(expression));
    return QRegularExpression(whole).match(text).hasMatch();
}

} // namespace

const Json* firstPresent(const Json& object, JsonKeys keys)
{
    for (const char* key : keys)
        if (const auto found = object.find(key); found != object.end()) return &*found;
    return nullptr;
}

const Json* objectValue(const Json& object, JsonKeys keys)
{
    for (const char* key : keys)
        if (const Json* value = firstPresent(object, {key}); value && value->is_object())
            return value;
    return nullptr;
}

std::optional<QString> textValue(const Json& object, JsonKeys keys)
{
    for (const char* key : keys)
        if (const Json* value = firstPresent(object, {key}); value && value->is_string())
            return fromJson<QString>(*value);
    return std::nullopt;
}

const Json& objectList(const Json& object, const char* key)
{
    static const Json none = Json::array();
    const Json* list = firstPresent(object, {key});
    if (!list || !list->is_array()) return none;
    return std::ranges::all_of(*list, [](const Json& entry) { return entry.is_object(); }) ? *list
                                                                                           : none;
}

std::optional<QString> nonEmptyText(const Json& object, JsonKeys keys)
{
    const Json* value = firstPresent(object, keys);
    if (!value || !value->is_string()) return std::nullopt;
    const QString text = fromJson<QString>(*value).trimmed();
    return text.isEmpty() ? std::nullopt : std::optional(text);
}

std::optional<double> durationSeconds(const Json& object, JsonKeys keys)
{
    const Json* value = firstPresent(object, keys);
    if (!value) return std::nullopt;
    if (value->is_number()) return value->get<double>();
    if (!value->is_string()) return std::nullopt;
    const QString text = fromJson<QString>(*value).trimmed().remove('s');
    // toDouble() alone would also take surrounding spaces, "inf" and "nan".
    if (!matches(text, R"([+-]?([0-9]+\.?[0-9]*|\.[0-9]+)([eE][+-]?[0-9]+)?)")) return std::nullopt;
    bool isInRange = false;
    const double seconds = text.toDouble(&isInRange);
    return isInRange ? std::optional(seconds) : std::nullopt;
}

std::optional<QString> singleLineText(const Json& object, JsonKeys keys, qsizetype maximumLength)
{
    for (const char* key : keys)
        if (const auto line = normalizedSingleLineText(textValue(object, {key}), maximumLength))
            return line;
    return std::nullopt;
}

std::optional<QString> singleLineText(const Json& object, const char* key, qsizetype maximumLength)
{
    return singleLineText(object, JsonKeys{key}, maximumLength);
}

std::optional<bool> lenientBoolean(const Json& value, FlagWords words)
{
    if (value.is_boolean()) return value.get<bool>();
    if (value.is_number()) return value.get<double>() != 0;
    if (!value.is_string()) return std::nullopt;
    const QString word = fromJson<QString>(value).trimmed().toLower();
    const bool everyday = words == FlagWords::Everyday;
    if (word == "true" || (everyday && (word == "yes" || word == "1"))) return true;
    if (word == "false" || (everyday && (word == "no" || word == "0"))) return false;
    return std::nullopt;
}

std::optional<bool> lenientBoolean(const Json& object, const char* key, FlagWords words)
{
    const Json* value = firstPresent(object, {key});
    return value ? lenientBoolean(*value, words) : std::nullopt;
}

std::optional<qint64> lenientInteger(const Json& value, OuterSpace space)
{
    if (value.is_number_unsigned() && !std::in_range<qint64>(value.get<quint64>()))
        return std::nullopt;
    if (value.is_number_integer()) return value.get<qint64>();
    if (value.is_number_float()) {
        const double number = value.get<double>();
        if (!(number >= -0x1p63 && number < 0x1p63)) return std::nullopt;
        return qint64(number);
    }
    if (!value.is_string()) return std::nullopt;
    QString text = fromJson<QString>(value);
    if (space == OuterSpace::Ignored) text = text.trimmed();
    if (!matches(text, "[+-]?[0-9]+")) return std::nullopt; // toLongLong() alone skips spaces
    bool isInRange = false;
    const qint64 number = text.toLongLong(&isInRange);
    return isInRange ? std::optional(number) : std::nullopt;
}

std::optional<qint64> lenientInteger(const Json& object, const char* key, OuterSpace space)
{
    const Json* value = firstPresent(object, {key});
    return value ? lenientInteger(*value, space) : std::nullopt;
}
