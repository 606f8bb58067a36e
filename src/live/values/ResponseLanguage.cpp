#include "ResponseLanguage.h"

#include "base/Localized.h"

namespace {

// Whether the first language is `tag` or a form of it: "zh-tw" and "zh-tw-x", not "zh-tww".
bool speaksFirst(const QStringList& preferredLanguages, const QString& tag)
{
    if (preferredLanguages.isEmpty()) return false;
    const QString first = preferredLanguages.first().trimmed().replace('_', '-').toLower();
    return first == tag || first.startsWith(tag + '-');
}

} // namespace

QString shortTitleText(GeminiResponseLanguagePreference preference)
{
    switch (preference) {
    case GeminiResponseLanguagePreference::Automatic:
        return localized("Auto");
    case GeminiResponseLanguagePreference::English:
        return localized("English");
    case GeminiResponseLanguagePreference::TraditionalChineseTaiwan:
        break;
    }
    return "繁中"; // the same in every language
}

QString titleText(GeminiResolvedResponseLanguage language)
{
    return localized(
        language == GeminiResolvedResponseLanguage::English ? "English" : "繁體中文（台灣）");
}

GeminiResolvedResponseLanguage automaticResponseLanguage(const QStringList& preferredLanguages)
{
    const bool isTaiwanese =
        speaksFirst(preferredLanguages, "zh-tw") || speaksFirst(preferredLanguages, "zh-hant");
    return isTaiwanese ? GeminiResolvedResponseLanguage::TraditionalChineseTaiwan
                       : GeminiResolvedResponseLanguage::English;
}

bool canSelectLanguage(
    GeminiResponseLanguagePreference preference, const QStringList& preferredLanguages)
{
    if (preference != GeminiResponseLanguagePreference::Automatic) return true;
    return !preferredLanguages.isEmpty() && !speaksFirst(preferredLanguages, "en");
}
