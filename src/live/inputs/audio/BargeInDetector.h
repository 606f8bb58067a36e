#pragma once

#include <deque>

// From 0 to 1, which is far from the loudest sound.
double powerLevel(float rootMeanSquare);

// Tells when the user speaks over the model, from the levels of what is heard beside its voice.
// These are measured against the room already (`SpeechOverVoice`). There are gaps in them, so the
// mean of a moment decides.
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
