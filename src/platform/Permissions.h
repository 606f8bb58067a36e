#pragma once

// What the desktop lets this program do. X11 asks nobody: a thing works or it doesn't. Each answer
// takes a fresh look, and may be asked for on any thread.
class Permissions {
public:
    virtual ~Permissions() = default;
    virtual bool canReadScreen() const;
    // Whether the global keys can work: they need raw key events that are complete.
    virtual bool canWatchKeys() const;
};
