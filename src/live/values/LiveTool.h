#pragma once

#include "base/JsonRecord.h"

// The tools that the live model can call, by the names that it knows.
enum class LiveTool {
    UpdateGuideOverlay,
    UpdateTodoPlan,
    SetQuickActions,
    AnalyzeScreen,
    ThinkInDetail,
    DraftOrUpdatePlan,
    PresentContextSupplement,
    InitChallenge,
    UpdateChallengeProgress,
    SearchWeb // only where the provider has no search of its own
};

template <>
inline constexpr auto namesOf<LiveTool> =
    std::to_array<Name<LiveTool>>({{LiveTool::UpdateGuideOverlay, "update_live_guide_overlay"},
        {LiveTool::UpdateTodoPlan, "update_live_todo_plan"},
        {LiveTool::SetQuickActions, "set_adaptive_bar_quick_actions"},
        {LiveTool::AnalyzeScreen, "analyze_screen_in_detail"},
        {LiveTool::ThinkInDetail, "think_in_detail"},
        {LiveTool::DraftOrUpdatePlan, "draft_or_update_plan"},
        {LiveTool::PresentContextSupplement, "present_working_session_context_supplement"},
        {LiveTool::InitChallenge, "init_challenge"},
        {LiveTool::UpdateChallengeProgress, "update_challenge_progress"},
        {LiveTool::SearchWeb, "web_search"}});

enum class LiveToolKind {
    Shows, // puts something up, which a repetition would not change
    Delegates, // has work done, whose result follows
    Tells // hands something over
};
constexpr LiveToolKind kindOf(LiveTool tool)
{
    switch (tool) {
    case LiveTool::UpdateGuideOverlay:
    case LiveTool::UpdateTodoPlan:
    case LiveTool::SetQuickActions:
    case LiveTool::InitChallenge:
    case LiveTool::UpdateChallengeProgress:
        return LiveToolKind::Shows;
    case LiveTool::AnalyzeScreen:
    case LiveTool::ThinkInDetail:
    case LiveTool::DraftOrUpdatePlan:
    case LiveTool::SearchWeb:
        return LiveToolKind::Delegates;
    case LiveTool::PresentContextSupplement:
        return LiveToolKind::Tells;
    }
    Q_UNREACHABLE();
}
