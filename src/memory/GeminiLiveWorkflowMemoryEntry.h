#pragma once

#include "base/Dates.h"

#include <QStringList>

// A guided workflow that a live session can run.
enum class GeminiLiveSessionWorkflowID { LocalSetup, WeeklyProductVideo, SystemDesignInterview };

template <>
inline constexpr auto namesOf<GeminiLiveSessionWorkflowID> =
    std::to_array<Name<GeminiLiveSessionWorkflowID>>(
        {{GeminiLiveSessionWorkflowID::LocalSetup, "local-setup"},
            {GeminiLiveSessionWorkflowID::WeeklyProductVideo, "weekly-product-video"},
            {GeminiLiveSessionWorkflowID::SystemDesignInterview, "system-design-interview"}});

QString titleText(GeminiLiveSessionWorkflowID workflow);

struct GeminiLiveWorkflowMilestone {
    QString id; // unique over all workflows
    QString titleText;
    QString learnedText; // for the history panel
    QString setupContextText; // for the model, never translated

    // The milestones of one workflow, or of all.
    static const std::vector<GeminiLiveWorkflowMilestone>& catalog(
        std::optional<GeminiLiveSessionWorkflowID> workflow = std::nullopt);

    bool operator==(const GeminiLiveWorkflowMilestone&) const = default;
};

// What one session reports about its workflow.
struct GeminiLiveWorkflowMemoryUpdate {
    QStringList completedMilestoneIDs;
    std::optional<QString> nextStepText;

    static void fields(auto& self, auto&& field)
    {
        field("completedMilestoneIDs", self.completedMilestoneIDs);
        field("nextStepText", self.nextStepText);
    }
    bool operator==(const GeminiLiveWorkflowMemoryUpdate&) const = default;
};

// How far the user has come in one workflow.
struct GeminiLiveWorkflowMemoryEntry {
    GeminiLiveSessionWorkflowID workflowID = GeminiLiveSessionWorkflowID::LocalSetup;
    QStringList completedMilestoneIDs;
    std::optional<QString> nextStepText;
    QDateTime updatedAt;

    std::vector<GeminiLiveWorkflowMilestone> completedMilestones() const;
    // Tells the model what is done already.
    QString workflowMemoryPromptText() const;
    static QStringList historyDisplayLines(
        const QStringList& completedMilestoneIDs, const std::optional<QString>& nextStepText);

    static void fields(auto& self, auto&& field)
    {
        field("workflowID", self.workflowID);
        field("completedMilestoneIDs", self.completedMilestoneIDs);
        field("nextStepText", self.nextStepText);
        field("updatedAt", self.updatedAt);
    }
    bool operator==(const GeminiLiveWorkflowMemoryEntry&) const = default;
};
