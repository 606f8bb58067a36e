#include "GeminiLiveSessionContextLoadState.h"

#include "base/Localized.h"

bool GeminiLiveSessionContextLoadState::hasUnappliedChanges(const QString& configuredText) const
{
    const QString configured = configuredText.trimmed();
    return !configured.isEmpty() && configured != lastLoadedSessionContextText;
}

bool GeminiLiveSessionContextLoadState::shouldResetAfterClearing(
    const QString& previousText, const QString& newText, bool isSessionActive) const
{
    return isSessionActive && !lastLoadedSessionContextText.isEmpty()
        && !previousText.trimmed().isEmpty() && newText.trimmed().isEmpty();
}

QString GeminiLiveSessionContextLoadState::statusText(const QString& configuredText) const
{
    if (configuredText.trimmed().isEmpty())
        return localized("No session instructions are configured.");
    if (!hasUnappliedChanges(configuredText)) return localized("Using current instructions.");
    if (!lastLoadedSessionContextText.isEmpty())
        return localized("Session instructions changed after they were applied; apply them again "
                         "to update this working session.");
    return localized("Session instructions are configured but have not been applied to this "
                     "working session yet.");
}
