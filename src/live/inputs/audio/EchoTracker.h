#pragma once

#include "EchoPath.h"

#include <chrono>
#include <optional>

// Foretells the echo of what is played, at whatever delay it comes. The delay is another each time
// that the speaker's stream starts or runs dry, it jumps where the sound server loses something,
// and it creeps where two devices have two clocks. The room stays the same all the while, so what
// was learnt of it is only moved.
class EchoTracker {
public:
    // It works on the changes of a sound: each sample less this part of the one before. They tell
    // a delay better than deep tones do, and a room is learnt faster from them.
    static constexpr float emphasis = 0.8f;
    // Of a room, as the energy of two pieces. Something may be played from the beginning on.
    static constexpr float usualNoise = 3e-4f;

    // What was just sent to the speaker, at the path's rate.
    void addPlayed(std::span<const float> samples);
    // Forgets what was sent ahead.
    void dropPlayed() { m_played.resize(history); }
    // Drops what lies too far ahead, since the speaker's clock is faster than the microphone's.
    void keepPace();

    // The next 10 ms of the microphone, at a multiple of that rate. Only while our own voice is
    // played may what isn't known yet keep anybody from being heard.
    void hear(std::span<const float> captured, std::chrono::microseconds deviceLatency,
        bool isVoicePlaying = true);

    // These are of that piece, as changes. Nothing is left where the microphone has cut it off.
    const std::vector<float>& foretold() const { return m_foretold; }
    const std::vector<float>& left() const { return m_left; }
    bool mayHaveEcho() const { return m_silentPieces < echoPieces; }
    // Whatever is left may be our voice, for its delay or the room isn't known.
    bool isLost() const
    {
        return m_isVoicePlaying && mayHaveEcho() && (m_lostPieces > 0 || !knowsRoom());
    }
    bool knowsRoom() const { return m_toLearn == 0; }
    // Power of what is heard now of that sound.
    float playedPower() const { return m_playedPower; }

    // A copy can hear the last pieces again, from before the voice on, with what it knows by now.
    std::vector<float> lastPlayed() const;
    void rewind(size_t pieceCount);
    void hearAgain(std::span<const float> played, std::span<const float> captured);
    void trustRoom() { m_toLearn = 0; }
    // Whether the room and its delay have explained the echo since it was rewound.
    bool wasSteady() const;

private:
    static constexpr size_t history = 2 * EchoPath::sampleRate;
    static constexpr int echoPieces = 35;
    static constexpr int wholeRoom = 300;

    void advance(std::chrono::microseconds deviceLatency);
    void take(std::span<const float> captured);
    std::vector<float> played(double delay, size_t count) const;
    void foretell();
    void judge(bool isVoice);
    float faint() const;
    void search();
    std::optional<double> betterDelay(const Spectrum& played) const;
    std::optional<double> delayOfLeft(std::vector<float> played);
    double delayAt(double place) const;
    void addSigns(int count);
    void jumpTo(double delay);
    void relearnAt(double delay);
    void moveTo(double delay);
    void followCreep();

    EchoPath m_path;
    std::vector<float> m_played = std::vector<float>(history); // up to this piece, then sent ahead
    float m_lastPlayedSample = 0;
    float m_lastHeardSample = 0;
    int m_silentPieces = echoPieces;
    bool m_isVoicePlaying = false;
    float m_playedPower = 0;

    // In samples
    int m_latency = 0; // as it was told
    // At which the path begins. The last samples that were sent can't be placed before more follow.
    double m_delay = EchoPath::sampleRate / 1000;
    double m_creep = 0; // in each piece
    int m_piecesSinceJump = 0;

    // Of this piece
    std::vector<float> m_heard, m_foretold, m_left;
    std::vector<bool> m_isClipped;

    std::vector<float> m_lastHeard, m_lastLeft;
    // Energies of two pieces
    float m_noise = usualNoise;
    float m_recentHeard = 0; // the most; it fades
    float m_recentLeft = 0;

    int m_amissPieces = 0; // in a row: more was left than a known room leaves
    std::vector<float> m_likeness; // of what is left to what was played, for each delay
    int m_signs = 0; // that it is the echo which is left
    int m_timesEchoWasLeft = 0; // since it was rewound
    int m_lostPieces = 0; // still to come
    int m_toLearn = wholeRoom; // in pieces of voice; those that are well foretold count more
};
