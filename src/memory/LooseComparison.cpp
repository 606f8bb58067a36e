#include "LooseComparison.h"

#include "base/Text.h"
#include "memory/WorkingContextNormalization.h"

#include <QRegularExpression>

namespace {

// An empty text contains nothing and is contained in nothing.
bool eitherContains(const QString& one, const QString& other)
{
    return !one.isEmpty() && !other.isEmpty() && (one.contains(other) || other.contains(one));
}

QString fullText(const QuillfernWorkingPlanStep& step)
{
    return step.detailText ? step.labelText + ' ' + *step.detailText : step.labelText;
}

QStringList phrasesOf(const ChallengeProgressSnapshot& challenge)
{
    QStringList phrases;
    for (const auto& milestone : challenge.milestones) {
        phrases << milestone.title << milestone.summary;
        for (const auto& checkpoint : milestone.checkpoints) {
            phrases << checkpoint.title << checkpoint.outcomeSummary;
            for (const auto& step : checkpoint.steps) phrases << step.text;
        }
    }
    return phrases;
}

}

QString comparisonKey(const QString& text)
{
    static const QRegularExpression separators("[^\\p{L}\\p{M}\\p{N}]+");
    QStringList words = text.toLower().split(separators);
    words.removeIf([](const QString& word) { return characterCount(word) < 3; });
    return words.join(' ');
}

bool stepsLookSimilar(const QuillfernWorkingPlanStep& step, const QuillfernWorkingPlanStep& visible)
{
    const QString key = comparisonKey(fullText(step));
    const QString visibleKey = comparisonKey(fullText(visible));
    if (eitherContains(key, visibleKey)) return true;
    if (key.isEmpty() || visibleKey.isEmpty()) return false;
    const QStringList words = key.split(' ');
    QStringList visibleWords = visibleKey.split(' ');
    visibleWords.removeDuplicates();
    const auto shared = std::ranges::count_if(
        visibleWords, [&words](const QString& word) { return words.contains(word); });
    return shared >= std::min(qsizetype(2), visibleWords.size());
}

bool planBelongsToChallenge(
    const QuillfernWorkingPlan& plan, const ChallengeProgressSnapshot& challenge)
{
    const auto sourceID = stableIdentifier(plan.sourceChallengeID);
    if (sourceID && sourceID == stableIdentifier(challenge.challengeID)) return true;

    const QString title = comparisonKey(plan.titleText);
    const QString challengeTitle = comparisonKey(challenge.title);
    if (characterCount(title) >= 4 && characterCount(challengeTitle) >= 8
        && eitherContains(title, challengeTitle))
        return true;

    QStringList texts{plan.titleText};
    for (const auto& step : plan.steps) texts += fullText(step);
    const QString planText = comparisonKey(texts.join(' '));
    const auto isShared = [&](const QString& phrase) {
        const QString key = comparisonKey(phrase);
        return characterCount(key) >= 12
            && (planText.contains(key) || (!title.isEmpty() && key.contains(title)));
    };
    return std::ranges::count_if(phrasesOf(challenge), isShared) >= 2;
}
