#pragma once

#include "GeminiQuillfernDirective.h"
#include "QuickActions.h"
#include "TodoPlan.h"

#include <variant>

// What the live model has put up with its tools, or taken away again.
using LiveDirective = std::variant<GeminiQuillfernDirective, GeminiLiveTodoPlanDirective,
    GeminiLiveAdaptiveBarQuickActionsDirective>;
