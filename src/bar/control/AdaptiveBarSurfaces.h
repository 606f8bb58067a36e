#pragma once

#include "AdaptiveBarState.h"

// Rules for the forms of the bar, its tabs, its steps and its transcripts.

// The bar shows itself, unless the companion has stopped.
void reveal(AdaptiveBarState& state);

// Whether other content than before always comes to the front. While a plan exists, ordinary
// content leaves the tab and is marked as unread; PrefersPlan lets the plan come.
enum class SurfaceSelection { Ordinary, NewContent, PrefersPlan };
void selectSurface(AdaptiveBarState& state, SurfaceContentKind kind,
    SurfaceSelection selection = SurfaceSelection::Ordinary);
// Selects what the bar has to show.
void selectCurrentSurface(
    AdaptiveBarState& state, SurfaceSelection selection = SurfaceSelection::Ordinary);
void selectSurfaceByUser(AdaptiveBarState& state, AdaptiveBarSurfaceTab tab);
// The user has typed something or pressed a chip. Whoever did so on the plan is shown the answer,
// or the plan if that changes.
void noteTypedRequest(AdaptiveBarState& state);

void minimize(AdaptiveBarState& state);
void showMinimizedBar(AdaptiveBarState& state);
void setMinimizedTextCollapsed(AdaptiveBarState& state, bool isCollapsed);
// The field for a typed question and the ways to start a session.
void closeMinimizedExtras(AdaptiveBarState& state);
// The field for typing has one line or two.
void setTextPromptLineCount(AdaptiveBarState& state, qint64 count);

// An index outside the steps shows the first or the last.
void showStep(AdaptiveBarState& state, qint64 index);
void showNextStep(AdaptiveBarState& state);
void showPreviousStep(AdaptiveBarState& state);

void clearPointerTargets(AdaptiveBarState& state);
void returnFromPointerMode(AdaptiveBarState& state);

// Each entry cleaned; those that are no speech are left out.
std::vector<GeminiLiveTranscriptEntry> cleanTranscriptText(
    const std::vector<GeminiLiveTranscriptEntry>& entries);
void updateLiveTranscriptEntries(
    AdaptiveBarState& state, const std::vector<GeminiLiveTranscriptEntry>& entries);
void setTranscriptExpanded(AdaptiveBarState& state, bool isExpanded);
