#include "AdaptiveBarManager.h"
