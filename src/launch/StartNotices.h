#pragma once

#include "app/Configuration.h"
#include "platform/Display.h"
#include "platform/SingleInstance.h"

// Windows that come up in place of the program or before it. Each returns when it has been read.

enum class NoticeForm { Window, Notification };

// For somebody who has started the program from the desktop, and would see nothing else of it: how
// to come to a session that serves. It needs no application object.
void showDisplayNotice(int argc, char** argv, DisplayProblem::Kind problem,
    const Configuration& configuration, SingleInstance& instance, NoticeForm form);

// Where the settings can't be read, and so don't tell which applications are hidden. Tells whether
// the program is to start all the same. Until then they stay where they are.
bool showSettingsNotice(const Configuration& configuration, SingleInstance& instance);
