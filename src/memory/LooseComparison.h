#pragma once

#include "memory/QuillfernWorkingContext.h"

// Guesses whether texts that a person or a model worded twice mean the same.

bool isChinese(const QString& text); // at least in part
// The words of three or more characters, in lower case.
QString comparisonKey(const QString& text);
// Whether a visible step is likely to be the step of the plan, given that it is one of them.
bool stepsLookSimilar(const GeminiLiveTodoTask& step, const GeminiLiveTodoTask& visible);
// Whether two steps are surely the same. An id of one word, such as "step-2", names none.
bool isSameStep(const GeminiLiveTodoTask& one, const GeminiLiveTodoTask& other);

// For each known step the one of a list that is meant by it, or null.
using StepMatches = std::vector<const GeminiLiveTodoTask*>;
StepMatches matchedSteps(
    const std::vector<GeminiLiveTodoTask>& known, const std::vector<GeminiLiveTodoTask>& list);
// The same where the list changes the plan: a step may get another time of the day. Its author has
// seen the known steps with these ids, and means another one only by its own words.
StepMatches matchedChangedSteps(const std::vector<GeminiLiveTodoTask>& known,
    const std::set<QString>& seenIDs, const std::vector<GeminiLiveTodoTask>& list);
// The same where the list shows the steps from the first `seen` one up to the second, whatever
// words it uses.
StepMatches matchedShownSteps(const std::vector<GeminiLiveTodoTask>& known,
    std::pair<std::size_t, std::size_t> seen, const std::vector<GeminiLiveTodoTask>& list);
// The same steps in the same order, perhaps in other words or in the other language of the program.
bool isSameList(
    const std::vector<GeminiLiveTodoTask>& one, const std::vector<GeminiLiveTodoTask>& other);
// "Garden" and "Plan for the garden" are the same, and so are "Trip to Vienna" and "Vienna trip",
// or "Website for Ann" and "Ann's website". "Garden party" is something else, and "Vienna to
// Salzburg" isn't the way back.
bool isSameTitle(const QString& one, const QString& other);
// Whether one has all words of the other in their order. Each Chinese character counts as a word.
bool eitherHasWordsOf(const QString& one, const QString& other);
std::ptrdiff_t sharedWords(const QString& one, const QString& other);
// Whether a plan was made from a challenge, by what it says.
bool planBelongsToChallenge(
    const GeminiLiveTodoPlan& plan, const ChallengeProgressSnapshot& challenge);
