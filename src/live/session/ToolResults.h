#pragma once

#include "backend/GeminiScreenAnalysis.h"

// What the live model is told of work that was done for it outside the conversation.

// `followsFillerSentence`: the model asked for the reading itself and has said so already.
QString delegatedScreenAnalysisResultText(
    const QString& question, const GeminiScreenAnalysisResult& result, bool followsFillerSentence);

// Says that an answer rests on web sources, unless it says so itself.
QString webCheckedAnswerText(const QString& answer, int sourceCount);
