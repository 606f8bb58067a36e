#pragma once

#include <QRect>

// Where panels stand. Screens are given without their task bars.

// Where somebody is working just now.
QRect screenUnderPointer();
// The one on which most of the panel lies.
QRect screenOf(const QRect& panel);

// No larger than the screen, and in its whole pixels.
QSize sizeOn(const QRect& screen, QSize wanted);

QRect centeredIn(const QRect& screen, QSize size);
// As much of the panel is on the screen as can be, its upper left corner in any case.
QRect movedInto(const QRect& screen, QRect panel);
