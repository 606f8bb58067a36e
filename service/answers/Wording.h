#pragma once

#include <QRegularExpression>

#include <optional>
#include <random>
#include <vector>

// What somebody said or typed, word by word as wordings are written: in small letters, "i am" for
// "I'm", "can you" for "I was wondering if you could", and without the words that change nothing,
// such as "the" and "please".
class PlainWords {
public:
    explicit PlainWords(const QString& text);

    // Each with a space behind it.
    const QString& text() const { return m_text; }
    // How the words between two places of text() were written.
    QString written(qsizetype start, qsizetype end) const;
    // Whether one of them denies something or puts it off: "not", "never", "when".
    bool holdBack() const;
    // Where each begins in what was written.
    std::vector<qsizetype> starts() const;

private:
    // Whether the text so far ends so.
    bool readEndAs(const QRegularExpression& end, const QString& words);

    struct Word {
        qsizetype place; // in m_text
        qsizetype start;
        qsizetype end;
    };
    QString m_written;
    QString m_text;
    std::vector<Word> m_words;
};

// Ways to say one thing, from the first word to the last. A pattern gives alternatives in brackets,
// "(show|give) me (a|the|) plan", and names lists that many patterns share: "{please}". Some lists
// are open: "{thing}" stands for any words that hold nothing back.
//
// The same pattern tells what a text asks for and what the ear expects.
class Wording {
public:
    explicit Wording(const QString& pattern);

    // What the words are about, as it was written; it may be empty. None when they say something
    // else.
    std::optional<QString> subjectIn(const PlainWords& words) const;

    // One of the pattern's sentences, as people would speak it.
    static QStringList example(const QString& pattern, std::mt19937& random);

private:
    QRegularExpression m_expression;
};
