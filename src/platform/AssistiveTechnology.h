#pragma once

// Whether the desktop says that a screen reader or the like is in use. Needs no application object.
bool isAssistiveTechnologyInUse();
