#pragma once

#include "SpeechOverVoice.h"

#include <utility>

// Nobody is heard over a voice from which the room is still to be learnt. So that sound is kept
// until the room is known or the voice has ended, and then heard again, a little with each piece.
class SecondHearing {
public:
    // Once for each piece, after both have heard it. Returns `loudness`, or 0 while it is open
    // whether something else was said first. To hear again is much work, so that is left where the
    // result wouldn't be believed.
    float follow(std::span<const float> captured, const EchoTracker& echo,
        const SpeechOverVoice& speech, float loudness, bool isBelieved);
    // From the first word up to now, at the path's rate. Empty unless somebody was just found.
    std::vector<float> takeMissedSpeech() { return std::exchange(m_missedSpeech, {}); }

private:
    struct Piece {
        std::vector<float> played, captured;
        std::vector<float> said; // without the voice
        float loudness;
    };
    struct Hearing {
        EchoTracker echo;
        SpeechOverVoice speech;
        size_t pieceCount; // those that follow were heard well
        size_t done = 0; // in all rounds
    };

    bool hearNext();
    void findSpeech();

    std::deque<Piece> m_pieces;
    bool m_hadEcho = false;
    bool m_isKeeping = false;
    std::optional<Hearing> m_hearing;
    std::vector<float> m_missedSpeech;
};
