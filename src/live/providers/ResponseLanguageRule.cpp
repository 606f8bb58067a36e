#include "ResponseLanguageRule.h"

namespace {

constexpr auto english =
    "Always respond in English unless the user explicitly asks for another language or clearly "
    "speaks another language. If the input is silent or ambiguous, do not infer a different "
    "language. ";

constexpr auto traditionalChineseTaiwan =
    "Always respond in Taiwan Traditional Chinese (zh-Hant-TW) unless the user explicitly asks "
    "for another language or clearly speaks another language. If the input is silent or "
    "ambiguous, do not infer a different language. Use natural Taiwanese phrasing. Preserve "
    "commands, URLs, code, file paths, terminal output, product names, app names, keyboard "
    "shortcut names, and exact visible UI labels when accuracy depends on them. For native UI "
    "text fields such as titleText, bodyText, copyableTitleText, labelText, detailText, "
    "summaryText, and nextSteps, write natural Taiwan Traditional Chinese unless the value is a "
    "command, URL, code, or exact source text. ";

}

QString responseLanguageRule(GeminiResolvedResponseLanguage language)
{
    return language == GeminiResolvedResponseLanguage::English ? english : traditionalChineseTaiwan;
}
