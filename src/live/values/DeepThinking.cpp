#include "DeepThinking.h"

#include "LenientValues.h"
#include "base/Text.h"

namespace {

// Models name an intent in several words, here in lower case with "_" between them.
GeminiLiveDeepThinkingIntent intentFromArguments(const Json& arguments)
{
    using enum GeminiLiveDeepThinkingIntent;
    static const std::vector<std::pair<GeminiLiveDeepThinkingIntent, QStringList>> aliases = {
        {Answer, {"answer", "reason", "reasoning", "deep_answer", "explain", "explanation"}},
        {Plan, {"plan", "planning", "task_plan", "todo", "roadmap", "workflow"}},
        {Debug, {"debug", "debugging", "root_cause", "diagnose", "diagnosis", "fix"}},
        {Compare, {"compare", "comparison", "tradeoff", "tradeoffs", "options", "pros_cons"}},
        {Research, {"research", "search", "fact_check", "fact", "current"}}};
    const QString alias = textValue(arguments, {"intent", "outputMode", "output_mode"})
                              .value_or(QString())
                              .trimmed()
                              .toLower()
                              .replace('-', '_')
                              .replace(' ', '_');
    for (const auto& [intent, words] : aliases)
        if (words.contains(alias)) return intent;
    return Answer;
}

std::optional<QString> planTitleFromArguments(const Json& arguments)
{
    return singleLineText(arguments, "plan", 120);
}

std::optional<PlanPurpose> purposeFromArguments(const Json& arguments)
{
    const QString action =
        textValue(arguments, {"planAction", "plan_action"}).value_or(QString()).trimmed().toLower();
    static const QStringList changes{
        "modify", "reprioritize", "add_steps", "remove_steps", "rewrite"};
    if (action == "create") return PlanPurpose::New;
    return changes.contains(action) || planTitleFromArguments(arguments)
        ? std::optional(PlanPurpose::Change)
        : std::nullopt;
}

} // namespace

std::optional<GeminiLiveDeepThinkingRequest> GeminiLiveDeepThinkingRequest::fromArguments(
    const Json& arguments, std::optional<GeminiLiveDeepThinkingIntent> intent,
    const QString& sourceToolName)
{
    const auto question =
        normalizedSingleLineText(textValue(arguments, {"question", "goal", "prompt"}), 1200);
    if (!question) return std::nullopt;

    const auto purpose = purposeFromArguments(arguments);
    const QString background = normalizedMultiLineText(
        textValue(arguments, {"background", "context"}).value_or(QString()), 1200);
    return GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(),
        .questionText = *question,
        .backgroundText = background.isEmpty() ? std::nullopt : std::optional(background),
        .intent = intent ? *intent : intentFromArguments(arguments),
        .planPurpose = purpose,
        .planTitle =
            purpose == PlanPurpose::Change ? planTitleFromArguments(arguments) : std::nullopt,
        .sourceToolName = normalizedSingleLineText(sourceToolName, 80).value_or(QString())};
}
