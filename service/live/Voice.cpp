#include "Voice.h"

#include "memory/LooseComparison.h"
#include "service/RunProgram.h"

#include <QtEndian>

using namespace std::chrono_literals;

namespace {

constexpr qsizetype headerSize = 44; // of a WAV file
constexpr qsizetype pieceSize = Voice::sampleRate * 2 / 5;
constexpr auto pieceTime = 40ms;

QByteArray resampled(const QByteArray& wav)
{
    if (wav.size() <= headerSize) return {};
    const double rate = qFromLittleEndian<quint32>(wav.data() + 24);
    const auto sample = [&wav, last = (wav.size() - headerSize) / 2 - 1](qsizetype index) {
        return qFromLittleEndian<qint16>(wav.data() + headerSize + 2 * std::min(index, last));
    };
    QByteArray sound(qsizetype((wav.size() - headerSize) / 2 * Voice::sampleRate / rate) * 2, 0);
    for (qsizetype index = 0; index < sound.size() / 2; ++index) {
        const double place = double(index) * rate / Voice::sampleRate;
        const double part = place - std::floor(place);
        const double value =
            sample(qsizetype(place)) * (1 - part) + sample(qsizetype(place) + 1) * part;
        qToLittleEndian(qint16(value), sound.data() + 2 * index);
    }
    return sound;
}

}

Task<QByteArray> Voice::soundOf(QString text, std::stop_token stop)
{
    // The text goes in by the standard input, where nothing in it is taken for an option.
    const QStringList arguments{"--stdin", "--stdout", "-v", isChinese(text) ? "cmn" : "en"};
    const auto wav = co_await runProgram("espeak-ng", arguments, text.toUtf8(), stop);
    co_return wav ? resampled(*wav) : QByteArray();
}

std::chrono::milliseconds Voice::duration(const QByteArray& sound)
{
    return std::chrono::milliseconds(sound.size() / 2 * 1000 / sampleRate);
}

Task<> Voice::stream(
    Clock& clock, QString text, QByteArray sound, Pieces pieces, Send send, std::stop_token stop)
{
    qsizetype told = 0;
    for (qsizetype start = 0; start < std::max<qsizetype>(sound.size(), 1); start += pieceSize) {
        const QByteArray piece = sound.mid(start, pieceSize);
        const bool isLast = start + pieceSize >= sound.size();
        qsizetype end = isLast ? text.size() : text.size() * (start + pieceSize) / sound.size();
        const auto isInside = [&] {
            return pieces == Pieces::Words ? text[end] != ' ' : text[end].isLowSurrogate();
        };
        while (end < text.size() && isInside()) ++end;
        send(piece, text.mid(told, std::max<qsizetype>(end - told, 0)));
        told = std::max(told, end);
        co_await clock.sleep(pieceTime, stop);
    }
}
