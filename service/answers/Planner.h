#pragma once

#include "service/Api.h"

#include "base/Clock.h"

// Plans projects: asks what a person wants to make, and draws up an answer, a plan, a guided
// project or a challenge.
class Planner {
public:
    // The result waits for silence: it cuts off whoever still says that they work on it.
    using Silence = std::function<Task<>(std::stop_token)>;
    Planner(Api& api, Clock& clock, Silence silence);

private:
    ServiceReply plan(const ServiceRequest& request) const;
    Json resultFor(const Json& request) const;

    Clock& m_clock;
    Silence m_silence;
};

// A new working plan for the goal.
Json planPatch(const QString& goal);

// The arguments with which the tool "init_challenge" starts a challenge of 30 days.
Json challengeArguments(const QString& goal);
