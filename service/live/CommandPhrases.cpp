#include "CommandPhrases.h"

#include <cmath>
#include <map>
#include <random>

namespace {

const std::map<QString, QString> lists = {
    {"please", "(please|can you|could you|would you|i want you to|||||)"},
    {"goal", "(for {subject}|for {subject}|to {deed})"},
    {"subject", "({thing}|{thing}|{thing} {purpose}|{doing})"},
    {"thing",
        "(a|a|my|my|our|the|a {kind}|my {kind}|) (blog|website|web site|home "
        "page|portfolio|landing "
        "page|video|clip|trailer|app|program|tool|product|startup|presentation|talk|speech|pitch|"
        "interview|job interview|job application|resume|course|exam|book|game|shop|online shop|"
        "newsletter|podcast|garden|kitchen|party|birthday party|wedding|trip|holiday|vacation|"
        "weekend|move|marathon|song|story|report|thesis|essay|budget|project|business|database|"
        "server|team meeting|meeting|workshop|dinner|house|room|photo album|diary)"},
    {"kind",
        "(new|small|little|big|simple|better|personal|short|long|first|next|own|product|travel|"
        "food|"
        "photo|company|weather|music|family|summer)"},
    {"purpose",
        "(about {topic}|for {people}|with {people}|in {place}|for the {time}|this {time}|next "
        "{time})"},
    {"people",
        "(my friends|my family|my company|my team|my mother|beginners|children|students|customers|"
        "our clients|the school)"},
    {"place", "(the garden|italy|spain|france|japan|london|paris|the mountains|the city)"},
    {"time", "(week|month|weekend|summer|year|winter|evening)"},
    {"topic",
        "(cooking|travel|music|gardening|photography|history|science|art|sports|food|books|animals|"
        "programming|computers|space|birds|bread|coffee|fitness|health|money|climate|movies)"},
    {"skill",
        "(spanish|english|french|german|italian|japanese|chinese|piano|guitar|the piano|the guitar|"
        "drawing|cooking|swimming|singing|dancing|programming|python|java|javascript|math|chess|"
        "photography|writing|to swim|to cook|to draw|to write|to code|to drive|to sing|to dance)"},
    {"deed",
        "(learn {skill}|build {thing}|make {thing}|write {thing}|start {thing}|create "
        "{thing}|design "
        "{thing}|publish {thing}|set up {thing}|prepare {thing}|finish {thing}|record {thing}|plan "
        "{thing}|run a marathon|get fit|save money|read more|exercise every day|find a job|lose "
        "weight|clean the house|paint the kitchen|install linux|set up claude code)"},
    {"doing",
        "(learning {skill}|building {thing}|making {thing}|writing {thing}|starting "
        "{thing}|running a "
        "marathon|getting fit|saving money|moving to a new city|moving house|cleaning the house)"},
};

// Walks through a pattern and appends one sentence of it.
class Expansion {
public:
    Expansion(std::mt19937& random, QString& sentence) : m_random(random), m_sentence(sentence) { }

    void expand(const QString& pattern)
    {
        for (qsizetype place = 0; place < pattern.size(); ++place) {
            if (pattern[place] == '{') {
                const auto end = pattern.indexOf('}', place);
                expand(lists.at(pattern.mid(place + 1, end - place - 1)));
                place = end;
            } else if (pattern[place] == '(') {
                place = expandOneOf(pattern, place + 1);
            } else {
                m_sentence += pattern[place];
            }
        }
    }

private:
    // Gives the place of the closing bracket.
    qsizetype expandOneOf(const QString& pattern, qsizetype start)
    {
        QStringList alternatives{""};
        qsizetype place = start;
        for (int depth = 0; depth > 0 || pattern[place] != ')'; ++place) {
            const QChar character = pattern[place];
            depth += (character == '(') - (character == ')');
            if (depth == 0 && character == '|')
                alternatives += "";
            else
                alternatives.last() += character;
        }
        // No distribution of the library: they differ from one to the next.
        expand(alternatives[qsizetype(m_random() % std::size_t(alternatives.size()))]);
        return place;
    }

    std::mt19937& m_random;
    QString& m_sentence;
};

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
    for (int number = 0; number < count; ++number) {
        QString sentence;
        Expansion(random, sentence).expand(patterns[std::size_t(number) % patterns.size()]);
        sentences.push_back(sentence.split(' ', Qt::SkipEmptyParts));
    }
    return sentences;
}

QByteArray CommandPhrases::languageModel(const std::vector<QStringList>& sentences)
{
    return Trigrams(sentences).text();
}
