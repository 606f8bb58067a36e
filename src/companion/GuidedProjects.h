#pragma once

#include "ChallengeProjects.h"
#include "LiveMode.h"
#include "challenges/ChallengeLink.h"

// Projects that somebody has prepared: challenges and guided projects that a link opens, and the
// first one of a new user.
class GuidedProjects {
public:
    GuidedProjects(const CompanionServices& services, CompanionProjects& projects,
        ChallengeProjects& challenges, LiveMode& liveMode, AdaptiveBarWindowManager& barWindows);

    // Goes on with the challenge that the link names, or starts it. Waits until the user's own are
    // loaded; who begins a talk meanwhile keeps it, and finds the challenge among their projects.
    void startChallengeFromURL(const QUrl& link);

    // Loads the guided project that the link names. The state tells how far that is.
    void importSessionInstructionTemplate(const QUrl& link);
    void applySessionInstructionTemplateImport();
    void dismissSessionInstructionTemplateImport();

    // Onboarding. None when there is no such project, which is only logged.
    Task<std::optional<SessionInstructionTemplate>> loadOnboardingFirstProjectTemplate(
        QString slug, std::optional<QString> locale, std::stop_token stop);
    // Neither of these restarts a session that runs. False for a template that can't be used.
    bool applyOnboardingFirstProjectTemplate(const SessionInstructionTemplate& guide);
    void startFreeformOnboardingFirstProject();
    void completeOnboarding();
    void hideAdaptiveBarForOnboarding();

    // For guided projects of earlier versions, which have none stored: asks the web site.
    Task<> loadMissingInstructions(QUuid projectID, std::stop_token stop);

    void forgetUser();

private:
    // Earlier versions had one text for all projects.
    void adoptOlderInstructions();
    void forgetOlderInstructions();
    void openChallenge(const ChallengeLink& link, const WorkPlace& asked);
    // Of the project that was made from it, if it is opened again.
    Task<> loadLastTalk(
        QuillfernProjectSourceType sourceType, QString sourceSlug, std::stop_token stop);
    Task<SessionInstructionTemplate> fetchSessionInstructionTemplate(
        QString slug, std::optional<QString> locale, std::stop_token stop) const;
    Task<> runImport(GuidedProjectLink link, std::stop_token stop);
    std::optional<QuillfernProjectSelection> applySessionInstructionTemplate(
        const SessionInstructionTemplate& guide, const std::optional<QString>& launchID);
    // Whoever opens a guide once more wants to do it once more. None where steps are open.
    std::optional<PlanItems> finishedPlanBegunAnew(const QString& slug) const;
    void setImportState(SessionInstructionTemplateImportState state);

    const CompanionServices& m_services;
    CompanionProjects& m_projects;
    ChallengeProjects& m_challenges;
    LiveMode& m_liveMode;
    AdaptiveBarWindowManager& m_barWindows;
    const QUrl m_website; // has the guided projects
    std::optional<QString> m_importLaunchID; // of the template that is ready
    std::optional<QString> m_importUserID; // who opened its link; nobody when signed out
    std::optional<QUuid> m_lastProjectID; // at work
    Observation m_workChanges;
    TaskSlot m_import;
    TaskSlot m_missingInstructions;
    TaskSlot m_challengeLink;
};

// What the user is told of an import that failed, and how analytics names the reason.
QString templateImportFailureMessage(const std::exception& error, const QUrl& website);
QString templateImportErrorCategory(const std::exception& error);
