#pragma once

#include "base/JsonRecord.h"

#include <QRegularExpression>

// What the service knows: a few kinds of work, each with the steps that lead through it and pages
// to read. Its answers are made of this.

struct TopicStep {
    QString label;
    QString detail;
    std::optional<QString> copyable; // a command

    static void fields(auto& self, auto&& field)
    {
        field("label", self.label);
        field("detail", self.detail);
        field("copyable", self.copyable);
    }
};

struct TopicSource {
    QString title;
    QString url;
    QString highlight;

    static void fields(auto& self, auto&& field)
    {
        field("title", self.title);
        field("url", self.url);
        field("highlight", self.highlight);
    }
};

struct Topic {
    QString name; // empty for the one that fits everything
    QString words; // a pattern of what people call it
    std::vector<TopicStep> steps;
    std::vector<TopicSource> sources;

    // The topic whose word comes first in the text; a "video app" is an app.
    static const Topic& of(const QString& text);
    // The one that a step is from; null for a step of somebody's own.
    static const Topic* with(const QString& stepLabel);
    const TopicStep* step(const QString& label) const;

    static void fields(auto& self, auto&& field)
    {
        field("name", self.name);
        field("words", self.words);
        field("steps", self.steps);
        field("sources", self.sources);
    }
};

// Patterns for what people say.
QRegularExpression anyCase(const QString& pattern);

// The rules know only English. Who writes Chinese is told so in Chinese.
inline const QString knowsOnlyEnglish = "我只聽得懂英文。請用英文說或輸入。";

// What a request is about: "blog" in "Make a plan for a blog, please."
QString subjectOf(const QString& request);
// As the title of a plan or a project: "Blog".
QString titleOf(const QString& request);
// The id of a step or project: "choose-the-subject".
QString stepID(const QString& label);

// The step, and the sentence that comes with it.
QString explained(const QString& stepLabel, const QString& detail);

QString capitalized(QString text);
// With one full stop or the like at the end, not two or none.
QString asSentence(const QString& text);
// The same for words in quotation marks.
QString quotedAtEnd(const QString& text);
