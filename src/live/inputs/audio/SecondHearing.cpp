#include "SecondHearing.h"

#include "BargeInDetector.h"

#include <algorithm>

namespace {
// In pieces
constexpr size_t beforeVoice = 30;
constexpr size_t mostKept = 400;
constexpr size_t beforeNoticed = 60; // so much may be said before it stands out
constexpr size_t heardAtOnce = 15;

constexpr size_t rounds = 3; // two to learn more of the room, and one to listen
}

float SecondHearing::follow(std::span<const float> captured, const EchoTracker& echo,
    const SpeechOverVoice& speech, float loudness, bool isBelieved)
{
    m_pieces.push_back(
        {echo.lastPlayed(), {captured.begin(), captured.end()}, speech.sound(), loudness});
    const bool hadEcho = std::exchange(m_hadEcho, echo.mayHaveEcho());
    if (m_hearing) {
        for (size_t i = 0; i < heardAtOnce; ++i) {
            if (hearNext()) continue;
            if (m_hearing->echo.wasSteady()) findSpeech(); // or it may be the voice
            m_hearing.reset();
            m_pieces.clear();
            break;
        }
        return 0;
    }
    const bool isLearning = echo.isLost() && !echo.knowsRoom();
    if (!m_isKeeping) {
        m_isKeeping = isLearning && !hadEcho;
        if (m_pieces.size() > beforeVoice) m_pieces.pop_front();
    } else if (!isLearning || m_pieces.size() >= mostKept) {
        m_isKeeping = false;
        if (isBelieved)
            m_hearing.emplace(Hearing{echo, speech, m_pieces.size()});
        else
            m_pieces.clear();
    }
    return loudness;
}

// False when all is heard.
bool SecondHearing::hearNext()
{
    auto& [echo, speech, pieceCount, done] = *m_hearing;
    const bool isListening = done / pieceCount == rounds - 1;
    if (done % pieceCount == 0) {
        echo.rewind(pieceCount);
        if (isListening) {
            echo.trustRoom();
            speech.trustRoom();
        }
    }
    Piece& piece = m_pieces[done % pieceCount];
    echo.hearAgain(piece.played, piece.captured);
    if (isListening) {
        piece.loudness = speech.hear(echo);
        piece.said = speech.sound();
    }
    return ++done < rounds * pieceCount;
}

void SecondHearing::findSpeech()
{
    BargeInDetector detector;
    size_t noticed = 0;
    while (
        noticed < m_pieces.size() && !detector.hears(powerLevel(m_pieces[noticed].loudness), 0.01))
        ++noticed;
    if (noticed == m_pieces.size()) return;
    for (size_t i = noticed - std::min(noticed, beforeNoticed); i < m_pieces.size(); ++i)
        m_missedSpeech.insert(
            m_missedSpeech.end(), m_pieces[i].said.begin(), m_pieces[i].said.end());
}
