#pragma once

#include <QString>

#include <optional>

// The titles that projects and sessions get when nobody names them, in the user's language.
const QString& defaultProjectTitle();
const QString& firstProjectTitle(); // of who begins with a goal of their own
const QString& firstSessionTitle();
QString sessionTitle(qint64 number);

// The number in a title that sessionTitle() could have made.
std::optional<qint64> sessionNumber(const QString& title);

// A title that says nothing about the work, so that it is no gain over a default one.
bool isGenericAutoTitle(const QString& title);
