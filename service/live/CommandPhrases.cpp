#include "CommandPhrases.h"

#include "service/answers/Wording.h"

#include <cmath>
#include <map>

namespace {

// Up to three words, by their numbers; those that are not there are -1.
using Words = std::array<int, 3>;

struct History {
    int count = 0; // of all words that follow it
    int kinds = 0; // of different ones
    // What is left for words that never followed, after Witten and Bell
    double rest() const { return double(kinds) / (count + kinds); }
};

class Trigrams {
public:
    explicit Trigrams(const std::vector<QStringList>& sentences)
    {
        for (const QStringList& sentence : sentences) {
            Words last{-1, -1, numberOf("<s>")};
            for (const QString& word : sentence + QStringList("</s>")) {
                last = {last[1], last[2], numberOf(word)};
                count({last[2], -1, -1});
                count({last[1], last[2], -1});
                if (last[0] >= 0) count(last);
            }
        }
    }

    QByteArray text() const
    {
        std::array<QByteArray, 3> sections;
        std::array<int, 3> sizes{1, 0, 0};
        // Begins sentences only, so it never follows a word.
        sections[0] = line(-99, {0, -1, -1});
        for (const auto& [words, count] : m_counts) {
            const std::size_t order = orderOf(words);
            ++sizes[order];
            sections[order] += line(std::log10(probability(words)), words);
        }
        QByteArray text = "\\data\\\n";
        for (int order = 0; order < 3; ++order)
            text += QString("ngram %1=%2\n").arg(order + 1).arg(sizes[order]).toLatin1();
        for (int order = 0; order < 3; ++order)
            text += QString("\n\\%1-grams:\n").arg(order + 1).toLatin1() + sections[order];
        return text + "\n\\end\\\n";
    }

private:
    static std::size_t orderOf(const Words& words) { return words[2] >= 0 ? 2 : words[1] >= 0; }

    int numberOf(const QString& word)
    {
        const auto [found, isNew] = m_numbers.try_emplace(word, int(m_words.size()));
        if (isNew) m_words.push_back(word.toLatin1());
        return found->second;
    }
    void count(Words words)
    {
        const bool isNew = m_counts[words]++ == 0;
        words[orderOf(words)] = -1;
        History& history = m_histories[words];
        ++history.count;
        history.kinds += isNew;
    }

    double probability(const Words& words) const
    {
        const std::size_t order = orderOf(words);
        Words before = words;
        before[order] = -1;
        const History& history = m_histories.at(before);
        const double shorter =
            order == 0 ? 1.0 / double(m_words.size()) : probability({words[1], words[2], -1});
        return m_counts.at(words) / double(history.count + history.kinds)
            + history.rest() * shorter;
    }

    QByteArray line(double logarithm, const Words& words) const
    {
        QByteArray line = QByteArray::number(logarithm, 'f', 4);
        for (const int word : words)
            if (word >= 0) line += " " + m_words[std::size_t(word)];
        if (orderOf(words) < 2) {
            const auto history = m_histories.find(words);
            const double rest = history == m_histories.end() ? 1 : history->second.rest();
            line += " " + QByteArray::number(std::log10(rest), 'f', 4);
        }
        return line + "\n";
    }

    std::map<QString, int> m_numbers;
    std::vector<QByteArray> m_words;
    std::map<Words, int> m_counts;
    std::map<Words, History> m_histories;
};

}

std::vector<QStringList> CommandPhrases::sentences(
    const std::vector<const char*>& patterns, int count)
{
    std::mt19937 random(1);
    std::vector<QStringList> sentences;
    for (int number = 0; number < count; ++number)
        sentences.push_back(
            Wording::example(patterns[std::size_t(number) % patterns.size()], random));
    return sentences;
}

QByteArray CommandPhrases::languageModel(const std::vector<QStringList>& sentences)
{
    return Trigrams(sentences).text();
}
