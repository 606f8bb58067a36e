#include "GeminiQuillfernDirective.h"

#include "LenientValues.h"
#include "base/Text.h"

namespace {

std::optional<QString> cutText(const Json& arguments, JsonKeys keys, qsizetype maximumLength)
{
    for (const char* key : keys)
        if (const auto text = nonEmptyText(arguments, {key}))
            return firstCharacters(*text, maximumLength);
    return std::nullopt;
}

} // namespace

std::optional<GeminiQuillfernDirective> GeminiQuillfernDirective::fromArguments(
    const Json& arguments)
{
    GeminiQuillfernDirective directive{.titleText = cutText(arguments, {"titleText"}, 48),
        .bodyText = cutText(arguments, {"bodyText"}, 180),
        .linkTitleText = cutText(arguments, {"linkTitleText", "linkTitle"}, 48),
        .linkURLText = cutText(arguments, {"linkURL", "linkUrl", "urlText", "url"}, 512),
        .copyableTitleText = cutText(arguments, {"copyableTitleText", "copyTitle"}, 48),
        .copyableText = cutText(arguments, {"copyableText", "copyText"}, 2500)};

    const bool hides = lenientBoolean(arguments, "hidePanel", FlagWords::Everyday).value_or(false);
    const bool shows = lenientBoolean(arguments, "showPanel", FlagWords::Everyday)
                           .value_or(directive.titleText || directive.bodyText
                               || directive.linkURLText || directive.copyableText);
    if (!hides && !shows) return std::nullopt;
    directive.shouldHidePanel = hides;
    directive.shouldShowPanel = shows && !hides;
    return directive;
}

bool GeminiQuillfernDirective::hasVisibleContent() const
{
    return std::ranges::any_of(std::array{&titleText, &bodyText, &linkTitleText, &linkURLText,
                                   &copyableTitleText, &copyableText},
        [](const std::optional<QString>* text) { return *text && !(*text)->isEmpty(); });
}
