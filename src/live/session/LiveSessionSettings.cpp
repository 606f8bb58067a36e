#include "LiveSessionSettings.h"

#include "SetupContext.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "base/Slugs.h"
#include "base/Text.h"

#include <QRegularExpression>

namespace Key = UserDefaultsKeyCatalog;

namespace {

constexpr qsizetype contextCharacters = 12000;

std::optional<QString> trimmedText(const std::optional<QString>& text)
{
    const QString trimmed = text.value_or(QString()).trimmed();
    return trimmed.isEmpty() ? std::nullopt : std::optional(trimmed);
}

std::optional<QString> validSlug(const std::optional<QString>& text)
{
    const auto slug = trimmedText(text);
    return slug && isSlug(*slug) ? slug : std::nullopt;
}

std::optional<QString> validLaunchID(const std::optional<QString>& text)
{
    static const QRegularExpression form("\\A[A-Za-z0-9_-]{1,80}\\z");
    const auto launchID = trimmedText(text);
    return launchID && form.match(*launchID).hasMatch() ? launchID : std::nullopt;
}

template <typename Enumeration>
std::optional<Enumeration> storedChoice(const Settings& settings, const QString& key)
{
    return valueNamed<Enumeration>(settings.text(key));
}

}

LiveSessionSettings::LiveSessionSettings(LiveSessionState& state, Settings& settings,
    std::function<QStringList()> preferredLanguages, Actions actions)
    : m_state(state)
    , m_settings(settings)
    , m_preferredLanguages(std::move(preferredLanguages))
    , m_actions(std::move(actions))
{
    const QString stored = settings.text(Key::geminiLiveSessionContextText);
    const QString text = firstCharacters(stored, contextCharacters);
    if (text != stored) settings.set(Key::geminiLiveSessionContextText, text);
    state.sessionContextText.set(text);

    const auto storedText = [&settings](const QString& key) {
        return trimmedText(settings.value<QString>(key));
    };
    state.sessionContextWorkflowID.set(
        storedChoice<GeminiLiveSessionWorkflowID>(settings, Key::geminiLiveSessionWorkflowID));
    state.sessionContextSourceTemplateName.set(
        storedText(Key::geminiLiveSessionSourceTemplateName));
    state.sessionContextSourceTemplateSummary.set(
        storedText(Key::geminiLiveSessionSourceTemplateSummary));
    state.sessionContextSourceTemplateSlug.set(
        validSlug(storedText(Key::geminiLiveSessionSourceTemplateSlug)));

    const bool isWhole =
        state.sessionContextSourceTemplateName() && state.sessionContextSourceTemplateSlug();
    if (text.trimmed().isEmpty()) {
        state.sessionContextWorkflowID.set(std::nullopt);
        for (const QString& key :
            {Key::geminiLiveSessionWorkflowID, Key::geminiLiveSessionSourceTemplateName,
                Key::geminiLiveSessionSourceTemplateSummary,
                Key::geminiLiveSessionSourceTemplateSlug})
            settings.remove(key);
    } else if (!isWhole) {
        state.sessionContextSourceTemplateName.set(std::nullopt);
        state.sessionContextSourceTemplateSummary.set(std::nullopt);
        state.sessionContextSourceTemplateSlug.set(std::nullopt);
        storeTemplate();
    }

    state.listeningMode.set(
        storedChoice<GeminiLiveListeningMode>(settings, Key::geminiLiveListeningMode)
            .value_or(GeminiLiveListeningMode::HandsFree));
    state.responseLanguagePreference.set(storedChoice<GeminiResponseLanguagePreference>(
        settings, Key::geminiResponseLanguagePreference)
            .value_or(GeminiResponseLanguagePreference::Automatic));
    updateLoadStatus();
}

void LiveSessionSettings::applySessionContext(const QString& text,
    std::optional<GeminiLiveSessionWorkflowID> workflow, const SourceTemplate& source)
{
    const QString previousText = effectiveSessionContextText();
    const QString context = firstCharacters(text, contextCharacters);
    const bool isBlank = context.trimmed().isEmpty();
    const auto name = trimmedText(source.name);
    const auto slug = validSlug(source.slug);
    const bool hasTemplate = !isBlank && name && slug;
    const auto ofTemplate = [hasTemplate](const std::optional<QString>& value) {
        return hasTemplate ? value : std::nullopt;
    };

    m_state.sessionContextText.set(context);
    m_state.sessionContextWorkflowID.set(isBlank ? std::nullopt : workflow);
    m_state.sessionContextSourceTemplateName.set(ofTemplate(name));
    m_state.sessionContextSourceTemplateSummary.set(ofTemplate(trimmedText(source.summary)));
    m_state.sessionContextSourceTemplateSlug.set(ofTemplate(slug));
    m_state.sessionContextSourceTemplateLaunchID.set(ofTemplate(validLaunchID(source.launchID)));

    m_settings.set(Key::geminiLiveSessionContextText, context);
    m_settings.set(Key::geminiLiveSessionWorkflowID, m_state.sessionContextWorkflowID());
    storeTemplate();

    // A session must not go on by what was removed.
    const bool mustReset = m_loadState.shouldResetAfterClearing(
        previousText, effectiveSessionContextText(), m_state.isActive());
    m_actions.recordUserActivity();
    if (mustReset) m_loadState.lastLoadedSessionContextText.clear();
    updateLoadStatus();
    m_actions.recordUserActivity();
    if (mustReset) m_actions.restart();
}

void LiveSessionSettings::storeTemplate()
{
    m_settings.set(
        Key::geminiLiveSessionSourceTemplateName, m_state.sessionContextSourceTemplateName());
    m_settings.set(
        Key::geminiLiveSessionSourceTemplateSummary, m_state.sessionContextSourceTemplateSummary());
    m_settings.set(
        Key::geminiLiveSessionSourceTemplateSlug, m_state.sessionContextSourceTemplateSlug());
}

void LiveSessionSettings::setCanSelectOpenAIRealtimeProvider(bool canSelect)
{
    if (canSelect == m_state.canSelectOpenAIRealtimeProvider()) return;
    m_state.canSelectOpenAIRealtimeProvider.set(canSelect);
    const auto stored = storedChoice<QuillfernLiveProvider>(m_settings, Key::quillfernLiveProvider);
    setProvider(
        canSelect ? stored.value_or(QuillfernLiveProvider::Gemini) : QuillfernLiveProvider::Gemini);
}

void LiveSessionSettings::selectLiveProvider(QuillfernLiveProvider provider)
{
    if (!m_state.canSelectOpenAIRealtimeProvider()) provider = QuillfernLiveProvider::Gemini;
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
    return sessionInstructionParts(isSorvellaDemoModeEnabled, m_state.sessionContextText())
        .join("\n\n");
}

std::optional<GeminiLiveSessionWorkflowID> LiveSessionSettings::setupWorkflowID() const
{
    return m_state.sessionContextText().trimmed().isEmpty() ? std::nullopt
                                                            : m_state.sessionContextWorkflowID();
}

void LiveSessionSettings::setLoadedContextText(const QString& text)
{
    m_loadState.lastLoadedSessionContextText = text.trimmed();
    updateLoadStatus();
}

void LiveSessionSettings::updateLoadStatus()
{
    m_state.sessionContextLoadStatusText.set(m_loadState.statusText(effectiveSessionContextText()));
}
