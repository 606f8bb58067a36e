#pragma once

#include <QLocale>
#include <QStringList>

// The language of the pages' own texts, "en" or "zh-Hant-TW", by the first of the user's languages.
QString preferredWebUILocale(const QStringList& languages = QLocale::system().uiLanguages());
