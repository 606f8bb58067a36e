#include "ChallengeProjects.h"

#include "projects/ChallengePlanItems.h"
#include "projects/ProjectPlan.h"
#include "projects/ProjectTitles.h"

using enum QuillfernProjectSourceType;

// What somebody may have changed. A week whose days are over is done by itself.
static std::vector<std::pair<QString, bool>> workIn(
    const PlanItems& plan, const ChallengeRecord& challenge)
{
    std::vector<std::pair<QString, bool>> work;
    for (const auto& item : plan) {
        const auto number = item.metadataText(PlanItemKey::challengeMilestone);
        const bool isOver = std::ranges::any_of(challenge.milestones, [&](const auto& week) {
            return number == QString::number(week.milestoneNumber)
                && week.dayEnd < challenge.currentDay;
        });
        if (!isOver) work.emplace_back(item.title, isComplete(item.status));
    }
    return work;
}

ChallengeProjects::ChallengeProjects(const CompanionServices& services, CompanionProjects& projects)
    : m_services(services)
    , m_projects(projects)
{
    auto& challenges = services.memory.challenges;
    challenges.onRecordPersisted = [this](const ChallengeRecord& record) {
        m_services.storage.queueChallengeRecordSync(record);
    };
    m_changes = challenges.availableChallenges.observeChanges([this](const auto&) { follow(); });
}

QuillfernProjectSelection ChallengeProjects::start(
    const ChallengeRecord& challenge, const std::map<QString, QString>& context)
{
    auto& store = m_services.memory.projects;
    auto& challenges = m_services.memory.challenges;
    const auto known = challenges.record(challenge.id);
    if (!challenges.isCurrentChallenge(challenge.id)) challenges.startChallenge(challenge);
    const ChallengeRecord started = *challenges.record(challenge.id);
    const auto place = store.selectExistingProject(ChallengeTemplate, started.id);
    if (known && isCurrentWork(known->status) && place
        && !store.planItemsForProject(place->projectID).empty())
        return *place;
    return m_projects.addOrUpdateProject({.title = started.title,
                                             .sourceType = ChallengeTemplate,
                                             .sourceSlug = started.id,
                                             .context = context},
        challengePlanItems(started, m_services.clock.now()));
}

void ChallengeProjects::show(const ChallengeRecord& challenge)
{
    // It takes an untitled project that has no plan yet.
    auto& store = m_services.memory.projects;
    const auto here = m_services.memory.atWork.project();
    const bool isUntitled =
        here && (here->title == defaultProjectTitle() || here->title == firstProjectTitle());
    if (isUntitled && store.planItemsForProject(here->id).empty()
        && !store.activeProjectFrom(ChallengeTemplate, challenge.id))
        store.updateProject(here->id, [&](QuillfernProject& project) {
            project.sourceType = ChallengeTemplate;
            project.sourceSlug = challenge.id;
        });
    const auto place = start(challenge);
    if (!m_services.memory.atWork.is(place.projectID)) m_projects.goOnIn(place);
    m_services.bar.presentPlan();
}

void ChallengeProjects::follow()
{
    auto& store = m_services.memory.projects;
    const auto& challenges = m_services.memory.challenges;
    for (const auto& challenge : std::vector(challenges.availableChallenges())) {
        const auto project = store.activeProjectFrom(ChallengeTemplate, challenge.challengeID);
        const auto record = challenges.record(challenge.challengeID);
        if (!project || !record) continue;
        const auto previous = store.planItemsForProject(project->id);
        const auto updated =
            applyChallengeProgress(store, *record, std::max(project->updatedAt, record->updatedAt));
        // Work on another computer was told and stored there.
        const bool isOfNow = record->updatedAt.secsTo(m_services.clock.now()) < 60;
        if (updated && isOfNow && workIn(previous, *record) != workIn(*updated, *record))
            m_projects.storePlan(project->id, previous, *updated);
    }
}
