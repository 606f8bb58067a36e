#include "WithheldSpeech.h"

#include <utility>

namespace {
// In seconds
constexpr double longest = 2;
constexpr double longestPause = 0.35; // within speech
constexpr double quietBeginning = 0.2; // of a word, before it is noticed
}

void WithheldSpeech::keep(const QByteArray& sound, double seconds, bool isUser)
{
    m_pieces.push_back({sound, seconds, isUser});
    double kept = 0;
    for (const Piece& piece : m_pieces) kept += piece.seconds;
    for (; kept > longest; m_pieces.pop_front()) kept -= m_pieces.front().seconds;
}

void WithheldSpeech::replace(const QByteArray& speech)
{
    m_speech = speech;
    m_pieces.clear();
}

QByteArrayList WithheldSpeech::take()
{
    const auto pieces = std::exchange(m_pieces, {});
    QByteArrayList speech;
    if (!m_speech.isEmpty()) {
        speech << std::exchange(m_speech, {});
        for (const Piece& piece : pieces) speech << piece.sound;
        return speech;
    }
    qsizetype spoken = 0;
    double pause = 0;
    bool isUser = false;
    for (auto piece = pieces.rbegin(); piece != pieces.rend() && pause <= longestPause; ++piece) {
        speech.prepend(piece->sound);
        isUser |= piece->isUser;
        pause = piece->isUser ? 0 : pause + piece->seconds;
        if (pause <= quietBeginning) spoken = speech.size();
    }
    return isUser ? speech.last(spoken) : QByteArrayList();
}
