#pragma once

#include "companion/CompanionManager.h"

// Chooses the project that the user goes on with, or looks into while a session runs in another
// one. That takes a moment where its sessions or messages have to be loaded first.
class ProjectChoice {
public:
    ProjectChoice(CompanionManager& companion, const Clock& clock)
        : m_companion(companion)
        , m_clock(clock)
    {
    }

    // Called right before a resumed project's session starts.
    std::function<void()> onResuming = [] { };

    // A later choice takes the place of one that still waits.
    void selectProject(QUuid id);
    void selectSession(QUuid id);
    void startProjectSession(QUuid projectID);
    // Starts a live session in it, or takes the one that runs there, whatever is chosen meanwhile,
    // unless another one is resumed or a talk has begun.
    void resumeProject(QUuid id);

    void cancelSelecting() { m_selecting.cancel(); }
    void cancelAll();

private:
    Task<std::optional<QuillfernProjectSelection>> select(QUuid projectID, std::stop_token stop);
    Task<> resume(QUuid projectID, std::stop_token stop);
    std::optional<QuillfernProjectSelection> addSession(QUuid projectID);

    CompanionManager& m_companion;
    const Clock& m_clock;
    TaskSlot m_selecting;
    TaskSlot m_resuming;
};
