#pragma once

#include "QuillfernProjectStore.h"
#include "challenges/ChallengeRecord.h"

// What can be done with the plan of a project in the store.
//
// The store doesn't notice by itself that a plan changed. Whoever changes one takes the items
// before and after and calls recordPlanUpdate() with both.

// Returns the new items as they are kept.
std::vector<QuillfernProjectPlanItem> replacePlanItems(QuillfernProjectStore& store,
    std::vector<QuillfernProjectPlanItem> items, QUuid projectID, QDateTime now);

// Moves the plan of a challenge's project on to where the challenge stands. Returns the plan, or
// nothing when no item changed.
std::optional<std::vector<QuillfernProjectPlanItem>> applyChallengeProgress(
    QuillfernProjectStore& store, const ChallengeRecord& record, QDateTime now);

QString planProgressText(const QuillfernProjectStore& store, QUuid projectID);

// Appends a message to this session or else the project's current one that tells what changed, and
// returns it.
// Nothing happens when the plan reads as before or the project has no active session.
std::optional<QuillfernProjectMessage> recordPlanUpdate(QuillfernProjectStore& store,
    QUuid projectID, std::vector<QuillfernProjectPlanItem> previous,
    std::vector<QuillfernProjectPlanItem> updated, QDateTime now,
    std::optional<QUuid> sessionID = {});
