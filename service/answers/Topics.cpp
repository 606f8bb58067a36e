#include "Topics.h"

#include "Wish.h"

#include "base/JsonText.h"
#include "base/Text.h"

#include <QFile>

namespace {

const std::vector<Topic>& topics()
{
    static const auto all = [] {
        QFile file(":/answers/topics.json");
        if (!file.open(QFile::ReadOnly)) throw std::runtime_error("topics.json is missing");
        return fromJson<std::vector<Topic>>(parseJson(file.readAll()));
    }();
    return all;
}

struct Mention {
    const Topic* topic = nullptr;
    qsizetype start = 0;
    qsizetype end = 0;
};

Mention firstIn(const QString& text, qsizetype from)
{
    Mention first;
    for (const Topic& topic : topics()) {
        if (topic.name.isEmpty()) continue;
        const auto match = anyCase(topic.words).match(text, from);
        if (match.hasMatch() && (!first.topic || match.capturedStart() < first.start))
            first = {&topic, match.capturedStart(), match.capturedEnd()};
    }
    return first;
}

}

const Topic& Topic::of(const QString& text)
{
    Mention found = firstIn(text, 0);
    if (!found.topic) return topics().back();
    for (Mention next = found; next.topic && next.start <= found.end + 1;
        next = firstIn(text, found.end))
        found = next;
    return *found.topic;
}

const Topic* Topic::with(const QString& stepLabel)
{
    const auto found =
        std::ranges::find_if(topics(), [&](const Topic& topic) { return topic.step(stepLabel); });
    return found == topics().end() ? nullptr : &*found;
}

const TopicStep* Topic::step(const QString& label) const
{
    const auto found = std::ranges::find(steps, label, &TopicStep::label);
    return found == steps.end() ? nullptr : &*found;
}

QRegularExpression anyCase(const QString& pattern)
{
    return QRegularExpression(pattern, QRegularExpression::CaseInsensitiveOption);
}

QString subjectOf(const QString& request)
{
    if (const Wish wish = Wish::in(request); !wish.subject.isEmpty())
        return wish.subject.simplified();
    // Asked for their goal, people name any deed.
    static const auto opening = anyCase("^.*?\\b(?:i want|i'd like|i would like|help me) to\\s+");
    static const QRegularExpression ending("(?:,?\\s*please)?[\\s.!?]*$");
    QString subject = request.simplified();
    const QString whole = subject;
    subject.remove(opening).remove(ending);
    return subject.isEmpty() ? whole : subject;
}

QString titleOf(const QString& request)
{
    static const auto article = anyCase("^(?:an?|the|my|our)\\s+(?!own\\b)");
    static const QRegularExpression lastWord("[\\s,]+\\S*$");
    QString title = subjectOf(request).remove(article).trimmed();
    if (title.size() > 60) title = firstCharacters(title, 60).remove(lastWord);
    return capitalized(title);
}

QString stepID(const QString& label)
{
    static const QRegularExpression others("[^a-z0-9]+");
    QString id = label.toLower().remove('\'').replace(others, "-").left(60);
    if (id.startsWith('-')) id.remove(0, 1);
    if (id.endsWith('-')) id.chop(1);
    // Of a text in another script nothing is left.
    return id.isEmpty() ? "item-" + QString::number(qHash(label), 16) : id;
}

QString explained(const QString& stepLabel, const QString& detail)
{
    const Topic* const topic = detail.isEmpty() ? Topic::with(stepLabel) : nullptr;
    const QString known = topic ? topic->step(stepLabel)->detail : detail;
    return asSentence(stepLabel) + " "
        + (known.isEmpty() ? "I know no more about it." : asSentence(known));
}

QString capitalized(QString text)
{
    if (!text.isEmpty()) text[0] = text[0].toUpper();
    return text;
}

QString asSentence(const QString& text)
{
    static const QRegularExpression end("[.!?…。！？]\"?$");
    return text.contains(end) ? text : text + ".";
}

QString quotedAtEnd(const QString& text)
{
    return "\"" + text + (asSentence(text) == text ? "\"" : "\".");
}
