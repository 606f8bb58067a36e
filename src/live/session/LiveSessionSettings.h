#pragma once

#include "LiveSessionCompanion.h"
#include "LiveSessionState.h"
#include "base/Settings.h"
#include "live/values/GeminiLiveSessionContextLoadState.h"

// The choices of a session that outlast it: the provider, the language. Also remembers by which
// instructions the running session works, for those of its project may change meanwhile.
class LiveSessionSettings {
public:
    struct Actions {
        std::function<void()> restart; // for a choice that needs a new connection
        std::function<void()> recordUserActivity;
    };

    // Restores the stored choices. The stored provider waits for the permission to use it.
    LiveSessionSettings(LiveSessionState& state, const LiveSessionCompanion& companion,
        Settings& settings, QuillfernLiveProvider standardProvider,
        std::function<QStringList()> preferredLanguages, Actions actions);

    void setCanSelectProvider(bool canSelect);
    void selectLiveProvider(QuillfernLiveProvider provider);
    void setResponseLanguagePreference(GeminiResponseLanguagePreference preference);
    GeminiResolvedResponseLanguage resolvedResponseLanguage() const;

    SessionInstructions instructions() const { return m_companion.instructions(); }
    // Their text with what the program adds; empty without any.
    QString effectiveSessionContextText() const;
    // For the user's own changes. A session must not go on by what was removed.
    void instructionsChanged(const QString& previousText);

    // The instructions that the session was set up with; empty without any.
    void setLoadedContextText(const QString& text)
    {
        m_loadState.lastLoadedSessionContextText = text.trimmed();
    }
    bool hasUnappliedChanges() const
    {
        return m_loadState.hasUnappliedChanges(effectiveSessionContextText());
    }
    QString instructionsStatusText() const
    {
        return m_loadState.statusText(effectiveSessionContextText());
    }

    // For demonstrations; adds a paragraph to the instructions.
    bool isSorvellaDemoModeEnabled = false;

private:
    void setProvider(QuillfernLiveProvider provider);

    LiveSessionState& m_state;
    const LiveSessionCompanion& m_companion;
    Settings& m_settings;
    const QuillfernLiveProvider m_standardProvider;
    const std::function<QStringList()> m_preferredLanguages;
    const Actions m_actions;
    GeminiLiveSessionContextLoadState m_loadState;
};
