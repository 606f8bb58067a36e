#include "QuickActions.h"

#include "LenientValues.h"
#include "base/Localized.h"
#include "base/Text.h"

#include <QLocale>

using enum GeminiLiveAdaptiveBarQuickActionID;

namespace {

constexpr std::size_t maximumActionCount = 3;

// Models write ids in their own words. Only these are accepted, in lower case with hyphens.
std::optional<GeminiLiveAdaptiveBarQuickActionID> quickActionID(const QString& text)
{
    static const std::vector<std::pair<GeminiLiveAdaptiveBarQuickActionID, QStringList>> aliases = {
        {Next, {"next", "next-step", "continue"}},
        {Explain, {"explain", "explain-screen", "explain-this", "what-is-this"}},
        {ExplainWhy, {"explain-why", "explainwhy", "why", "rationale"}},
        {BestPractice,
            {"best-practice", "bestpractice", "best-practices", "what-is-best-practice",
                "whats-best-practice"}},
        {GiveOptions, {"give-options", "giveoptions", "options", "give-me-options"}},
        {LearnMore, {"learn-more", "learnmore", "deeper", "dive-deeper"}},
        {Summarize, {"summarize", "summary", "recap"}}, {Retry, {"retry", "try-again"}}};
    const QString alias =
        text.trimmed().toLower().replace('_', '-').replace(' ', '-').remove('\'').remove(
            QChar(0x2019)); // the curly apostrophe
    for (const auto& [id, words] : aliases)
        if (words.contains(alias)) return id;
    return std::nullopt;
}

// Numbers count as texts here.
std::optional<QString> normalizedText(const Json& entry, JsonKeys keys, qsizetype maximumLength)
{
    for (const char* key : keys) {
        const Json* value = firstPresent(entry, {key});
        if (!value) continue;
        QString text;
        if (value->is_string())
            text = fromJson<QString>(*value);
        else if (value->is_number_float())
            text = QString::number(value->get<double>(), 'g', QLocale::FloatingPointShortest);
        else if (value->is_number())
            text = QString::fromStdString(value->dump());
        else if (value->is_boolean())
            text = value->get<bool>() ? "1" : "0";
        if (const auto line = normalizedSingleLineText(text, maximumLength)) return line;
    }
    return std::nullopt;
}

std::vector<GeminiLiveAdaptiveBarQuickAction> parseActions(const Json& arguments)
{
    std::vector<GeminiLiveAdaptiveBarQuickAction> actions;
    const auto isTaken = [&actions](GeminiLiveAdaptiveBarQuickActionID id) {
        return std::ranges::find(actions, id, &GeminiLiveAdaptiveBarQuickAction::id)
            != actions.end();
    };
    for (const Json& entry : objectList(arguments, "actions")) {
        const auto idText = normalizedText(entry, {"id", "actionID", "actionId"}, 48);
        const auto id = idText ? quickActionID(*idText) : std::nullopt;
        if (!id || isTaken(*id)) continue;
        actions.push_back({*id,
            normalizedText(entry, {"labelText", "label", "title"}, 18).value_or(labelText(*id))});
        if (actions.size() == maximumActionCount) break;
    }
    return actions;
}

} // namespace

QString labelText(GeminiLiveAdaptiveBarQuickActionID id)
{
    switch (id) {
    case Next:
        return localized("Next");
    case Explain:
        return localized("Explain this");
    case ExplainWhy:
        return localized("Explain why");
    case BestPractice:
        return localized("Best practice");
    case GiveOptions:
        return localized("Give options");
    case LearnMore:
        return localized("Learn more");
    case Summarize:
        return localized("Summarize");
    case Retry:
        return localized("Retry");
    }
    return {};
}

std::optional<GeminiLiveAdaptiveBarQuickActionsDirective>
GeminiLiveAdaptiveBarQuickActionsDirective::quickActionsDirectiveFromArguments(
    const Json& arguments)
{
    auto hides = lenientBoolean(arguments, "hideActions", FlagWords::Everyday);
    if (!hides) hides = lenientBoolean(arguments, "clearActions", FlagWords::Everyday);
    if (hides.value_or(false))
        return GeminiLiveAdaptiveBarQuickActionsDirective{.actions = {}, .shouldHideActions = true};
    auto actions = parseActions(arguments);
    if (actions.empty()) return std::nullopt;
    return GeminiLiveAdaptiveBarQuickActionsDirective{.actions = std::move(actions)};
}
