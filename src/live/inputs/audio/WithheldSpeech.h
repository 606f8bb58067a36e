#pragma once

#include <QByteArrayList>

#include <deque>

// Keeps what the microphone hears while the model speaks. None of it may reach the model, until it
// turns out that the user has begun to speak over it: then it counts from their first word on.
class WithheldSpeech {
public:
    // `isUser` tells whether somebody was heard beside the voice.
    void keep(const QByteArray& sound, double seconds, bool isUser);
    // All so far was heard again, and this is what the user said in it.
    void replace(const QByteArray& speech);
    // What the user has said so far; nothing when they are silent.
    QByteArrayList take();

private:
    struct Piece {
        QByteArray sound;
        double seconds;
        bool isUser;
    };
    std::deque<Piece> m_pieces;
    QByteArray m_speech; // before them
};
