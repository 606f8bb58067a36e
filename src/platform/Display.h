#pragma once

#include <QString>

// Tells in a sentence why the display doesn't serve this program. Empty when it does.
QString displayProblem();
