#pragma once

#include "LiveSessionState.h"
#include "base/Settings.h"
#include "live/values/GeminiLiveSessionContextLoadState.h"

// The choices of a session that outlast it: its instructions and where they came from, the
// provider, the language. Also remembers what of the instructions the running session works by.
class LiveSessionSettings {
public:
    struct SourceTemplate {
        std::optional<QString> name;
        std::optional<QString> summary;
        std::optional<QString> slug;
        std::optional<QString> launchID;
    };

    // Restores the stored choices. The stored provider waits for the permission to use it.
    LiveSessionSettings(LiveSessionState& state, Settings& settings);

    // True when a running session must start anew, for it works by what was removed.
    bool applySessionContext(const QString& text,
        std::optional<GeminiLiveSessionWorkflowID> workflow, const SourceTemplate& source);

    // Both are true when the provider has changed.
    bool setCanSelectOpenAIRealtimeProvider(bool canSelect);
    bool selectLiveProvider(QuillfernLiveProvider provider);

    // True when the language itself has changed.
    bool setResponseLanguagePreference(
        GeminiResponseLanguagePreference preference, const QStringList& preferredLanguages);
    GeminiResolvedResponseLanguage resolvedResponseLanguage(
        const QStringList& preferredLanguages) const;

    // The instructions as configured; empty without any.
    QString effectiveSessionContextText() const;
    std::optional<GeminiLiveSessionWorkflowID> setupWorkflowID() const;

    // The instructions that the session was set up with; empty without any.
    void setLoadedContextText(const QString& text);
    bool hasUnappliedChanges() const
    {
        return m_loadState.hasUnappliedChanges(effectiveSessionContextText());
    }

    // For demonstrations; adds a paragraph to the instructions.
    bool isSorvellaDemoModeEnabled = false;

private:
    void storeTemplate();
    void updateLoadStatus();

    LiveSessionState& m_state;
    Settings& m_settings;
    GeminiLiveSessionContextLoadState m_loadState;
};
