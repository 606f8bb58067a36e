#pragma once

// Each test includes it (see cmake/Rooms.cmake).

#include <QString>

#include <ostream>

// For GoogleTest, which would print a list of numbers.
inline void PrintTo(const QString& text, std::ostream* out)
{
    *out << '"' << text.toStdString() << '"';
}
