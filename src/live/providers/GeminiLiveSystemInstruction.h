#pragma once

#include "QuillfernLiveClient.h"

// Tells a Gemini model how to behave as a voice that sees the screen.
QString systemInstructionText(const QuillfernLiveClientSetup& setup);
