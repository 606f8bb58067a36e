#include "CurrentInformationRequest.h"

#include "base/Text.h"

bool looksLikeCurrentInformationRequest(const QString& text)
{
    return containsAny(text.toLower(),
        {"today", "today's", "latest", "current", "recent", "right now", "this week", "this month",
            "news", "headline", "headlines", "breaking", "what happened", "what's happening",
            "online", "web", "internet"});
}
