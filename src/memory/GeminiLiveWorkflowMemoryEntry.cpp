#include "GeminiLiveWorkflowMemoryEntry.h"

#include "base/Localized.h"

namespace {

const GeminiLiveWorkflowMilestone* milestone(const QString& id)
{
    const auto& all = GeminiLiveWorkflowMilestone::catalog();
    const auto found = std::ranges::find(all, id, &GeminiLiveWorkflowMilestone::id);
    return found == all.end() ? nullptr : &*found;
}

}

QString titleText(GeminiLiveSessionWorkflowID workflow)
{
    switch (workflow) {
    case GeminiLiveSessionWorkflowID::LocalSetup:
        return localized("Local setup");
    case GeminiLiveSessionWorkflowID::WeeklyProductVideo:
        return localized("Weekly product video");
    case GeminiLiveSessionWorkflowID::SystemDesignInterview:
        break;
    }
    return localized("System design interview");
}

const std::vector<GeminiLiveWorkflowMilestone>& GeminiLiveWorkflowMilestone::catalog(
    std::optional<GeminiLiveSessionWorkflowID> workflow)
{
    using Milestones = std::vector<GeminiLiveWorkflowMilestone>;
    static const Milestones localSetup = {
        {"claude-code-installed", localized("Claude Code installed"),
            localized("Claude Code is installed, so Quillfern can skip that setup step next time."),
            "Claude Code is already installed."}};
    static const Milestones weeklyProductVideo = {
        {"remotion-project-created", localized("Remotion project created"),
            localized("The Remotion project exists, so Quillfern can continue inside the project."),
            "The Remotion project has already been created."},
        {"remotion-deps-installed", localized("Remotion dependencies installed"),
            localized("Project dependencies are installed, so Quillfern can move on to editing or "
                      "previewing."),
            "The Remotion project dependencies are already installed."},
        {"remotion-skills-installed", localized("Remotion skills installed"),
            localized("Remotion skills are installed for Claude Code."),
            "The Remotion Claude Code skills are already installed."},
        {"claude-launched-in-project", localized("Claude launched in project"),
            localized("Claude Code has been opened from the project folder."),
            "Claude Code has already been launched from the project folder."},
        {"first-video-rendered", localized("First video rendered"),
            localized("A first video render was completed."),
            "The first video render has already completed."}};
    static const Milestones systemDesignInterview;
    static const Milestones all = [] {
        Milestones milestones = localSetup;
        milestones.insert(milestones.end(), weeklyProductVideo.begin(), weeklyProductVideo.end());
        return milestones;
    }();

    if (!workflow) return all;
    switch (*workflow) {
    case GeminiLiveSessionWorkflowID::LocalSetup:
        return localSetup;
    case GeminiLiveSessionWorkflowID::WeeklyProductVideo:
        return weeklyProductVideo;
    case GeminiLiveSessionWorkflowID::SystemDesignInterview:
        break;
    }
    return systemDesignInterview;
}

std::vector<GeminiLiveWorkflowMilestone> GeminiLiveWorkflowMemoryEntry::completedMilestones() const
{
    std::vector<GeminiLiveWorkflowMilestone> milestones;
    for (const QString& id : completedMilestoneIDs)
        if (const auto* found = milestone(id)) milestones.push_back(*found);
    return milestones;
}

QString GeminiLiveWorkflowMemoryEntry::workflowMemoryPromptText() const
{
    QStringList lines{"Quillfern memory for " + titleText(workflowID) + ":"};
    for (const auto& milestone : completedMilestones()) lines += "- " + milestone.setupContextText;
    if (nextStepText) lines += "- Next likely step: " + *nextStepText;
    lines += "Build on this progress. Do not ask the user to repeat completed steps unless they "
             "say this is a new machine, a prior step broke, or they want to redo it.";
    return lines.join('\n');
}

QStringList GeminiLiveWorkflowMemoryEntry::historyDisplayLines(
    const QStringList& completedMilestoneIDs, const std::optional<QString>& nextStepText)
{
    QStringList lines;
    for (const QString& id : completedMilestoneIDs)
        if (const auto* found = milestone(id)) lines += found->learnedText;
    if (nextStepText) lines += localizedFormat("Next time: %@", {*nextStepText});
    return lines;
}
