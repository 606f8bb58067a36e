#pragma once

#include "ServiceGate.h"
#include "support/CompanionStage.h"

#include <gtest/gtest.h>

// All that a program shows of its user: the records of each kind as texts.
using Shown = std::map<std::string, std::set<std::string>>;

inline Shown shownBy(
    const CompanionMemory& memory, const GeminiLiveWorkflowMemoryStore::Entries& workflowMemory)
{
    Shown shown;
    const auto add = [&shown](const char* kind, const auto& records) {
        for (const auto& record : records) shown[kind].insert(toJson(record).dump());
    };
    add("projects", memory.projects.projects());
    add("project sessions", memory.projects.sessions());
    add("plan items", memory.projects.planItems());
    add("messages", memory.projects.messages());
    add("live runs", memory.projects.liveRuns());
    add("questions", memory.screenQuestions.entries());
    for (const auto& entry : memory.sessionHistory.entries())
        shown["session history"].insert(toJson(*entry).dump());
    add("events", memory.workingContext.completeSnapshot().recentEvents);
    add("facts", memory.userProfile.snapshot().facts);
    add("workflows", workflowMemory);
    for (const auto& challenge : memory.challenges.allChallenges())
        shown["challenges"].insert(toJson(*memory.challenges.record(challenge.challengeID)).dump());
    return shown;
}

inline Shown shownBy(const CompanionStage& program)
{
    return shownBy(program.memory, program.workflowMemory);
}

// What only one of them holds, a line each; not all of it when that is a lot.
inline std::string difference(const Shown& stored, const Shown& shown)
{
    std::string lines;
    const auto add = [&lines](const char* where, const Shown& one, const Shown& other) {
        for (const auto& [kind, records] : one)
            for (const auto& record : records)
                if (const auto found = other.find(kind);
                    found == other.end() || !found->second.contains(record))
                    lines += "only " + std::string(where) + ", " + kind + ": " + record + "\n";
    };
    add("stored", stored, shown);
    add("shown", shown, stored);
    return lines.substr(0, 2000);
}

inline GeminiLiveSessionHistoryEntry conversation(const QString& text, QDateTime endedAt)
{
    return {.id = QUuid::createUuid(),
        .startedAt = endedAt.addSecs(-60),
        .endedAt = endedAt,
        .durationSeconds = 60,
        .endReason = "user_stopped",
        .transcriptEntries = {{1, GeminiLiveTranscriptSpeaker::User, text}}};
}

inline ScreenQuestionHistoryEntry question(const QString& text, QDateTime askedAt)
{
    const QUuid id = QUuid::createUuid();
    return {.id = id,
        .workThreadID = id,
        .workThreadTitle = "Thread",
        .askedAt = askedAt,
        .questionText = text,
        .answerText = "An answer",
        .detailText = "An answer",
        .model = "model"};
}

inline QuillfernProjectMessage message(
    const QuillfernProjectSelection& selection, const QString& text, qint64 sequence, QDateTime now)
{
    return {.id = QUuid::createUuid(),
        .projectID = selection.projectID,
        .sessionID = selection.sessionID,
        .text = text,
        .sequence = sequence,
        .createdAt = now,
        .updatedAt = now};
}

// What somebody does in a day, as the program's duties tell it to the storage.
inline void work(CompanionStage& program, const QString& name)
{
    const QDateTime now = program.clock.now();
    auto& memory = program.memory;
    auto& storage = program.storage;

    const auto selection = memory.projects.addProject({.title = name}, now,
        {{.id = QUuid::createUuid(),
            .title = name + "'s step",
            .createdAt = now,
            .updatedAt = now}});
    storage.syncProjectCreation(selection);
    const auto said = message(selection, name + " says", 0, now);
    memory.projects.addMessages({said});
    storage.syncProjectMessages(selection.projectID, selection.sessionID, {said});
    const QuillfernProjectLiveRun run{.id = QUuid::createUuid(),
        .projectID = selection.projectID,
        .sessionID = selection.sessionID,
        .model = "model",
        .startedAt = now,
        .createdAt = now,
        .updatedAt = now};
    memory.projects.addLiveRun(run);
    storage.syncProjectLiveRunStart(run, selection);
    storage.syncProjectLiveRunEnd(
        *memory.projects.finishLiveRun(run.id, now, "done", {{"duration_seconds", 1}}));
    storage.syncProject(*memory.projects.project(selection.projectID));

    const auto entry = conversation(name + " talks", now);
    memory.sessionHistory.add(entry);
    storage.syncSessionHistory(entry);
    const auto asked = question(name + " asks?", now);
    memory.screenQuestions.add(asked);
    storage.syncScreenQuestionHistory(asked);
    memory.workingContext.applyTurn(name + " works", "Go on");
    program.workflowMemory = GeminiLiveWorkflowMemoryStore::applyingUpdate(
        {.completedMilestoneIDs = {"claude-code-installed"}},
        GeminiLiveSessionWorkflowID::LocalSetup, program.workflowMemory, now);
    storage.syncWorkflowMemory(program.workflowMemory);
    memory.userProfile.mergeFacts({{.id = name, .key = "Name", .value = name, .updatedAt = now}});
    memory.challenges.startChallenge(ChallengeRecord::starting(name, name + "'s challenge", 30,
        {{.milestoneNumber = 1, .title = "First", .dayStart = 1, .dayEnd = 30}}, now));
}

// Programs of several people at one service.
class StorageTest : public testing::Test {
protected:
    // With a path, what waits to be stored outlasts the program.
    std::unique_ptr<CompanionStage> program(
        const QString& email = "ada@example.org", const QString& unsentFilePath = {})
    {
        auto stage = std::make_unique<CompanionStage>(gate.address(), unsentFilePath);
        stage->signIn(gate.signIn(email));
        return stage;
    }
    std::unique_ptr<CompanionStage> loadedProgram(const QString& email = "ada@example.org")
    {
        auto stage = program(email);
        EXPECT_TRUE(stage->waitUntilLoaded());
        return stage;
    }
    // What a program with an empty memory shows.
    Shown stored(const QString& email = "ada@example.org", const QDateTime& now = {})
    {
        const auto other = program(email);
        if (now.isValid()) other->advanceTo(now);
        EXPECT_TRUE(other->waitUntilLoaded());
        other->loadAllMessages();
        return shownBy(*other);
    }

    ServiceGate gate;
};
