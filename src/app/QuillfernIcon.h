#pragma once

#include <QIcon>

// The curled frond, for the tray and the menu. Its green can be told from light and dark bars.
QIcon quillfernIcon();
// The same with a "D", so that a development build can be told from the other in the tray.
QIcon developmentIcon();
