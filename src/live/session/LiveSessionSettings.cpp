#include "LiveSessionSettings.h"

#include "SetupContext.h"
#include "app/UserDefaultsKeyCatalog.h"

namespace Key = UserDefaultsKeyCatalog;

namespace {

template <typename Enumeration>
std::optional<Enumeration> storedChoice(const Settings& settings, const QString& key)
{
    return valueNamed<Enumeration>(settings.text(key));
}

}

LiveSessionSettings::LiveSessionSettings(LiveSessionState& state,
    const LiveSessionCompanion& companion, Settings& settings,
    QuillfernLiveProvider standardProvider, std::function<QStringList()> preferredLanguages,
    Actions actions)
    : m_state(state)
    , m_companion(companion)
    , m_settings(settings)
    , m_standardProvider(standardProvider)
    , m_preferredLanguages(std::move(preferredLanguages))
    , m_actions(std::move(actions))
{
    state.liveProvider.set(standardProvider);
    state.listeningMode.set(
        storedChoice<GeminiLiveListeningMode>(settings, Key::geminiLiveListeningMode)
            .value_or(GeminiLiveListeningMode::HandsFree));
    state.responseLanguagePreference.set(storedChoice<GeminiResponseLanguagePreference>(
        settings, Key::geminiResponseLanguagePreference)
            .value_or(GeminiResponseLanguagePreference::Automatic));
}

void LiveSessionSettings::instructionsChanged(const QString& previousText)
{
    m_actions.recordUserActivity();
    if (!m_loadState.shouldResetAfterClearing(
            previousText, effectiveSessionContextText(), m_state.isActive()))
        return;
    m_loadState.lastLoadedSessionContextText.clear();
    m_actions.restart();
}

void LiveSessionSettings::setCanSelectProvider(bool canSelect)
{
    if (canSelect == m_state.canSelectProvider()) return;
    m_state.canSelectProvider.set(canSelect);
    const auto stored = storedChoice<QuillfernLiveProvider>(m_settings, Key::quillfernLiveProvider);
    setProvider(canSelect ? stored.value_or(m_standardProvider) : m_standardProvider);
}

void LiveSessionSettings::selectLiveProvider(QuillfernLiveProvider provider)
{
    if (!m_state.canSelectProvider()) provider = m_standardProvider;
    if (provider == m_state.liveProvider()) return;
    m_settings.set(Key::quillfernLiveProvider, provider);
    setProvider(provider);
}

void LiveSessionSettings::setProvider(QuillfernLiveProvider provider)
{
    if (provider == m_state.liveProvider()) return;
    m_state.liveProvider.set(provider);
    if (m_state.isActive()) m_actions.restart();
}

void LiveSessionSettings::setResponseLanguagePreference(GeminiResponseLanguagePreference preference)
{
    if (preference == m_state.responseLanguagePreference()) return;
    const auto previous = resolvedResponseLanguage();
    m_settings.set(Key::geminiResponseLanguagePreference, preference);
    m_state.responseLanguagePreference.set(preference);
    if (m_state.isActive() && resolvedResponseLanguage() != previous) m_actions.restart();
}

GeminiResolvedResponseLanguage LiveSessionSettings::resolvedResponseLanguage() const
{
    switch (m_state.responseLanguagePreference()) {
    case GeminiResponseLanguagePreference::English:
        return GeminiResolvedResponseLanguage::English;
    case GeminiResponseLanguagePreference::TraditionalChineseTaiwan:
        return GeminiResolvedResponseLanguage::TraditionalChineseTaiwan;
    case GeminiResponseLanguagePreference::Automatic:
        break;
    }
    return automaticResponseLanguage(m_preferredLanguages());
}

QString LiveSessionSettings::effectiveSessionContextText() const
{
    return sessionInstructionParts(isSorvellaDemoModeEnabled, instructions().text).join("\n\n");
}
