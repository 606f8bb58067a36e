#include "AdaptiveBarState.h"

bool AdaptiveBarRichCard::hasContent() const
{
    return std::ranges::any_of(std::array{&titleText, &bodyText, &answerDetailText,
                                   &copyableTitleText, &copyableText, &linkURL, &linkTitleText},
        [](const std::optional<QString>* text) { return *text && !(*text)->isEmpty(); });
}
