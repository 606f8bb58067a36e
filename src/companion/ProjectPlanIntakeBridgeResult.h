#pragma once

#include "backend/ProjectPlanResult.h"

// What the page that asked for a plan is answered: questions to the user, what became of the plan,
// or what went wrong.
using ProjectPlanIntakeBridgeResult =
    std::variant<std::vector<ProjectPlanClarifyingQuestion>, ProjectPlanAppliedSummary, QString>;

Json bridgeDictionary(const ProjectPlanIntakeBridgeResult& result);
