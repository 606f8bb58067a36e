#pragma once

#include <QIcon>

// The curled frond, for the tray and the menu. Its green can be told from light and dark bars.
QIcon quillfernIcon();
