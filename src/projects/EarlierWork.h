#pragma once

#include "PlanSteps.h"
#include "QuillfernProjectStore.h"
#include "challenges/ChallengeMilestoneManager.h"

// Whether a project has only been made so far. To be asked only where its messages are loaded.
bool isUntouched(const QuillfernProjectStore& store, QUuid projectID);

// A project that the user worked on before the one at work. The live model is told of it, so that
// they can go on where they were.
struct EarlierWork {
    QuillfernProjectSelection place;
    QuillfernProject project;
    std::optional<GeminiLiveTodoPlan> plan; // as it is seen
    bool isToldInShort = false; // only its title

    // Whether the model shows this plan, as it was told of it. In doubt it shows a new one.
    bool isShownAs(const GeminiLiveTodoPlan& list) const;
};

// What was worked on before a session that has been in these places: the last project, and the last
// six with a plan, for a question in between may have had a project, too. Open plans go first, and
// the next six of them are told in short.
std::vector<EarlierWork> earlierWork(const QuillfernProjectStore& store,
    const ChallengeMilestoneManager& challenges,
    const std::vector<QuillfernProjectSelection>& places);

// For the live model, never translated: until a new project has a memory of its own, and then.
QString earlierWorkText(std::vector<EarlierWork> work);
QString otherPlansText(std::vector<EarlierWork> work);
