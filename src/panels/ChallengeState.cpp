#include "ChallengeState.h"

#include "base/Localized.h"

static QString dayText(const ChallengeProgressSnapshot& challenge)
{
    const QString day = localizedFormat("Day %d / %d",
        {QString::number(challenge.currentDay), QString::number(challenge.totalDays)});
    const ChallengeMilestone* milestone = challenge.activeMilestone();
    if (!milestone) return day;
    const QString week = localizedFormat("Week %d", {QString::number(milestone->milestoneNumber)});
    return QStringList{day, week, milestone->title}.join(" - ");
}

QString detailText(const ChallengeProgressSnapshot& challenge)
{
    switch (challenge.status) {
    case ChallengeStatus::Active:
        return dayText(challenge);
    case ChallengeStatus::Paused:
        return localized("Paused");
    case ChallengeStatus::Completed:
        return localized("Completed");
    case ChallengeStatus::Archived:
    case ChallengeStatus::Abandoned:
        break;
    }
    return localized("Archived");
}

Json challengeState(const ChallengeMilestoneManager& challenges)
{
    const auto& active = challenges.activeChallenge();
    const Json activeID = active ? toJson(active->challengeID) : Json();
    Json list = Json::array();
    for (const auto& challenge : challenges.allChallenges()) {
        const Json id = toJson(challenge.challengeID);
        const ChallengeMilestone* milestone = challenge.activeMilestone();
        list.push_back({{"challengeID", id}, {"title", toJson(challenge.title)},
            {"status", toJson(challenge.status)},
            {"isCurrentWork", isCurrentWork(challenge.status)},
            {"canBeFocused", challenge.status == ChallengeStatus::Active},
            {"isFocused", id == activeID}, {"currentDay", challenge.currentDay},
            {"totalDays", challenge.totalDays},
            {"activeMilestoneTitle", milestone ? toJson(milestone->title) : Json()},
            {"detailText", toJson(detailText(challenge))}});
    }
    return {{"challenges", list}, {"activeChallengeID", activeID}};
}
