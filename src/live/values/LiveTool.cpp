#include "LiveTool.h"

LiveToolKind kindOf(LiveTool tool)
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
