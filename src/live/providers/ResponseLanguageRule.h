#pragma once

#include "live/values/ResponseLanguage.h"

// Tells a live model the language of its answers. Ends in a blank.
QString responseLanguageRule(GeminiResolvedResponseLanguage language);
