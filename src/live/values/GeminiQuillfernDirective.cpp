#include "GeminiQuillfernDirective.h"

#include "LenientValues.h"
#include "base/Text.h"

#include <QRegularExpression>
#include <QUrl>

namespace {

std::optional<QString> cutText(const Json& arguments, JsonKeys keys, qsizetype maximumLength)
{
    for (const char* key : keys)
        if (const auto text = nonEmptyText(arguments, {key}))
            return firstCharacters(*text, maximumLength);
    return std::nullopt;
}

// Models write "example.org/en" and "localhost:3000", too.
QString withScheme(const QString& address)
{
    const QUrl url = address.contains("://") ? QUrl() : QUrl::fromUserInput(address);
    return url.isEmpty() ? address : url.toString();
}

// What is pasted into a terminal must not come in a fence, which may name a language.
QString withoutFence(QString text)
{
    static const QRegularExpression fences("^```(\\S*\\s*\\n)?|\\s*```$");
    const bool isFenced = text.startsWith("```") && text.endsWith("```") && text.count("```") == 2;
    return isFenced ? text.remove(fences) : text;
}

} // namespace

std::optional<GeminiQuillfernDirective> GeminiQuillfernDirective::fromArguments(
    const Json& arguments)
{
    GeminiQuillfernDirective directive{.titleText = cutText(arguments, {"titleText"}, 48),
        .bodyText = cutText(arguments, {"bodyText"}, 180),
        .linkTitleText = cutText(arguments, {"linkTitleText", "linkTitle"}, 48),
        .linkURLText = cutText(arguments, {"linkURL", "linkUrl", "urlText", "url"}, 8000),
        .copyableTitleText = cutText(arguments, {"copyableTitleText", "copyTitle"}, 48),
        .copyableText = cutText(arguments, {"copyableText", "copyText"}, 16000)};
    if (auto& address = directive.linkURLText) address = withScheme(*address);
    if (auto& text = directive.copyableText) text = withoutFence(*text);

    const bool hides = lenientBoolean(arguments, "hidePanel", FlagWords::Everyday).value_or(false);
    const bool shows = lenientBoolean(arguments, "showPanel", FlagWords::Everyday)
                           .value_or(directive.titleText || directive.bodyText
                               || directive.linkURLText || directive.copyableText);
    if (!hides && !shows) return std::nullopt;
    directive.shouldHidePanel = hides;
    directive.shouldShowPanel = shows && !hides;
    return directive;
}

QStringList GeminiQuillfernDirective::visibleTexts() const
{
    QStringList texts;
    for (const auto* text :
        {&titleText, &bodyText, &linkTitleText, &linkURLText, &copyableTitleText, &copyableText})
        if (*text && !(*text)->isEmpty()) texts += **text;
    return texts;
}
