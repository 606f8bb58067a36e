#include "AdaptiveBarSurfaces.h"

#include "AdaptiveBarAnswers.h"
#include "memory/TranscriptText.h"

using Mode = AdaptiveBarMode;
using Tab = AdaptiveBarSurfaceTab;

namespace {

// Plan and card don't push each other aside.
bool shouldDeferSurfaceSwitch(const AdaptiveBarState& state, Tab tab, SurfaceSelection selection)
{
    return state.content.selectedSurface != Tab::Transcript && tab != Tab::Transcript
        && hasPlanOrSteps(state)
        && !(tab == Tab::Plan && selection == SurfaceSelection::PrefersPlan);
}

// Tells whether the user sees it, or stays on another tab.
bool selectKind(
    AdaptiveBarState& state, std::optional<SurfaceContentKind> kind, SurfaceSelection selection)
{
    AdaptiveBarContentModel& content = state.content;
    if (selection == SurfaceSelection::NewContent || state.selectedSurfaceContentKind != kind) {
        state.selectedSurfaceContentKind = kind;
        content.userSelectedSurface = false;
    }
    const Tab tab = kind.value_or(Tab::Now);
    if (tab != content.selectedSurface
        && (content.userSelectedSurface || shouldDeferSurfaceSwitch(state, tab, selection))) {
        return false;
    }
    content.selectedSurface = tab;
    content.unreadSurfaceTabs.erase(tab);
    return true;
}

// It stays open while there is nothing of another kind.
void openSurface(AdaptiveBarState& state, Tab tab)
{
    state.content.selectedSurface = tab;
    state.content.unreadSurfaceTabs.erase(tab);
    state.content.userSelectedSurface = true;
    state.selectedSurfaceContentKind = currentSurfaceContentKind(state);
}

}

void reveal(AdaptiveBarState& state)
{
    if (state.isCompanionStarted) state.position.isVisible = true;
}

void selectSurface(AdaptiveBarState& state, SurfaceContentKind kind, SurfaceSelection selection)
{
    if (!selectKind(state, kind, selection)) state.content.unreadSurfaceTabs.insert(kind);
}

void selectCurrentSurface(AdaptiveBarState& state, SurfaceSelection selection)
{
    selectKind(state, currentSurfaceContentKind(state), selection);
}

void selectSurfaceByUser(AdaptiveBarState& state, Tab tab)
{
    const auto& said = state.content.transcriptEntries;
    const bool isRead = tab == Tab::Transcript || state.content.selectedSurface == Tab::Transcript;
    if (isRead && !said.empty()) state.content.lastEntryIDRead = said.back().id;
    openSurface(state, tab);
    state.isAskedOnPlan = false;
}

void noteTypedRequest(AdaptiveBarState& state)
{
    state.isAskedOnPlan =
        state.content.mode != Mode::Minimized && state.content.selectedSurface == Tab::Plan;
}

void minimize(AdaptiveBarState& state)
{
    state.content.mode = Mode::Minimized;
    state.content.isTranscriptExpanded = false;
    state.position.targetLocation = std::nullopt;
    state.position.pointerBubbleLocation = std::nullopt;
    state.position.targetScreenID = std::nullopt;
    state.position.transientPanelCenterLocation = std::nullopt;
}

void showMinimizedBar(AdaptiveBarState& state)
{
    state.content.mode = Mode::Minimized;
    state.content.isMinimizedTextCollapsed = false;
    closeMinimizedExtras(state);
}

void setMinimizedTextCollapsed(AdaptiveBarState& state, bool isCollapsed)
{
    state.content.isMinimizedTextCollapsed = isCollapsed;
    if (!isCollapsed) return;
    state.liveControl.isLiveStartChooserPresented = false;
    state.content.isTranscriptExpanded = false;
    state.content.isScreenQuestionTranscriptHidden = true;
}

void closeMinimizedExtras(AdaptiveBarState& state)
{
    state.content.isMinimizedTextPromptVisible = false;
    state.content.textPromptMode = AdaptiveBarTextPromptMode::GeminiLive;
    state.liveControl.isLiveStartChooserPresented = false;
}

void setTextPromptLineCount(AdaptiveBarState& state, qint64 count)
{
    state.content.textPromptLineCount = count < 2 ? 1 : 2;
}

