#pragma once

#include "live/values/DeepThinking.h"

// What is being worked out: a plan, an answer, or a careful reading of the screen.
enum class AdaptiveBarDeepThinkingProgressKind { Planning, Reasoning, ScreenAnalysis };
template <>
inline constexpr auto namesOf<AdaptiveBarDeepThinkingProgressKind> =
    std::to_array<Name<AdaptiveBarDeepThinkingProgressKind>>(
        {{AdaptiveBarDeepThinkingProgressKind::Planning, "planning"},
            {AdaptiveBarDeepThinkingProgressKind::Reasoning, "reasoning"},
            {AdaptiveBarDeepThinkingProgressKind::ScreenAnalysis, "screenAnalysis"}});

enum class AdaptiveBarDeepThinkingProgressStepStatus { Pending, Active, Done, Failed };
template <>
inline constexpr auto namesOf<AdaptiveBarDeepThinkingProgressStepStatus> =
    std::to_array<Name<AdaptiveBarDeepThinkingProgressStepStatus>>(
        {{AdaptiveBarDeepThinkingProgressStepStatus::Pending, "pending"},
            {AdaptiveBarDeepThinkingProgressStepStatus::Active, "active"},
            {AdaptiveBarDeepThinkingProgressStepStatus::Done, "done"},
            {AdaptiveBarDeepThinkingProgressStepStatus::Failed, "failed"}});

struct AdaptiveBarDeepThinkingProgressStep {
    QString id;
    QString labelText;
    AdaptiveBarDeepThinkingProgressStepStatus status =
        AdaptiveBarDeepThinkingProgressStepStatus::Pending;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("labelText", self.labelText);
        field("status", self.status);
    }
    bool operator==(const AdaptiveBarDeepThinkingProgressStep&) const = default;
};

// What the bar tells of work that takes the model longer.
struct AdaptiveBarDeepThinkingProgress {
    using Kind = AdaptiveBarDeepThinkingProgressKind;
    using Phase = AdaptiveBarDeepThinkingProgressPhase;

    Kind kind = Kind::Planning;
    Phase phase = Phase::Understanding;
    QString titleText;
    QString detailText;
    std::optional<qint64> sourceCount;
    std::vector<AdaptiveBarDeepThinkingProgressStep> steps;

    static AdaptiveBarDeepThinkingProgress of(
        Kind kind, Phase phase, std::optional<qint64> sourceCount = {});

    // The result is with the live model: the bar has no more to tell.
    bool hasReachedHandoff() const;

    static void fields(auto& self, auto&& field)
    {
        field("kind", self.kind);
        field("phase", self.phase);
        field("titleText", self.titleText);
        field("detailText", self.detailText);
        field("sourceCount", self.sourceCount, IfAbsent::WriteNull);
        field("steps", self.steps);
    }
    bool operator==(const AdaptiveBarDeepThinkingProgress&) const = default;
};
