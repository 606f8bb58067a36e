#pragma once

#include <QProcess>

// Another application on the display: a process with windows of one colour each.
class TestApplication {
public:
    TestApplication();
    ~TestApplication();

    // One of these, for the window opened last where none is named:
    //   window <class, or - for none> <x> <y> <width> <height> <colour: aarrggbb> [options…]
    //     menu (unmanaged), shaped (a hole in the middle), translucent, unpainted,
    //     keyless (never takes the keyboard),
    //     in=<parent window>, for=<window that it is a dialog of>, gtk=<application id>,
    //     type=<the end of its _NET_WM_WINDOW_TYPE>
    //   title <text>, move <x> <y>, resize <width> <height>, lower, freeze (it paints no
    //   more), hide, show, close, focus, keys
    // Returns once the server has done it: the window's id, or for "keys" the keys that it got.
    QByteArray run(const QByteArray& command);

private:
    QProcess m_process;
};

// What the process does.
int runTestApplication();