void showStep(AdaptiveBarState& state, qint64 index)
{
    AdaptiveBarContentModel& content = state.content;
    const qint64 count = std::min(content.stepCount, content.allSteps.size());
    if (count < 1) return;
    const qint64 step = std::clamp<qint64>(index, 0, count - 1);
    if (content.mode == Mode::Steps && content.stepIndex == step
        && content.content == content.allSteps[step])
        return;
    content.stepIndex = step;
    content.content = content.allSteps[step];
    content.mode = Mode::Steps;
    reveal(state);
    selectSurface(state, SurfaceContentKind::Plan);
}

void showNextStep(AdaptiveBarState& state)
{
    if (state.content.mode == Mode::Steps && state.content.stepIndex < state.content.stepCount - 1)
        showStep(state, state.content.stepIndex + 1);
}

void showPreviousStep(AdaptiveBarState& state)
{
    if (state.content.mode == Mode::Steps && state.content.stepIndex > 0)
        showStep(state, state.content.stepIndex - 1);
}

void clearPointerTargets(AdaptiveBarState& state)
{
    AdaptiveBarPositionModel& position = state.position;
    position.targetLocation = std::nullopt;
    position.pointerBubbleLocation = std::nullopt;
    position.targetScreenID = std::nullopt;
    position.postPointerPanelNormalizedPosition = std::nullopt;
    position.pointerLabel = std::nullopt;
    position.dockedPointerTargetLocation = std::nullopt;
    position.dockedPointerScreenID = std::nullopt;
    position.transientPanelCenterLocation = std::nullopt;
}

void returnFromPointerMode(AdaptiveBarState& state)
{
    AdaptiveBarPositionModel& position = state.position;
    position.targetLocation = std::nullopt;
    position.pointerBubbleLocation = std::nullopt;
    position.targetScreenID = std::nullopt;
    if (position.postPointerPanelNormalizedPosition && !state.hasUserPlacedPanel)
        position.normalizedPosition =
            *std::exchange(position.postPointerPanelNormalizedPosition, std::nullopt);

    AdaptiveBarContentModel& content = state.content;
    content.mode = expansionModeForMinimizedBar(state).value_or(Mode::Minimized);
    if (content.mode == Mode::Steps) content.content = content.allSteps.value(content.stepIndex);
}

std::vector<GeminiLiveTranscriptEntry> cleanTranscriptText(
    const std::vector<GeminiLiveTranscriptEntry>& entries)
{
    std::vector<GeminiLiveTranscriptEntry> cleaned;
    for (GeminiLiveTranscriptEntry entry : entries) {
        // The user's own words may look like a tool call, and stay as they were typed.
        if (entry.speaker == GeminiLiveTranscriptSpeaker::Gemini)
            entry.text = sanitizedTranscriptChunk(entry.text);
        if (!entry.text.isEmpty()) cleaned.push_back(std::move(entry));
    }
    return cleaned;
}

void updateLiveTranscriptEntries(
    AdaptiveBarState& state, const std::vector<GeminiLiveTranscriptEntry>& entries)
{
    auto cleaned = cleanTranscriptText(entries);
    if (cleaned.size() > 6) cleaned.erase(cleaned.begin(), cleaned.end() - 6);
    const auto& last = state.content.transcriptEntries;
    const bool wasEmpty = last.empty();
    const bool isAnswer = !cleaned.empty()
        && cleaned.back().speaker == GeminiLiveTranscriptSpeaker::Gemini
        && (wasEmpty || cleaned.back().id != last.back().id);
    state.content.transcriptEntries = std::move(cleaned);
    // A new transcript opens, later the user's choice counts.
    if (state.content.transcriptEntries.empty())
        state.content.isTranscriptExpanded = false;
    else if (wasEmpty)
        state.content.isTranscriptExpanded = true;
    if (state.content.transcriptEntries.empty())
        state.content.lastEntryIDBeforeCard = state.content.lastEntryIDBeforeAnswer =
            state.content.lastEntryIDRead = std::nullopt; // the next session counts anew
    selectCurrentSurface(state);
    // Now shows what was said last, the plan doesn't.
    if (isAnswer && state.isAskedOnPlan && state.content.selectedSurface == Tab::Plan)
        openSurface(state, Tab::Transcript);
}

void setTranscriptExpanded(AdaptiveBarState& state, bool isExpanded)
{
    if (canExpandTranscript(state)) state.content.isTranscriptExpanded = isExpanded;
}
