#include "GeminiLiveAccess.h"

#include "GeminiLiveModel.h"

void GeminiLiveAccess::adapt(QuillfernLiveClientSetup& setup) const
{
    m_model.adapt(setup);
    if (m_search == Search::Refused) setup.maySearchWeb = false;
}

void GeminiLiveAccess::noteAnswer(const QuillfernLiveClientSetup& setup)
{
    if (offersGoogleSearch(setup)) m_search = Search::Granted;
}

bool GeminiLiveAccess::learnFrom(const WebSocket::End& end, const QuillfernLiveClientSetup& setup)
{
    if (end.closeCode == QWebSocketProtocol::CloseCodePolicyViolated
        && end.closeReason.contains("is not found") && m_model.noteMissing(setup))
        return true;

    const bool isQuotaUsedUp = end.closeCode == QWebSocketProtocol::CloseCodeBadOperation
        && end.closeReason.contains("exceeded your current quota");
    const bool wasSearchOffered = offersGoogleSearch(setup);
    if (!isQuotaUsedUp || (wasSearchOffered && m_search == Search::Granted)) return false;
    // Refused without it, too, the key may search once it has a quota again.
    m_search = wasSearchOffered ? Search::Refused : Search::Untried;
    return wasSearchOffered;
}
