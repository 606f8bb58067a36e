#pragma once

#include "base/Localized.h"
#include "memory/GeminiLiveWorkflowMemoryEntry.h"
#include "memory/QuillfernUserProfileSnapshot.h"

// How far the summary of the session that is ending has come.
struct GeminiLiveSessionSummaryState {
    enum Phase { Idle, Summarizing, Available, Failed };

    Phase phase = Idle;
    QString message; // why it failed

    bool operator==(const GeminiLiveSessionSummaryState&) const = default;
};

template <>
inline constexpr auto namesOf<GeminiLiveSessionSummaryState::Phase> =
    std::to_array<Name<GeminiLiveSessionSummaryState::Phase>>(
        {{GeminiLiveSessionSummaryState::Idle, "idle"},
            {GeminiLiveSessionSummaryState::Summarizing, "summarizing"},
            {GeminiLiveSessionSummaryState::Available, "available"},
            {GeminiLiveSessionSummaryState::Failed, "failed"}});

struct GeminiLiveSessionSummary {
    QString titleText = localized("Session summary");
    QString summaryText;
    QStringList completedItems;
    QStringList decisions;
    QStringList blockers;
    QStringList nextSteps;
    std::optional<GeminiLiveWorkflowMemoryUpdate> memoryUpdate;
    std::vector<UserProfileFact> profileFacts;

    // Cleaned and cut; none when it has no content.
    std::optional<GeminiLiveSessionSummary> normalized() const;
    // Title, memory update and facts alone are no content.
    bool hasContent() const;
    QString displayText() const;
    // For the model of the next session: what it has to know first comes first.
    QString memoryText(const QDate& day) const;

    // Where no summary could be written, the conversation itself is kept for the next session. The
    // title tells, and readers are spared the text.
    static QString memoryTitle();
    bool isWritten() const { return titleText != memoryTitle(); }
    GeminiLiveSessionSummary forReading() const;

    static void fields(auto& self, auto&& field)
    {
        field("titleText", self.titleText, IfAbsent::KeepInitial);
        field("summaryText", self.summaryText, IfAbsent::KeepInitial);
        field("completedItems", self.completedItems, IfAbsent::KeepInitial);
        field("decisions", self.decisions, IfAbsent::KeepInitial);
        field("blockers", self.blockers, IfAbsent::KeepInitial);
        field("nextSteps", self.nextSteps, IfAbsent::KeepInitial);
        field("memoryUpdate", self.memoryUpdate);
        field("profileFacts", self.profileFacts, IfAbsent::KeepInitial);
    }
    bool operator==(const GeminiLiveSessionSummary&) const = default;
};
