#pragma once

#include "AdaptiveBarPageState.h"

// How large the bar is. Its windows get these sizes before the page has drawn anything, so texts
// are measured here as the page will break them.

enum class AdaptiveBarFont { Text, Title, Small, Code };

// The height of a text in lines of this width, as the page sets it. An empty text has one line.
using AdaptiveBarTextHeight =
    std::function<double(const QString& text, AdaptiveBarFont font, double width)>;

// The card, or the small bar.
QSize panelSize(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight);

AdaptiveBarPageLayout pageLayout(
    const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight);

// The parts of these
double nowSurfaceBaseHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight);
double screenQuestionAnswerPreviewReservedHeight(
    const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight);
double transcriptListHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight);
double transcriptHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight);
double textPromptColumnWidth(const AdaptiveBarState& state);
bool shouldUseCompactMinimizedWidth(const AdaptiveBarState& state);
