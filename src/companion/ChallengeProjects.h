#pragma once

#include "CompanionProjects.h"

// The projects of the user's challenges. Whichever way a challenge begins, its project gets all its
// items, and follows its record from then on.
class ChallengeProjects {
public:
    ChallengeProjects(const CompanionServices& services, CompanionProjects& projects);

    // Starts a challenge or goes on with it.
    QuillfernProjectSelection start(
        const ChallengeRecord& challenge, const std::map<QString, QString>& context = {});
    // The live model has started one: the talk goes on in its project.
    void show(const ChallengeRecord& challenge);
    // Brings the projects to where their challenges are.
    void follow();

private:
    const CompanionServices& m_services;
    CompanionProjects& m_projects;
    Observation m_changes;
};
