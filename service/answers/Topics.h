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

    // The topic whose word comes first in the text.
    static const Topic& of(const QString& text);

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

// What a request is about: "blog" in "Make a plan for a blog, please."
QString subjectOf(const QString& request);
// As the title of a plan or a project: "Blog".
QString titleOf(const QString& request);
// The id of a step or project: "choose-the-subject".
QString stepID(const QString& label);

// In quotation marks, as the end of a sentence: with one full stop or the like, not two or none.
QString quotedAtEnd(const QString& text);
