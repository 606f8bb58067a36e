#pragma once

#include <QProcessEnvironment>

// A variable's text without surrounding white space; absent when nothing is left.
std::optional<QString> environmentText(const QProcessEnvironment& environment, const char* name);
inline std::optional<QString> environmentText(const char* name)
{
    return environmentText(QProcessEnvironment::systemEnvironment(), name);
}
