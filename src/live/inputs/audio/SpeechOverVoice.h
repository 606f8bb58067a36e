#pragma once

#include "EchoTracker.h"
#include "base/VoiceMeter.h"

// Tells what somebody says beside the voice that the speaker plays, and how loud, also where the
// microphone hears the speaker louder. The usual processing takes most of the user away, too. So
// this takes out little more than can be foretold of the echo, and measures for each band of
// frequencies how much of it is left when nobody speaks.
class SpeechOverVoice {
public:
    // Once for each piece that the tracker has heard. Returns the root mean square of what was said
    // a moment ago, as a usual microphone would hear it; 0 when it may as well be the voice or the
    // room.
    float hear(const EchoTracker& echo);
    // The piece before, without the voice.
    const std::vector<float>& sound() const { return m_sound.piece; }
    // Forgets how much was left of the echo while the room was learnt.
    void trustRoom();

private:
    // All are powers.
    struct Band {
        void hear(float power, float foretold, const EchoTracker& tracker);
        // What takes out the rest of the echo, if that is `surely` times as strong as expected.
        float gain(float power, float surely, const EchoTracker& tracker) const;

        float usual = 0;
        float noise = EchoTracker::usualNoise;
        float echo = 0; // fades as in a room
        float leftOfEcho = 1; // at most, as a part of it
    };
    // Makes a sound again of spectra, which are of its changes in the last two pieces.
    struct Overlap {
        void add(const Spectrum& spectrum);

        std::vector<float> piece = std::vector<float>(EchoPath::pieceSize);
        std::vector<float> rest = piece;
    };
    static constexpr size_t bandSize = 4;

    float loudness(const EchoTracker& echo);

    std::vector<float> m_left = std::vector<float>(2 * EchoPath::pieceSize);
    std::vector<float> m_foretold = m_left;
    std::vector<Band> m_bands{EchoPath::binCount / bandSize};
    Overlap m_sound;
    Overlap m_sure; // only what can't be the voice
    Overlap m_echo;
    float m_echoLoudness = 0; // fades
    VoiceMeter m_meter{EchoPath::sampleRate};
    int m_voicedPieces = 0; // for so many more it counts as a voice
    int m_loudPieces = 0; // in a row
    int m_quietPieces = 0; // since somebody spoke
    // Loudness is told late, since it takes a moment to find out that the echo has jumped.
    std::array<float, 6> m_held{};
};
