#include "WebUILocale.h"

QString preferredWebUILocale(const QStringList& languages)
{
    const QString first = languages.value(0);
    for (const char* traditional : {"zh-Hant", "zh-TW", "zh-HK", "zh-MO"})
        if (first.startsWith(QLatin1String(traditional))) return "zh-Hant-TW";
    return "en";
}

std::unique_ptr<StringTable> programTexts(const QString& webUILocale)
{
    if (webUILocale == "en") return std::make_unique<StringTable>(std::map<QString, QString>());
    return StringTable::fromFile(":/texts/" + webUILocale + ".json");
}
