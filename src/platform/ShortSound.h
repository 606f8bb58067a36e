#pragma once

#include <QString>

#include <memory>

// A sound that is played as a whole.
class ShortSound {
public:
    virtual ~ShortSound() = default;
    // From its start, also when it is playing already. Never waits for the sound server. Silent
    // where there is no such file or no sound at all.
    virtual void play() = 0;

    // A wave file with samples of 16 bits.
    static std::unique_ptr<ShortSound> fromFile(const QString& path, double volume);
};
