#pragma once

#include <QByteArray>
#include <QString>

#include <map>
#include <optional>

// Texts that would take the bridge too long. The page fetches each from an address of its own,
// which serves it once.
class LongTexts {
public:
    static bool isLong(const QByteArray& text) { return text.size() > 100'000; }

    QString addressFor(QByteArray text, const void* reader);
    std::optional<QByteArray> take(const QString& path);
    // What the reader hasn't fetched it never will.
    void forget(const void* reader);

private:
    struct Text {
        QByteArray text;
        const void* reader;
    };
    std::map<QString, Text> m_texts; // by path
    int m_count = 0;
};
