#pragma once

#include "CompanionMemory.h"
#include "projects/PlanSteps.h"

// Whose plan is it? That of a project that the user has, or nobody's yet: then it is a new one. In
// doubt it is another plan, for a second project can be deleted, and lost work stays lost. Whether
// a talk goes back to work from before it is asked first, by the stricter rules of EarlierWork.
class PlanOwners {
public:
    using Selection = QuillfernProjectSelection;

    explicit PlanOwners(const CompanionMemory& memory) : m_memory(memory) { }

    enum class Author { LiveModel, Planner, PlannerOfNewPlan };
    // One of these places; none where the plan is new.
    std::optional<Selection> ownerOf(
        const GeminiLiveTodoPlan& plan, std::vector<Selection> places, Author author) const;
    // That of the plan with this title: word for word, if possible. Of several it is the one at
    // work, else the latest that is open.
    std::optional<Selection> placeOfPlan(const QString& title) const;
    // By which the live model knows them, the latest first.
    QStringList planTitles() const;
    // Whether a changed plan of this title can still be the project's.
    bool keepsTitle(QUuid projectID, const QString& title) const;
    // A model may repeat the list of a challenge that was given up in this talk.
    bool isJustGivenUp(const GeminiLiveTodoPlan& plan, const std::vector<Selection>& places) const;
    // A model may still use the title that a project had.
    void noteFormerTitle(QUuid projectID, const QString& title)
    {
        m_formerTitles[projectID] += title;
    }

    // The challenge that this is the project of.
    std::optional<ChallengeRecord> challengeOf(QUuid projectID) const;
    bool isGivenUp(QUuid projectID) const;
    bool wasLeftInThisTalk(QUuid projectID) const; // given up or paused

private:
    std::vector<QuillfernProject> projectsWithPlan() const; // the latest first
    std::optional<QString> planTitleOf(QUuid projectID) const;
    bool mayOwn(const Selection& place, const GeminiLiveTodoPlan& plan, Author author) const;
    bool isAlike(const Selection& place, const GeminiLiveTodoPlan& plan, Author author) const;
    bool isTitleOf(QUuid projectID, const QString& title) const;
    // Word for word, as the model is told.
    bool isCalled(QUuid projectID, const QString& title) const;
    // Of a challenge the part that the list is about, if it is under way; else the steps at work.
    PlanItems planMeantBy(const PlanSteps& list, QUuid projectID) const;

    const CompanionMemory& m_memory;
    std::map<QUuid, QStringList> m_formerTitles;
};
