#pragma once

class QRect;
class QScreen;

// The part of a screen that the desktop's panels leave free.
QRect workAreaOf(const QScreen& screen);

// In points from the top of the main screen's free area: how far the desktop's notifications reach
// where they appear below unmanaged windows. 0 on most desktops.
int roomForNotifications();

// Whether GNOME changes the keyboard's layout when Alt and Shift are pressed. It has a setting of
// its own for that, beside XKB's options.
bool doesGnomeSwitchLayoutsByAltShift();

// Whether the user has asked the desktop for reduced motion. Needs no application object.
bool areAnimationsSwitchedOff();
