#include "Topics.h"

#include "Wish.h"

#include "base/JsonText.h"
#include "base/Text.h"

#include <QFile>

const Topic& Topic::of(const QString& text)
{
    static const auto topics = [] {
        QFile file(":/answers/topics.json");
        if (!file.open(QFile::ReadOnly)) throw std::runtime_error("topics.json is missing");
        return fromJson<std::vector<Topic>>(parseJson(file.readAll()));
    }();
    const Topic* found = &topics.back();
    qsizetype place = text.size();
    for (const Topic& topic : topics) {
        if (topic.name.isEmpty()) continue;
        if (const auto match = anyCase(topic.words).match(text);
            match.hasMatch() && match.capturedStart() < place) {
            found = &topic;
            place = match.capturedStart();
        }
    }
    return *found;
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
    static const auto article = anyCase("^(?:an?|the|my|our)\\s+");
    static const QRegularExpression lastWord("[\\s,]+\\S*$");
    QString title = subjectOf(request).remove(article).trimmed();
    if (title.size() > 60) title = firstCharacters(title, 60).remove(lastWord);
    if (!title.isEmpty()) title[0] = title[0].toUpper();
    return title;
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

QString quotedAtEnd(const QString& text)
{
    static const QRegularExpression end("[.!?…。！？]\"?$");
    return "\"" + text + (text.contains(end) ? "\"" : "\".");
}
