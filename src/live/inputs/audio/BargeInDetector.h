#pragma once

#include <deque>

// Tells when the user speaks over the model, from the levels of what the microphone hears while
// the model's voice is taken out. That leaves gaps in the user's speech, so the mean of a moment
// decides.
class BargeInDetector {
public:
    bool hears(double level, double seconds);
    void forget() { m_recent.clear(); }

private:
    struct Sound {
        double level, seconds;
    };
    std::deque<Sound> m_recent;
};
