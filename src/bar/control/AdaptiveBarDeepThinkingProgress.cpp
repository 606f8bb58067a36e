#include "AdaptiveBarDeepThinkingProgress.h"

#include "base/Localized.h"

#include <QLocale>

using Kind = AdaptiveBarDeepThinkingProgressKind;
using Phase = AdaptiveBarDeepThinkingProgressPhase;
using StepStatus = AdaptiveBarDeepThinkingProgressStepStatus;

namespace {

const char* const handbackText = localizable("Handing back to Live");

struct StepTemplate {
    const char* id;
    const char* label;
    Phase phase;
};

const std::vector<StepTemplate>& stepTemplates(Kind kind)
{
    static const std::vector<StepTemplate> planning = {
        {"understanding", localizable("Understanding request"), Phase::Understanding},
        {"searching", localizable("Searching web"), Phase::Searching},
        {"reading_sources", localizable("Reading sources"), Phase::ReadingSources},
        {"drafting", localizable("Drafting plan"), Phase::Drafting},
        {"verifying", localizable("Checking plan"), Phase::Verifying},
        {"updating", localizable("Updating workspace"), Phase::Updating}};
    static const std::vector<StepTemplate> reasoning = {
        {"understanding", localizable("Understanding request"), Phase::Understanding},
        {"searching", localizable("Searching web"), Phase::Searching},
        {"reading_sources", localizable("Reading sources"), Phase::ReadingSources},
        {"drafting", localizable("Reasoning through answer"), Phase::Drafting},
        {"verifying", localizable("Checking answer"), Phase::Verifying},
        {"updating", handbackText, Phase::Updating}};
    // A reading of the screen ends with drafting: it is handed back to the live model.
    static const std::vector<StepTemplate> screenAnalysis = {
        {"capturing_frame", localizable("Capturing frame"), Phase::Understanding},
        {"reading_screen", localizable("Reading screen"), Phase::ReadingSources},
        {"checking_details", localizable("Checking details"), Phase::Verifying},
        {"updating_context", localizable("Updating context"), Phase::Updating},
        {"handing_back", handbackText, Phase::Drafting}};
    switch (kind) {
    case Kind::Planning:
        return planning;
    case Kind::Reasoning:
        return reasoning;
    case Kind::ScreenAnalysis:
        break;
    }
    return screenAnalysis;
}

QString titleText(Kind kind, Phase phase)
{
    if (kind == Kind::ScreenAnalysis) {
        if (phase == Phase::Drafting) return localized(handbackText);
        if (phase == Phase::Done) return localized("Screen read ready");
        if (phase == Phase::Failed) return localized("Screen read stopped");
        return localized("Reading screen");
    }
    if (phase == Phase::Done)
        return localized(kind == Kind::Planning ? "Plan ready" : "Answer ready");
    if (phase == Phase::Failed) return localized("Deep Thinking stopped");
    return localized("Deep Thinking");
}

QString detailText(Kind kind, Phase phase, std::optional<qint64> sourceCount)
{
    const auto pick = [kind](const char* planning, const char* reasoning, const char* screen) {
        return localized(kind == Kind::Planning ? planning
                : kind == Kind::Reasoning       ? reasoning
                                                : screen);
    };
    switch (phase) {
    case Phase::Understanding:
        return pick(localizable("Clarifying the goal and constraints."),
            localizable("Clarifying the question and context."),
            localizable("Getting the latest shared-screen frame."));
    case Phase::Searching:
        return pick(localizable("Looking up current external context."),
            localizable("Looking up current external context."),
            localizable("Working on the careful screen read."));
    case Phase::ReadingSources:
        if (kind != Kind::ScreenAnalysis && sourceCount.value_or(0) >= 1)
            return localizedFormat("Reading %d sources.", {QLocale().toString(*sourceCount)});
        return pick(localizable("Reading relevant sources."),
            localizable("Reading relevant sources."),
            localizable("Sending the frame to the careful vision model."));
    case Phase::Drafting:
        return pick(localizable("Turning the research into a concrete plan."),
            localizable("Working through the detailed answer."),
            localizable("Sending the answer back to Live."));
    case Phase::Verifying:
        return pick(localizable("Checking the plan for gaps."),
            localizable("Checking the answer for gaps."),
            localizable("Checking the read for precise details."));
    case Phase::Updating:
        return pick(localizable("Preparing the visible plan."),
            localizable("Preparing the answer for Live."),
            localizable("Updating context before Live answers."));
    case Phase::Done:
        return localized("Ready to hand back to Live.");
    case Phase::Failed:
        return pick(localizable("Could not finish the deeper pass."),
            localizable("Could not finish the deeper pass."),
            localizable("Could not finish the screen read."));
    }
    return {};
}

StepStatus statusOf(
    std::ptrdiff_t step, std::ptrdiff_t activeStep, std::ptrdiff_t stepCount, Phase phase)
{
    if (phase == Phase::Done) return StepStatus::Done;
    if (phase == Phase::Failed) return step == 0 ? StepStatus::Failed : StepStatus::Pending;
    if (activeStep == stepCount || step > activeStep) return StepStatus::Pending;
    return step == activeStep ? StepStatus::Active : StepStatus::Done;
}

}

AdaptiveBarDeepThinkingProgress AdaptiveBarDeepThinkingProgress::of(
    Kind kind, Phase phase, std::optional<qint64> sourceCount)
{
    AdaptiveBarDeepThinkingProgress progress{.kind = kind,
        .phase = phase,
        .titleText = ::titleText(kind, phase),
        .detailText = ::detailText(kind, phase, sourceCount),
        .sourceCount = sourceCount};
    const auto& templates = stepTemplates(kind);
    const auto active =
        std::ranges::find(templates, phase, &StepTemplate::phase) - templates.begin();
    for (std::ptrdiff_t step = 0; step < std::ssize(templates); ++step)
        progress.steps.push_back({templates[step].id, localized(templates[step].label),
            statusOf(step, active, std::ssize(templates), phase)});
    return progress;
}

bool AdaptiveBarDeepThinkingProgress::hasReachedHandoff() const
{
    return phase == Phase::Done || (kind == Kind::ScreenAnalysis && phase == Phase::Drafting);
}
