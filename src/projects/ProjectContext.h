#pragma once

#include "QuillfernProject.h"
#include "memory/SessionInstructions.h"

// What a project's context holds beside notes for the server: how the live model is to go about its
// sessions, and what has come of the work so far.
//
// No instructions and none yet known are two things: guided projects of earlier versions have none
// stored, and can be asked for them.

using ProjectContext = std::map<QString, QString>;

SessionInstructions sessionInstructions(const QuillfernProject& project);
bool hasKnownInstructions(const QuillfernProject& project);
// The guide is the project itself, so only its launch id is kept.
ProjectContext withInstructions(ProjectContext context, const SessionInstructions& instructions);

// For a first project whose goal its user names in the talk.
QString welcomeInstructions();
QString welcomeSummary(); // of the project
// Nobody is welcomed twice. The user's own instructions stay.
ProjectContext withoutWelcome(ProjectContext context);

// What is told of the work so far, in this order. The summary is cut for what was decided, though
// not by more than half.
struct ProjectNotes {
    QString wished; // from the beginning
    QString said; // in talks without a summary
    QString summary;
    QString decided;
    bool arePlanners = false; // then the summary is the last planner's note, if they were told it
};
ProjectNotes projectNotes(const QuillfernProject& project, qsizetype length = 2000);
QString workingSummary(const QuillfernProject& project, qsizetype length = 2000);

// Whoever writes of a project replaces only what they have read.
// Who sums up a talk has read all that was said and noted, or what was `known` when they began.
// What they haven't read stays behind their summary.
ProjectContext withWorkingSummary(ProjectContext context, const QString& summary,
    const std::optional<ProjectContext>& known = std::nullopt);
// A planner reads only the beginning, and replaces no more than the last planner's note.
ProjectNotes plannersNotes(const std::optional<QuillfernProject>& project, const QString& told);
// Who answers has read what they were told.
ProjectContext withNotedSummary(ProjectContext context, QString summary, const ProjectNotes& told);
// What was said in talks without a summary stands before the last one, in one paragraph, until the
// next summary of a talk has read it.
QString unsummedWords(const QuillfernProject& project);
ProjectContext withUnsummedWords(ProjectContext context, const QString& words, const QDate& day);
// With the summary, for whoever writes the next one.
QString allNotes(const QuillfernProject& project);
ProjectContext withoutSummary(ProjectContext context); // for one who leaves that as it is
// Decisions hold longer than the rest of a summary, and what was wanted from the beginning longer
// than decisions.
ProjectContext withDecisions(
    ProjectContext context, const QStringList& decisions, const QDate& day);
ProjectContext withWishes(ProjectContext context, const QStringList& wishes, const QDate& day);

// Trimmed and cut, instructions to a length of their own.
ProjectContext normalizedContext(const ProjectContext& context);
// New details don't touch instructions, what was said and decided unless they bring others.
ProjectContext replacedContext(const ProjectContext& old, const ProjectContext& replacement);
