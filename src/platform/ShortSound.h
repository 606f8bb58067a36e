#pragma once

#include <QUrl>

#include <memory>

// A sound that is played as a whole.
class ShortSound {
public:
    virtual ~ShortSound() = default;
    // From its start, also when it is playing already. Silent where there is no such file or no
    // sound at all.
    virtual void play() = 0;

    static std::unique_ptr<ShortSound> fromFile(const QUrl& file, double volume);
};
