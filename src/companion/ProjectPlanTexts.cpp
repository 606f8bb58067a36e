#include "ProjectPlanTexts.h"

#include "backend/ProjectPlanClient.h"
#include "base/Failure.h"
#include "base/Localized.h"
#include "base/Text.h"
#include "memory/WorkingContextNormalization.h"

#include <ranges>

namespace {

using Verification = std::optional<ProjectPlanVerification>;
using ContextPatch = std::optional<QuillfernWorkingContextPatch>;

constexpr std::size_t namedSources = 3;

QString shortened(const QString& text, qsizetype length)
{
    return firstCharacters(text.trimmed(), length);
}

QString detailText(QStringList paragraphs, const Verification& verification,
    const QString& sourcesTitle = "Sources:", qsizetype length = 1800)
{
    if (verification && !verification->sources.empty()) {
        QStringList lines{sourcesTitle};
        for (const auto& source : verification->sources | std::views::take(namedSources))
            lines += "- " + source.title + ": " + source.url;
        paragraphs += lines.join('\n');
    }
    return shortened(paragraphs.join("\n\n"), length);
}

std::optional<QString> serverErrorMessage(const QString& code)
{
    static const QString noRoute = localizable(
        "Project planning is not available on the current API. Deploy the latest quillfern-api or "
        "switch to the local API.");
    static const QString noSources =
        localizable("Quillfern could not check current sources. Try again.");
    static const QString unreadable =
        localizable("Quillfern could not read the project plan. Try again.");
    static const std::map<QString, QString> messages{
        {"goal_required", localizable("Describe what you want to build or achieve.")},
        {"background_required", localizable("Describe your starting point.")},
        {"project_plan_route_not_found", noRoute},
        {"route_not_found", noRoute},
        {"openai_realtime_search_not_configured",
            localizable("Project planning search is not configured.")},
        {"web_search_failed", noSources},
        {"web_search_invalid_response", noSources},
        {"gemini_upstream", localizable("Project planning is temporarily unavailable. Try again.")},
        {"invalid_gemini_response", unreadable},
        {"empty_gemini_response", unreadable},
        {"invalid_structured_output", unreadable},
    };
    const auto found = messages.find(code);
    return found == messages.end() ? std::nullopt : std::optional(localized(found->second));
}

}

QString planAnswerText(const QuillfernWorkingPlanPatch& plan, std::size_t stepCount)
{
    const QString title = shortened(plan.titleText.value_or(localized("this goal")), 80);
    // A changed plan may have been begun, or be done.
    const auto id = resolvedActiveStepID(plan.activeStepID, plan.steps);
    const auto next = std::ranges::find(plan.steps, id, &GeminiLiveTodoTask::id);
    if (next == plan.steps.end() || isComplete(next->status))
        return localizedFormat("I drafted a plan for %@.", {title});
    return localizedFormat("I drafted a %d-step plan for %@. Start with %@.",
        {QString::number(stepCount), title, shortened(next->labelText, 100)});
}

QString planDetailText(const QuillfernWorkingPlanPatch& plan, const Verification& verification)
{
    QStringList paragraphs;
    if (const QString title = plan.titleText.value_or(QString()).trimmed(); !title.isEmpty())
        paragraphs += "Plan: " + title;
    QStringList lines;
    // A live model repeats the list that it is told.
    for (const auto& step : plan.steps | std::views::take(GeminiLiveTodoPlan::mostTasks))
        lines += QString::number(lines.size() + 1) + ". " + step.labelText
            + (step.detailText ? " - " + *step.detailText : QString());
    if (!lines.isEmpty()) paragraphs += lines.join('\n');
    return detailText(paragraphs, verification);
}

QString noRoomText()
{
    return localized("This part of the challenge has no room for another step.");
}

QString planTooLateText()
{
    return localized("The plan was changed or deleted meanwhile, so I left it alone.");
}

QString challengeAnswerText(const ChallengeRecord& challenge)
{
    if (challenge.milestones.empty())
        return localizedFormat("I drafted a challenge plan for %@.", {challenge.title});
    return localizedFormat("I drafted a %d-day challenge plan for %@. Start with %@.",
        {QString::number(challenge.totalDays), shortened(challenge.title, 80),
            shortened(challenge.milestones.front().title, 100)});
}

QString challengeDetailText(const ChallengeRecord& challenge, const Verification& verification)
{
    QStringList paragraphs{"Challenge: " + challenge.title};
    QStringList lines;
    for (const auto& milestone : challenge.milestones | std::views::take(6))
        lines += QString::number(milestone.milestoneNumber) + ". " + milestone.title + " - "
            + milestone.summary;
    if (!lines.isEmpty()) paragraphs += lines.join('\n');
    return detailText(paragraphs, verification);
}

QString deepThinkingAnswerDetailText(const QString& answer, const Verification& verification)
{
    return detailText({answer}, verification);
}

std::optional<QString> readableDetailText(const QString& detail, const Verification& verification)
{
    const QStringList paragraphs =
        detail.trimmed().isEmpty() ? QStringList() : QStringList(detail.trimmed());
    const QString text = detailText(paragraphs, verification, localized("Sources:"), 16000);
    return text.isEmpty() ? std::nullopt : std::optional(text);
}

QuillfernWorkingContextPatch deepThinkingAnswerContextPatch(
    const ContextPatch& patch, const QString& answer, const Verification& verification)
{
    auto result = patch.value_or(QuillfernWorkingContextPatch());
    result.recentEvents += shortened("Deep Thinking answer: " + answer, 500);
    if (verification) {
        QStringList titles;
        for (const auto& source : verification->sources | std::views::take(namedSources))
            titles += source.title;
        if (const QString text = titles.join(", "); !text.isEmpty())
            result.recentEvents += "Deep Thinking checked sources: " + text;
    }
    return result;
}

ContextPatch verifiedContextPatch(const ContextPatch& patch, const Verification& verification)
{
    if (!verification) return patch;
    auto result = patch.value_or(QuillfernWorkingContextPatch());
    result.recentEvents += localizedFormat("Project plan verified on %@ with %d sources.",
        {firstCharacters(verification->verifiedAt, 10),
            QString::number(verification->sources.size())});
    return result;
}

std::map<QString, QString> verificationContext(const Verification& verification)
{
    if (!verification) return {};
    return {{"verified_at", verification->verifiedAt},
        {"source_count", QString::number(verification->sources.size())}};
}

QString projectPlanFailureMessage(const std::exception& error)
{
    if (isSignInLost(error)) return localized("Sign in again to create a project plan.");
    const QString generic = localized("Quillfern could not create the project plan. Try again.");
    if (const auto* const refusal = dynamic_cast<const ProjectPlanClientError*>(&error)) {
        if (const auto words = refusal->providersWords()) return *words;
        if (const auto text = serverErrorMessage(refusal->serverErrorCode.value_or(QString())))
            return *text;
        return refusal->statusCode ? generic : failureText(error);
    }
    const auto* const failure = dynamic_cast<const HttpFailure*>(&error);
    if (!failure || failure->kind == HttpFailure::Other) return generic;
    return localized(
        "Quillfern could not create the project plan. Check your connection and try again.");
}

bool isSignInLost(const std::exception& error)
{
    const auto* const refusal = dynamic_cast<const ProjectPlanClientError*>(&error);
    return refusal && refusal->statusCode == 401
        && (refusal->serverErrorCode == "supabase_access_token_required"
            || refusal->responseText.value_or(QString()).contains(
                "Supabase access token required"));
}
