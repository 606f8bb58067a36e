#include "QuillfernLiveClient.h"

#include "LiveToolResponses.h"

Json QuillfernLiveClientListener::onDeepScreenAnalysisRequest(
    const GeminiLiveDeepScreenAnalysisRequest&)
{
    return toolErrorResponse("coordinator_unavailable",
        "Detailed screen analysis could not start because the analysis coordinator is "
        "unavailable.");
}

Json QuillfernLiveClientListener::onDeepThinkingRequest(const GeminiLiveDeepThinkingRequest&)
{
    return toolErrorResponse("coordinator_unavailable",
        "Detailed thinking could not start because the planning coordinator is unavailable.");
}
