#pragma once

#include "base/JsonRecord.h"

#include <QStringList>

// The language in which the model answers, as the user chose it and as it turns out. Preferred
// languages are the identifiers of the desktop's languages, the most preferred first.

enum class GeminiResponseLanguagePreference { Automatic, English, TraditionalChineseTaiwan };
enum class GeminiResolvedResponseLanguage { English, TraditionalChineseTaiwan };

template <>
inline constexpr auto namesOf<GeminiResponseLanguagePreference> =
    std::to_array<Name<GeminiResponseLanguagePreference>>(
        {{GeminiResponseLanguagePreference::Automatic, "automatic"},
            {GeminiResponseLanguagePreference::English, "english"},
            {GeminiResponseLanguagePreference::TraditionalChineseTaiwan,
                "traditionalChineseTaiwan"}});

template <>
inline constexpr auto namesOf<GeminiResolvedResponseLanguage> =
    std::to_array<Name<GeminiResolvedResponseLanguage>>({{GeminiResolvedResponseLanguage::English,
                                                             "english"},
        {GeminiResolvedResponseLanguage::TraditionalChineseTaiwan, "traditionalChineseTaiwan"}});

QString shortTitleText(GeminiResponseLanguagePreference preference);
QString titleText(GeminiResolvedResponseLanguage language);

// What the automatic preference resolves to.
GeminiResolvedResponseLanguage automaticResponseLanguage(const QStringList& preferredLanguages);

// Whether the user is offered the choice: not while all is English and nothing was ever chosen.
bool canSelectLanguage(
    GeminiResponseLanguagePreference preference, const QStringList& preferredLanguages);
