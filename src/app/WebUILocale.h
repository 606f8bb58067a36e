#pragma once

#include "base/Localized.h"

#include <QLocale>

// The language of the pages' own texts, "en" or "zh-Hant-TW", by the first of the user's languages.
QString preferredWebUILocale(const QStringList& languages = QLocale::system().uiLanguages());

// The program's own texts in a language of the pages. Without any for English.
std::unique_ptr<StringTable> programTexts(const QString& webUILocale);
