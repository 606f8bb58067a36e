#include "LooseComparison.h"

#include "base/Text.h"

#include <QRegularExpression>

namespace {

// An empty text contains nothing and is contained in nothing.
bool eitherContains(const QString& one, const QString& other)
{
    return !one.isEmpty() && !other.isEmpty() && (one.contains(other) || other.contains(one));
}

QString fullText(const GeminiLiveTodoTask& step)
{
    return step.detailText ? step.labelText + ' ' + *step.detailText : step.labelText;
}

QStringList wordsOf(const QString& text)
{
    // "C++" and "C#" aren't "C".
    static const QRegularExpression word("[\\p{L}\\p{M}\\p{N}]+(?:[+#]++(?![\\p{L}\\p{N}]))?");
    static const QRegularExpression possessive("(?<=\\p{L})['’]s(?!\\p{L})");
    QStringList words;
    for (const auto& match : word.globalMatch(text.toLower().remove(possessive)))
        words += match.captured();
    return words;
}

// In Chinese no spaces part them.
QStringList wordsOrCharactersOf(const QString& text)
{
    QStringList parts;
    for (const QString& word : wordsOf(text))
        parts += isChinese(word) ? word.split(QString(), Qt::SkipEmptyParts) : QStringList(word);
    return parts;
}

const QStringList articles{"a", "an", "the"};

QStringList wordsWithout(const QStringList& fillers, const QString& text)
{
    QStringList words = wordsOf(text);
    words.removeIf([&fillers](const QString& word) { return fillers.contains(word); });
    return words;
}

// "Read chapter 1" and "Read chapter 2" are two steps. A number in front only counts them.
bool haveOtherNumbers(const GeminiLiveTodoTask& one, const GeminiLiveTodoTask& other)
{
    const auto numbersOf = [](QString label) {
        static const QRegularExpression place("^\\s*(?:(?:step|步驟)\\s*)?\\d+\\s*[.):：、](?!\\d)",
            QRegularExpression::CaseInsensitiveOption);
        static const QRegularExpression digits("\\d+");
        std::set<QString> numbers;
        for (const auto& match : digits.globalMatch(label.remove(place)))
            numbers.insert(match.captured());
        return numbers;
    };
    const auto numbers = numbersOf(one.labelText);
    const auto otherNumbers = numbersOf(other.labelText);
    return !std::ranges::includes(numbers, otherNumbers)
        && !std::ranges::includes(otherNumbers, numbers);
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

using Step = GeminiLiveTodoTask;
using Steps = std::vector<Step>;
using Likeness = std::function<bool(const Step& known, const Step& step)>;

bool hasSameID(const Step& known, const Step& step) { return known.id == step.id; }
bool hasSameLabel(const Step& known, const Step& step) { return known.labelText == step.labelText; }

// A step is meant once, and surer likenesses come first. Several that are called the same are meant
// in their order.
StepMatches matched(
    const Steps& known, const Steps& list, std::initializer_list<Likeness> likenesses)
{
    StepMatches matches(known.size());
    for (const Likeness& isAlike : likenesses)
        for (std::size_t at = 0; at < known.size(); ++at) {
            if (matches[at]) continue;
            std::vector<const Step*> alike;
            for (const Step& step : list)
                if (isAlike(known[at], step) && std::ranges::find(matches, &step) == matches.end())
                    alike.push_back(&step);
            const auto isCalledAsFirst = [&alike](const Step* step) {
                return hasSameLabel(*alike.front(), *step);
            };
            if (!alike.empty() && std::ranges::all_of(alike, isCalledAsFirst))
                matches[at] = alike.front();
        }
    return matches;
}

// A model that repeats only the finished part of a plan in words of its own.
bool allowsPositionalMatch(const Steps& shown, std::size_t knownCount)
{
    using enum GeminiLiveTodoTaskStatus;
    if (shown.size() == knownCount) return true;
    return shown.size() >= 2 && shown.size() < knownCount
        && std::ranges::find(shown, Pending, &Step::status) == shown.end()
        && std::ranges::any_of(shown, [](const Step& step) { return step.status != Active; });
}

}

bool isChinese(const QString& text)
{
    return std::ranges::any_of(
        text, [](QChar character) { return character.script() == QChar::Script_Han; });
}

QString comparisonKey(const QString& text)
{
    QStringList words = wordsOf(text);
    words.removeIf([](const QString& word) { return characterCount(word) < 3; });
    return words.join(' ');
}

bool stepsLookSimilar(const GeminiLiveTodoTask& step, const GeminiLiveTodoTask& visible)
{
    if (haveOtherNumbers(step, visible)) return false;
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

bool isSameStep(const GeminiLiveTodoTask& one, const GeminiLiveTodoTask& other)
{
    if (one.id == other.id && comparisonKey(one.id).contains(' ')) return true;
    if (one.labelText.compare(other.labelText, Qt::CaseInsensitive) == 0) return true;
    if (haveOtherNumbers(one, other)) return false;
    if (isChinese(one.labelText) && isChinese(other.labelText)
        && eitherHasWordsOf(one.labelText, other.labelText)
        && std::min(one.labelText.size(), other.labelText.size()) >= 3)
        return true;
    const auto shareMostWords = [&](qsizetype shortest) {
        const auto tellingWords = [shortest](const GeminiLiveTodoTask& step) {
            static const QStringList fillers{"the", "and", "for", "you", "our", "all"};
            QStringList words = comparisonKey(step.labelText).split(' ', Qt::SkipEmptyParts);
            words.removeIf([shortest](const QString& word) {
                return characterCount(word) < shortest || fillers.contains(word);
            });
            words.removeDuplicates();
            return words;
        };
        const QStringList words = tellingWords(one);
        const QStringList otherWords = tellingWords(other);
        const auto shared = std::ranges::count_if(
            words, [&otherWords](const QString& word) { return otherWords.contains(word); });
        return 2 * shared > std::min(words.size(), otherWords.size());
    };
    // A short word tells "Call Ann" from "Call Tom", but makes nothing alike: "die" is an article.
    return shareMostWords(3) && shareMostWords(4);
}

StepMatches matchedSteps(const Steps& known, const Steps& list)
{
    return matched(known, list, {hasSameLabel, isSameStep});
}

StepMatches matchedChangedSteps(
    const Steps& known, const std::set<QString>& seenIDs, const Steps& list)
{
    const bool hasTick = std::ranges::any_of(list, isComplete, &Step::status);
    const auto isSeenAs = [&seenIDs](const Step& one, const Step& other) {
        return seenIDs.contains(one.id) && hasSameLabel(one, other);
    };
    const auto isSeenAsFar = [&isSeenAs](const Step& one, const Step& other) {
        return isSeenAs(one, other) && isComplete(one.status) == isComplete(other.status);
    };
    // Where finished steps have their ticks, an open one is no finished one that nobody has seen.
    const auto mayBeMeant = [&](const Step& one, const Step& other) {
        return seenIDs.contains(one.id) || !hasTick || !isComplete(one.status)
            || isComplete(other.status);
    };
    const auto isCalledSo = [&mayBeMeant](const Step& one, const Step& other) {
        return mayBeMeant(one, other) && hasSameLabel(one, other);
    };
    // What is done stays: an open step that is called alike is the next one of its kind.
    const auto isReworded = [&](const Step& one, const Step& other) {
        if (!seenIDs.contains(one.id))
            return mayBeMeant(one, other)
                && wordsWithout(articles, one.labelText) == wordsWithout(articles, other.labelText);
        return isComplete(one.status) && !isComplete(other.status)
            ? isSameTitle(one.labelText, other.labelText)
            : isSameStep(one, other);
    };
    const auto isPutOff = [&seenIDs](const Step& one, const Step& other) {
        const auto withoutTime = [](Step step) {
            static const QRegularExpression time("\\b\\d{1,2}:\\d{2}\\b");
            step.labelText.remove(time);
            return step;
        };
        return seenIDs.contains(one.id) && isComplete(one.status) == isComplete(other.status)
            && isSameStep(withoutTime(one), withoutTime(other));
    };
    return matched(known, list, {isSeenAsFar, isSeenAs, isCalledSo, isReworded, isPutOff});
}

StepMatches matchedShownSteps(
    const Steps& known, std::pair<std::size_t, std::size_t> seen, const Steps& list)
{
    const auto [first, end] = seen;
    const std::span inSight(known.begin() + std::ptrdiff_t(first), end - first);
    const auto isSame = [](const Step& one, const Step& other) {
        return hasSameID(one, other) && hasSameLabel(one, other);
    };
    // Who repeats the words in sight means these steps, unless the ids, too, are those of others.
    if (std::ranges::equal(inSight, list, hasSameLabel)
        && std::ranges::search(known, list, isSame).empty()) {
        StepMatches matches(known.size());
        std::ranges::transform(
            list, matches.begin() + std::ptrdiff_t(first), [](const Step& step) { return &step; });
        return matches;
    }
    const auto isSeenAs = [&inSight](const Step& one, const Step& other) {
        return hasSameLabel(one, other) && std::ranges::count(inSight, one.id, &Step::id);
    };
    StepMatches matches =
        matched(known, list, {isSame, isSeenAs, hasSameLabel, hasSameID, stepsLookSimilar});
    if (allowsPositionalMatch(list, end - first))
        for (std::size_t at = 0; at < list.size(); ++at)
            if (!matches[first + at] && std::ranges::find(matches, &list[at]) == matches.end())
                matches[first + at] = &list[at];
    return matches;
}

bool isSameList(
    const std::vector<GeminiLiveTodoTask>& one, const std::vector<GeminiLiveTodoTask>& other)
{
    if (std::ranges::equal(one, other, isSameStep)) return true;
    return std::ranges::any_of(one, isChinese, &GeminiLiveTodoTask::labelText)
        != std::ranges::any_of(other, isChinese, &GeminiLiveTodoTask::labelText)
        && std::ranges::equal(one, other, {}, &GeminiLiveTodoTask::id, &GeminiLiveTodoTask::id);
}

bool isSameTitle(const QString& one, const QString& other)
{
    static const QStringList links{"for", "to"};
    static const QStringList fillers =
        articles + links + QStringList{"plan", "steps", "my", "your"};
    // What stands behind a link goes first.
    const auto turned = [](const QString& title) {
        QStringList words, part;
        for (const QString& word : wordsOf(title))
            if (links.contains(word))
                words = std::exchange(part, {}) + words;
            else if (!fillers.contains(word))
                part += word;
        return part + words;
    };
    return wordsWithout(fillers, one) == wordsWithout(fillers, other)
        || turned(one) == turned(other);
}

bool eitherHasWordsOf(const QString& one, const QString& other)
{
    const auto hasWordsOf = [](const QStringList& words, const QStringList& others) {
        auto next = others.begin();
        for (const QString& word : words)
            if (next != others.end() && word == *next) ++next;
        return next == others.end();
    };
    const QStringList words = wordsOrCharactersOf(one), others = wordsOrCharactersOf(other);
    return !words.isEmpty() && !others.isEmpty()
        && (hasWordsOf(words, others) || hasWordsOf(others, words));
}

std::ptrdiff_t sharedWords(const QString& one, const QString& other)
{
    const auto wordsIn = [](const QString& text) {
        QStringList words = wordsOrCharactersOf(text);
        for (QString& word : words) // "Leos Klassenfahrt" is Leo's
            if (word.size() > 2 && word.endsWith('s')) word.chop(1);
        words.removeDuplicates();
        return words;
    };
    const QStringList others = wordsIn(other);
    return std::ranges::count_if(
        wordsIn(one), [&others](const QString& word) { return others.contains(word); });
}

bool planBelongsToChallenge(
    const GeminiLiveTodoPlan& plan, const ChallengeProgressSnapshot& challenge)
{
    const QString title = comparisonKey(plan.titleText);
    const QString challengeTitle = comparisonKey(challenge.title);
    if (characterCount(title) >= 4 && characterCount(challengeTitle) >= 8
        && eitherContains(title, challengeTitle))
        return true;

    QStringList texts{plan.titleText};
    for (const auto& step : plan.tasks) texts += fullText(step);
    const QString planText = comparisonKey(texts.join(' '));
    const auto isShared = [&](const QString& phrase) {
        const QString key = comparisonKey(phrase);
        return characterCount(key) >= 12
            && (planText.contains(key) || (!title.isEmpty() && key.contains(title)));
    };
    return std::ranges::count_if(phrasesOf(challenge), isShared) >= 2;
}
