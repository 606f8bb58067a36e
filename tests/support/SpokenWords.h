#pragma once

#include <QProcess>
#include <QTemporaryDir>
#include <QtEndian>

// The 16-bit samples of a plain mono file, at another rate.
inline QByteArray soundOfWav(const QByteArray& wav, int sampleRate)
{
    const auto* samples = wav.constData() + 44;
    const qsizetype count = (wav.size() - 44) / 2;
    const double rate = qFromLittleEndian<quint32>(wav.constData() + 24);
    QByteArray sound(qsizetype(double(count) * sampleRate / rate) * 2, 0);
    for (qsizetype index = 0; index < sound.size() / 2; ++index) {
        const double place = double(index) * rate / sampleRate;
        const auto before = qsizetype(place);
        const double part = place - double(before);
        const auto sample = [&](qsizetype at) {
            return qFromLittleEndian<qint16>(samples + 2 * std::min(at, count - 1));
        };
        qToLittleEndian(qint16(sample(before) * (1 - part) + sample(before + 1) * part),
            sound.data() + 2 * index);
    }
    return sound;
}

// English words in a voice of flite's, which speaks clearly, as 16-bit samples.
inline QByteArray spokenWords(const QString& words, int sampleRate, const QString& voice = "slt")
{
    const QTemporaryDir folder;
    QFile file(folder.filePath("speech.wav"));
    if (QProcess::execute("flite", {"-voice", voice, "-t", words, "-o", file.fileName()}) != 0
        || !file.open(QFile::ReadOnly))
        throw std::runtime_error("flite doesn't speak");
    return soundOfWav(file.readAll(), sampleRate);
}
