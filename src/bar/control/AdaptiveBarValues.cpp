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
    const auto title = [ellipsis](const char* text) {
        return localized(ellipsis == Ellipsis::With ? QString(text) + "..." : QString(text));
    };
    switch (activity) {
    case AdaptiveBarLiveActivity::Idle:
        return localized("Start Live Session");
    case AdaptiveBarLiveActivity::Listening:
        return title("Listening");
    case AdaptiveBarLiveActivity::Thinking:
        return title("Thinking");
    case AdaptiveBarLiveActivity::Searching:
        return title("Searching");
    case AdaptiveBarLiveActivity::Speaking:
        return title("Speaking");
    }
    return {};
}
