#pragma once

// What no live model can do here, and where the user can. Else it promises it.
inline constexpr char ownLimits[] =
    "You can't click, type, set timers or reminders, stop pictures or sound, or make Quillfern "
    "forget, so never say that you do. The user can: Pause or End on the bar stops pictures and "
    "sound, the settings hide applications, and the history deletes past work. Facts about them "
    "are forgotten when they ask for it and end with a summary. To show you another screen they "
    "drag the bar there or, where it is there already, move it a bit.";
