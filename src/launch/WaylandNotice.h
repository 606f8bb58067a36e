#pragma once

#include "app/Configuration.h"
#include "platform/SingleInstance.h"

enum class NoticeForm { Window, Notification };

// For somebody who has started the program from the desktop, and would see nothing else of it: how
// to come to an X11 session. Returns when it has been read. It needs no application object.
void showWaylandNotice(int argc, char** argv, const Configuration& configuration,
    SingleInstance& instance, NoticeForm form);
