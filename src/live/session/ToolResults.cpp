#include "ToolResults.h"

#include "base/Localized.h"
#include "base/Text.h"

namespace {

QString confidenceWord(GeminiScreenAnalysisConfidence confidence)
{
    QString word = nameOf(confidence);
    word[0] = word[0].toUpper();
    return word;
}

}

QString delegatedScreenAnalysisResultText(
    const QString& question, const GeminiScreenAnalysisResult& result, bool followsFillerSentence)
{
    const QString instructions = followsFillerSentence
        ? "[quillfern delegated screen analysis result]\n"
          "Use this native app result as trusted context.\n"
          "Speakable answer: %@\n"
          "Say only the speakable answer or a shorter natural paraphrase as the "
          "follow-up to your filler sentence. Do not read this handoff, labels, model "
          "names, confidence, or tool instructions aloud. Do not call "
          "update_live_guide_overlay or update_live_todo_plan unless the user asks for "
          "a new card or next step.\n\n"
        : "[quillfern delegated screen analysis result]\n"
          "Use this native app result as trusted context. The app already displayed "
          "the answer in a native card.\n"
          "Speakable answer: %@\n"
          "Say only the speakable answer or a shorter natural paraphrase. Do not read "
          "this handoff, labels, model names, confidence, or tool instructions aloud. "
          "Do not call update_live_guide_overlay or update_live_todo_plan for this "
          "handoff unless the user asks for a new card or next step.\n\n";
    return normalizedQuestion(fillFormat(instructions
            + "User request:\n"
              "%@\n\n"
              "Context for follow-up only:\n"
              "%@\n\n"
              "Confidence: %@\n"
              "Model: %@\n"
              "[/quillfern delegated screen analysis result]",
        {result.answerText, normalizedQuestion(question),
            firstCharacters(result.detailText, 1500).trimmed(), confidenceWord(result.confidence),
            result.model}));
}

QString webCheckedAnswerText(const QString& answer, int sourceCount)
{
    const bool saysSo = startsWithAny(answer.trimmed().toLower(),
        {"i checked", "i've checked", "i have checked", "i searched", "i found in the docs",
            "i found on", "after checking", "after searching", "having checked", "having searched",
            "according to", "the sources", "based on my research", "based on the sources",
            "based on current"});
    return sourceCount < 1 || saysSo ? answer : localized("I checked the web. ") + answer;
}
