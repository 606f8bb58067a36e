#pragma once

#include <QString>

#include <exception>

// What a person is told of a failure. Most carry their text; data that could not be read and a
// network that fails have common ones, for their details help developers only.
QString failureText(const std::exception& error);
QString unreachableServiceText();
// The same for the log, with the network's own words behind it. Its beginning only, for some
// gateways send the whole request back, with its picture.
QString loggedFailureText(const std::exception& error);
