#pragma once

#include "bar/control/AdaptiveBarMeasurements.h"
#include "bar/control/AdaptiveBarScreen.h"

// The screens of this moment, for the bar's rules.
AdaptiveBarScreens connectedBarScreens();

// Measures texts as the pages set them: in their fonts, and in the line heights of their language.
AdaptiveBarTextHeight pageTextHeight();
