#pragma once

#include <QUrl>

#include <optional>

// Where a provider of models is reached, and the user's own key for it.
struct LiveProviderHost {
    QUrl baseURL;
    std::optional<QString> key;

    QUrl at(const QString& path) const;
    QUrl socketAt(const QString& path, const QString& queryName, const QString& queryValue) const;
};
