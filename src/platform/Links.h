#pragma once

#include <QUrl>

// Opens a page in the user's browser. Refuses everything but http and https, which could start any
// program with any argument.
bool openInBrowser(const QUrl& url);
