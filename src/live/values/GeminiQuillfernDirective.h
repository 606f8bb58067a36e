#pragma once

#include "base/JsonRecord.h"

// What a call of the guide-card tool asks for: to show a card with these texts, or to hide it.
struct GeminiQuillfernDirective {
    std::optional<QString> titleText;
    std::optional<QString> bodyText;
    std::optional<QString> linkTitleText;
    std::optional<QString> linkURLText; // as the model meant it; check it before opening it
    std::optional<QString> copyableTitleText;
    std::optional<QString> copyableText;
    bool shouldShowPanel = false;
    bool shouldHidePanel = false;

    // None when the call neither shows nor hides the card.
    static std::optional<GeminiQuillfernDirective> fromArguments(const Json& arguments);

    QStringList visibleTexts() const;
    bool hasVisibleContent() const { return !visibleTexts().isEmpty(); }

    bool operator==(const GeminiQuillfernDirective&) const = default;
};
