#include "SessionStatus.h"

#include "base/Localized.h"

QString GeminiLiveSessionStatus::titleText() const
{
    switch (kind) {
    case Failed:
        return localized("Error");
    case Disconnected:
        return localized("Off");
    case Connecting:
        return localized("Connecting");
    case Connected:
        return localized("Working");
    case Stopping:
        return localized("Stopping");
    }
    return {};
}

QString titleText(GeminiLiveInteractionPhase phase)
{
    switch (phase) {
    case GeminiLiveInteractionPhase::Idle:
        return localized("Idle");
    case GeminiLiveInteractionPhase::Connecting:
        return localized("Connecting");
    case GeminiLiveInteractionPhase::Listening:
        return localized("Listening");
    case GeminiLiveInteractionPhase::Thinking:
        return localized("Thinking");
    case GeminiLiveInteractionPhase::Searching:
        return localized("Searching");
    case GeminiLiveInteractionPhase::Speaking:
        return localized("Speaking");
    }
    return {};
}
