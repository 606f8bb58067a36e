#pragma once

#include "LiveTranscripts.h"
#include "base/Clock.h"
#include "base/VoiceMeter.h"

// Brings what the user said to its place in the transcript. Its words may come before the answer to
// it, in the middle of that or after its end, so the place is held from the end of the speech on.
class HeardWords {
public:
    HeardWords(LiveTranscripts& transcripts, Clock& clock)
        : m_transcripts(transcripts)
        , m_clock(clock)
    {
    }

    // Nothing more comes of what an earlier connection has heard.
    void reset();

    // Whether somebody has just spoken, or is being answered, whose words have not come yet.
    bool areAwaited() const;
    // Returns with the next words, or when they take too long.
    Task<> arrival(std::stop_token stop);

    // What goes to a provider that may not tell when somebody speaks. Tells whether it is a voice.
    bool hearSound(const QByteArray& pcm16, int sampleRate);
    void endSpeech();
    // Where the provider gives each utterance a name.
    void endSpeech(const QString& utteranceID);
    // The user may have spoken unnoticed: what comes next in the transcript stands after that.
    void holdPlace();
    void endAnswer();
    // Words from now on are new ones, unless the running answer still lacks its question.
    void beginSpeech();
    // Unless its words may still follow the end of their answer.
    void releasePlace();

    // Late are the words of a speech that is known to be over. They tell nothing of the present.
    enum class Words { New, Late };
    Words addPiece(const QString& piece);
    Words addUtterance(const QString& utteranceID, const QString& text);
    // At the latest. Late words were said before.
    const QDateTime& endOfLastSpeech() const { return m_endOfLastSpeech; }

private:
    struct Place {
        qint64 entryID = 0;
        bool awaitsName = false; // of an utterance that has ended
        bool hasWords = false;
        std::optional<QDateTime> answeredAt;
    };

    Words add(const QString& text, std::optional<qint64> entryID);

    LiveTranscripts& m_transcripts;
    Clock& m_clock;
    std::optional<Place> m_place; // of the last speech
    QDateTime m_endOfLastSpeech;
    std::map<QString, qint64> m_utterancePlaces; // until their words have come
    std::optional<QDateTime> m_spokenAt; // likewise
    std::optional<VoiceMeter> m_meter;
    std::vector<float> m_unmeasured;
    Promise<bool> m_arrival;
};
