#pragma once

#include <QUrl>

#include <optional>

// Short names that stand for things in links, records and folders.

// Up to 80 lower-case letters a to z, digits and hyphens.
bool isSlug(const QString& text);

// Lower-case letters and numbers of any script, "_" and single hyphens for all else; then cut, with
// no trimming after the cut. None when nothing is left.
std::optional<QString> readableIdentifier(const QString& text, qsizetype maxLength);

// Links that open the program have the form quillfern://<host>/<slug>.
bool isProgramLink(const QUrl& link, const QString& host);
// The path without its outer slashes, which should be a slug.
QString pathOfProgramLink(const QUrl& link);
