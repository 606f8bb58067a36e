#pragma once

#include <QString>

#include <exception>

// What a person is told of a failure. Most carry their text; data that could not be read has one
// common text, for its details help developers only.
QString failureText(const std::exception& error);
