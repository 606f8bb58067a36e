#include "Voice.h"

#include <QProcess>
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

bool isChinese(const QString& text)
{
    return std::ranges::any_of(
        text, [](QChar character) { return character.script() == QChar::Script_Han; });
}

}

Task<QByteArray> Voice::soundOf(QString text, std::stop_token stop)
{
    const Promise<bool> ended;
    QProcess process;
    QObject::connect(&process, &QProcess::finished, [ended] { ended.resolve(true); });
    QObject::connect(&process, &QProcess::errorOccurred, [ended] { ended.resolve(false); });
    const auto end = qScopeGuard([&process] {
        process.kill();
        process.waitForFinished();
    });
    // The text goes in by the standard input, where nothing in it is taken for an option.
    process.start("espeak-ng", {"--stdin", "--stdout", "-v", isChinese(text) ? "cmn" : "en"});
    process.write(text.toUtf8());
    process.closeWriteChannel();
    if (!co_await ended.result(stop)) {
        qWarning("The live model has no voice: %s", qPrintable(process.errorString()));
        co_return QByteArray();
    }
    co_return resampled(process.readAllStandardOutput());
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
