#include "AdaptiveBarValues.h"

#include "base/Localized.h"

QString labelText(AdaptiveBarLiveStartKind kind)
{
    switch (kind) {
    case AdaptiveBarLiveStartKind::CurrentGuidedProject:
        return localized("Start Guided Project");
    case AdaptiveBarLiveStartKind::Quick:
        return localized("Start New Session");
    case AdaptiveBarLiveStartKind::Project:
        return localized("Continue Project");
    case AdaptiveBarLiveStartKind::GuidedProject:
        return localized("Templates...");
    case AdaptiveBarLiveStartKind::Challenge:
        return localized("Challenge Live");
    }
    return {};
}

QString liveActivityTitleText(AdaptiveBarLiveActivity activity, Ellipsis ellipsis)
{
    const auto title = [ellipsis](const char* text, const char* textWithEllipsis) {
        return localized(ellipsis == Ellipsis::With ? textWithEllipsis : text);
    };
    switch (activity) {
    case AdaptiveBarLiveActivity::Idle:
        return localized("Start Live Session");
    case AdaptiveBarLiveActivity::Listening:
        return title(localizable("Listening"), localizable("Listening..."));
    case AdaptiveBarLiveActivity::Thinking:
        return title(localizable("Thinking"), localizable("Thinking..."));
    case AdaptiveBarLiveActivity::Searching:
        return title(localizable("Searching"), localizable("Searching..."));
    case AdaptiveBarLiveActivity::Speaking:
        return title(localizable("Speaking"), localizable("Speaking..."));
    }
    return {};
}
