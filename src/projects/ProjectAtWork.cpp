#include "ProjectAtWork.h"

#include "PlanSteps.h"

ProjectAtWork::ProjectAtWork(
    QuillfernProjectStore& store, const ChallengeMilestoneManager& challenges)
    : m_store(store)
    , m_challenges(challenges)
{
    const auto refresh = [this](const auto&) { this->refresh(); };
    m_observations = {store.projects.observeChanges(refresh),
        store.planItems.observeChanges(refresh), store.selectedProjectID.observeChanges(refresh),
        challenges.activeChallenge.observeChanges(refresh)};
}

std::optional<QuillfernProjectSelection> ProjectAtWork::selection() const
{
    auto selection = m_session;
    if (!selection && m_store.selectedProjectID() && m_store.selectedSessionID())
        selection = {*m_store.selectedProjectID(), *m_store.selectedSessionID()};
    return selection && m_store.activeProject(selection->projectID) ? selection : std::nullopt;
}

WorkPlace ProjectAtWork::place() const
{
    const auto here = selection();
    return {here,
        here && plan() ? stepsAtWork(m_store.planItemsForProject(here->projectID)) : PlanItems(),
        m_talkCount, here ? projectNotes(*m_store.project(here->projectID)) : ProjectNotes()};
}

void ProjectAtWork::beginSession(const QuillfernProjectSelection& selection, const QDateTime& now)
{
    ++m_talkCount;
    m_talkStart = now;
    moveSession(selection);
}

void ProjectAtWork::moveSession(const QuillfernProjectSelection& selection)
{
    m_session = selection;
    refresh();
}

void ProjectAtWork::endSession()
{
    const auto session = std::exchange(m_session, std::nullopt);
    if (session) m_store.selectProject(session->projectID, session->sessionID);
    refresh();
}

void ProjectAtWork::refresh()
{
    const auto id = m_session ? std::optional(m_session->projectID) : m_store.selectedProjectID();
    const auto current = id ? m_store.activeProject(*id) : std::nullopt;
    const bool isShown = current
        && (current->sourceType != QuillfernProjectSourceType::ChallengeTemplate
            || m_challenges.isCurrentChallenge(current->sourceSlug.value_or(QString())));
    const auto seen =
        isShown ? visiblePlan(*current, m_store.planItemsForProject(current->id)) : std::nullopt;
    const bool isOtherProject = current != project();
    const bool isOtherPlan = seen != plan();
    if (isOtherProject) project.setSilently(current);
    if (isOtherPlan) plan.setSilently(seen);
    if (isOtherProject) project.announce();
    if (isOtherPlan) plan.announce();
}
