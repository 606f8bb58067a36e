#pragma once

#include "backend/ProjectIntakeClient.h"

// What the start-project page asks for, and its answers. What it leaves out or sends as another
// type counts as missing.

std::vector<ProjectIntakeTurn> intakeTurnsIn(const Json& payload);
// A name without a text stays: the user has taken back what was known.
ProjectIntakeSlots intakeSlotsIn(const Json& payload);
Json intakeReply(const ProjectIntakeTurnResult& result);

ProjectPlanGoal planGoalIn(const Json& payload);
