#pragma once

#include "ProjectContext.h"
#include "QuillfernProjectStore.h"
#include "challenges/ChallengeMilestoneManager.h"

// Where the user was when they asked for something. A request carries it, and its answer goes
// there.
struct WorkPlace {
    std::optional<QuillfernProjectSelection> selection;
    std::vector<QuillfernProjectPlanItem> plan; // the steps at work, as they were seen then
    int talkCount = 0; // how many sessions had been started
    ProjectNotes notes; // as who answers was told them
};

// The one project that the user works on. What is said, planned, done and instructed belongs to it.
//
// In a session it is the project that the session runs in, otherwise the selected one. So a user
// can look into another project while they talk. None when there is no project, or when that of the
// running session was deleted.
class ProjectAtWork {
public:
    ProjectAtWork(QuillfernProjectStore& store, const ChallengeMilestoneManager& challenges);

    std::optional<QuillfernProjectSelection> selection() const;
    PublishedBy<ProjectAtWork, std::optional<QuillfernProject>> project;
    // What is seen of its plan, worked out from its items. None for a challenge that the user isn't
    // doing.
    PublishedBy<ProjectAtWork, std::optional<GeminiLiveTodoPlan>> plan;
    bool is(QUuid projectID) const { return project() && project()->id == projectID; }

    WorkPlace place() const;
    bool hasTalkBegunSince(const WorkPlace& place) const { return place.talkCount != m_talkCount; }

    void beginSession(const QuillfernProjectSelection& selection, const QDateTime& now);
    // The talk is the same after a new connection.
    std::optional<QDateTime> startOfTalk() const { return m_session ? m_talkStart : std::nullopt; }
    // The same talk goes on in another project.
    void moveSession(const QuillfernProjectSelection& selection);
    // The project of the session stays at work.
    void endSession();
    bool isInSession() const { return m_session.has_value(); }

private:
    void refresh();

    QuillfernProjectStore& m_store;
    const ChallengeMilestoneManager& m_challenges;
    std::optional<QuillfernProjectSelection> m_session;
    int m_talkCount = 0;
    std::optional<QDateTime> m_talkStart;
    std::vector<Observation> m_observations;
};
