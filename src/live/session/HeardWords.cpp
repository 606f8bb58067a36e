#include "HeardWords.h"

#include <QtEndian>

using namespace std::chrono_literals;

namespace {
constexpr std::chrono::milliseconds transcriptionTime = 3s;
constexpr std::chrono::milliseconds behindAnswer = 1s;
constexpr int syllablePieces = 6; // of 10 ms
}

void HeardWords::reset()
{
    m_place = std::nullopt;
    m_utterancePlaces.clear();
    m_spokenAt = std::nullopt;
    m_meter = std::nullopt;
    m_unmeasured.clear();
}

bool HeardWords::areAwaited() const
{
    return (m_spokenAt && m_spokenAt->msecsTo(m_clock.now()) < transcriptionTime.count())
        || (m_place && !m_place->hasWords && !m_place->answeredAt);
}

Task<> HeardWords::arrival(std::stop_token stop)
{
    m_arrival = {};
    Deadline deadline(m_clock, transcriptionTime, stop);
    try {
        co_await m_arrival.result(deadline.token());
    } catch (const Cancelled&) {
        if (!deadline.hasPassed()) throw;
    }
}

bool HeardWords::hearSound(const QByteArray& pcm16, int sampleRate)
{
    if (m_place && m_place->answeredAt) releasePlace();
    if (!m_meter) m_meter.emplace(sampleRate);
    bool isVoice = false;
    for (qsizetype at = 0; at + 1 < pcm16.size(); at += 2) {
        m_unmeasured.push_back(float(qFromLittleEndian<qint16>(pcm16.constData() + at)) / 32768);
        if (std::ssize(m_unmeasured) < sampleRate / 100) continue;
        m_meter->hear(m_unmeasured);
        m_unmeasured.clear();
        isVoice |= m_meter->voicedPieces() >= syllablePieces;
    }
    if (isVoice) m_spokenAt = m_clock.now();
    return isVoice;
}

void HeardWords::endSpeech()
{
    m_place = std::nullopt;
    holdPlace();
    m_place->awaitsName = true;
    if (!m_place->hasWords) m_spokenAt = m_clock.now();
}

void HeardWords::endSpeech(const QString& utteranceID)
{
    if (m_utterancePlaces.contains(utteranceID)) return;
    // The talk key has held its place already, and something may have been typed since.
    if (!m_place || !m_place->awaitsName) endSpeech();
    m_place->awaitsName = false;
    m_spokenAt = m_clock.now();
    m_utterancePlaces[utteranceID] = m_place->entryID;
}

void HeardWords::holdPlace()
{
    if (m_place) return;
    const qint64 entryID = m_transcripts.reserveUserEntry();
    m_place = {.entryID = entryID, .hasWords = m_transcripts.isBeingSpoken(entryID)};
    m_endOfLastSpeech = m_clock.now();
}

void HeardWords::endAnswer()
{
    if (m_place && !m_place->answeredAt) m_place->answeredAt = m_clock.now();
}

void HeardWords::releasePlace()
{
    const bool mayWordsFollow = m_place && !m_place->hasWords && m_place->answeredAt
        && m_place->answeredAt->msecsTo(m_clock.now()) < behindAnswer.count();
    if (!mayWordsFollow) m_place = std::nullopt;
}

void HeardWords::beginSpeech()
{
    if (m_place && (m_place->hasWords || m_place->answeredAt)) releasePlace();
}

HeardWords::Words HeardWords::addPiece(const QString& piece)
{
    return add(piece, m_place ? std::optional(m_place->entryID) : std::nullopt);
}

HeardWords::Words HeardWords::addUtterance(const QString& utteranceID, const QString& text)
{
    const auto place = m_utterancePlaces.extract(utteranceID);
    const QString piece = ' ' + text; // it repeats nothing of the one before
    return place ? add(piece, place.mapped()) : addPiece(piece);
}

HeardWords::Words HeardWords::add(const QString& text, std::optional<qint64> entryID)
{
    if (entryID)
        m_transcripts.insertUserChunk(text, *entryID);
    else
        m_transcripts.appendChunk(text, GeminiLiveTranscriptSpeaker::User);
    if (m_place && m_place->entryID == entryID) m_place->hasWords = true;
    if (m_utterancePlaces.empty()) {
        m_spokenAt = std::nullopt;
        m_arrival.resolve(true);
    }
    return entryID ? Words::Late : Words::New;
}
