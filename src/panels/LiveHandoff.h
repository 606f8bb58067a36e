#pragma once

#include "OnboardingStep.h"
#include "PanelServices.h"

// Carries the text for the user.
struct LiveHandoffFailure : std::runtime_error {
    enum class Session { Stop, Leave }; // Leave: there is none, or it is another one

    LiveHandoffFailure(const QString& message, Session session)
        : runtime_error(message.toStdString())
        , session(session)
    {
    }

    Session session;
};

// Starts the user's first live session, and waits until it is connected.
class LiveHandoff {
public:
    LiveHandoff(CompanionManager& companion, Clock& clock) : m_companion(companion), m_clock(clock)
    {
    }

    // Throws a LiveHandoffFailure. The session isn't stopped, neither then nor when the job is.
    Task<> run(OnboardingCompletionHandoff handoff, std::stop_token stop);

private:
    CompanionManager& m_companion;
    Clock& m_clock;
};
