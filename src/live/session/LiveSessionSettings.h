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

    struct Actions {
        std::function<void()> restart; // for a choice that needs a new connection
        std::function<void()> recordUserActivity;
    };

    // Restores the stored choices. The stored provider waits for the permission to use it.
    LiveSessionSettings(LiveSessionState& state, Settings& settings,
        std::function<QStringList()> preferredLanguages, Actions actions);

    void applySessionContext(const QString& text,
        std::optional<GeminiLiveSessionWorkflowID> workflow = {},
        const SourceTemplate& source = {});
    void setCanSelectOpenAIRealtimeProvider(bool canSelect);
    void selectLiveProvider(QuillfernLiveProvider provider);
    void setResponseLanguagePreference(GeminiResponseLanguagePreference preference);
    GeminiResolvedResponseLanguage resolvedResponseLanguage() const;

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
    void setProvider(QuillfernLiveProvider provider);
    void storeTemplate();
    void updateLoadStatus();

    LiveSessionState& m_state;
    Settings& m_settings;
    const std::function<QStringList()> m_preferredLanguages;
    const Actions m_actions;
    GeminiLiveSessionContextLoadState m_loadState;
};
