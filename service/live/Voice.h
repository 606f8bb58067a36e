#pragma once

#include "base/Clock.h"

#include <QByteArray>

// Speech as the providers send it: 16-bit samples at 24 kHz, one channel.
namespace Voice {

constexpr int sampleRate = 24000;

// Empty when the speech program can't be run.
Task<QByteArray> soundOf(QString text, std::stop_token stop);

std::chrono::milliseconds duration(const QByteArray& sound);

// Where the pieces of a transcript end: Gemini sends whole words, OpenAI any letters.
enum class Pieces { Words, Letters };

// Hands over the sound with its words piece by piece, five times as fast as it plays.
using Send = std::function<void(const QByteArray& sound, const QString& words)>;
Task<> stream(
    Clock& clock, QString text, QByteArray sound, Pieces pieces, Send send, std::stop_token stop);

}
