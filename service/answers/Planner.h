#pragma once

#include "service/Api.h"

#include "base/Clock.h"

// Plans projects: asks what a person wants to make, and draws up an answer, a plan, a guided
// project or a challenge.
class Planner {
public:
    Planner(Api& api, Clock& clock);

private:
    ServiceReply plan(const ServiceRequest& request) const;
    Json resultFor(const Json& request) const;

    Clock& m_clock;
};

// A new working plan for the goal.
Json planPatch(const QString& goal);

// The arguments with which the tool "init_challenge" starts a challenge of 30 days.
Json challengeArguments(const QString& goal);
