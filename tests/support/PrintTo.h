#pragma once

// Each test includes it (see cmake/Rooms.cmake).

#include "base/JsonRecord.h"

#include <QDebug>

#include <ostream>

// For GoogleTest, which would print a list of numbers.
inline void PrintTo(const QString& text, std::ostream* out)
{
    *out << '"' << text.toStdString() << '"';
}

namespace printing {
template <typename T>
concept NamedEnumeration = std::is_enum_v<T> && !namesOf<T>.empty();
template <typename T>
concept Plan = requires(const T& plan) {
    { plan.summaryText() } -> std::same_as<QString>;
};
template <typename T>
concept Status = requires(const T& status) {
    requires NamedEnumeration<decltype(status.kind)>;
    { status.message + "" };
};
// Such as a size. GoogleTest knows lists itself.
template <typename T>
concept QtValue =
    requires(QDebug out, const T& value) { out << value; } && !requires { typename T::value_type; };
}

template <typename T>
    requires Record<T> || printing::NamedEnumeration<T> || printing::Plan<T> || printing::Status<T>
    || printing::QtValue<T>
void PrintTo(const T& value, std::ostream* out)
{
    QString text;
    if constexpr (Record<T> || printing::NamedEnumeration<T>)
        text = QString::fromStdString(toJson(value).dump());
    else if constexpr (printing::Plan<T>)
        text = value.summaryText();
    else if constexpr (printing::Status<T>)
        text = nameOf(value.kind) + " " + value.message;
    else
        QDebug(&text).nospace() << value;
    *out << text.toStdString();
}
