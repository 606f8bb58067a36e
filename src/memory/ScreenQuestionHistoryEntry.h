#pragma once

#include "base/Dates.h"
#include "base/Ids.h"
#include "live/values/ScreenAnalysis.h"

// A question about the screen with its answer, filed under a thread of work.
struct ScreenQuestionHistoryEntry {
    QUuid id;
    QUuid workThreadID; // an entry stored without one is a thread of its own
    QString workThreadTitle;
    QDateTime askedAt;
    QString questionText;
    QString answerText; // short
    QString detailText; // the full answer; may equal the short one
    GeminiScreenAnalysisConfidence confidence = GeminiScreenAnalysisConfidence::Low;
    QString model;
    bool didUpdateWorkingContext = false;
    bool didUpdatePlan = false;

    bool hasSeparateDetail() const;
    QString copyText() const;
    // The title itself, else the question's beginning.
    static QString threadTitle(const QString& title, const QString& question);

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("work_thread_id", self.workThreadID, IfAbsent::KeepInitial);
        field("work_thread_title", self.workThreadTitle, IfAbsent::KeepInitial);
        field("asked_at", self.askedAt);
        field("question_text", self.questionText);
        field("answer_text", self.answerText);
        field("detail_text", self.detailText);
        field("confidence", self.confidence);
        field("model", self.model);
        field("did_update_working_context", self.didUpdateWorkingContext);
        field("did_update_plan", self.didUpdatePlan);
    }
    bool operator==(const ScreenQuestionHistoryEntry&) const = default;
};

template <>
struct JsonValue<ScreenQuestionHistoryEntry> {
    static ScreenQuestionHistoryEntry read(const Json& json);
    static Json write(const ScreenQuestionHistoryEntry& entry) { return writeRecord(entry); }
};
