#pragma once

#include "AdaptiveBarCompanion.h"
#include "AdaptiveBarSession.h"
#include "live/inputs/keys/GeminiLiveHoldShortcut.h"
#include "projects/ProjectAtWork.h"

// Carries what others publish into the bar's state, in the order in which it was published.
class AdaptiveBarBindings {
public:
    struct Sources {
        const AdaptiveBarCompanion& companion;
        const LiveSessionState& liveSession;
        const Published<GeminiLiveHoldShortcut>& holdShortcut;
        const ProjectAtWork& atWork;
        const ChallengeMilestoneManager& challenges;
    };
    using Edit = std::function<void(AdaptiveBarState&)>;

    AdaptiveBarBindings(const Sources& sources, std::function<void(const Edit&)> change);

private:
    template <typename T>
    void follow(const Published<T>& source, std::function<void(AdaptiveBarState&, const T&)> apply);
    // The same, and takes over the present value at once.
    template <typename T>
    void mirror(const Published<T>& source, std::function<void(AdaptiveBarState&, const T&)> apply);
    void followLiveSession(const LiveSessionState& session);
    void followScreenQuestions();
    ScreenQuestionAvailability screenQuestions() const;
    AdaptiveBarSessionTranscript cleaned(const LiveSessionTranscript& transcript);

    const Sources m_sources;
    const std::function<void(const Edit&)> m_change;

    // A long transcript is cleaned only once.
    std::shared_ptr<const LiveSessionTranscript::Entries> m_spoken;
    std::shared_ptr<const AdaptiveBarSessionTranscript::Entries> m_cleaned;

    std::vector<Observation> m_observations;
};

// "Day 3 / 30 · Week 1 · Find your feet"
std::optional<QString> challengeProgressDetailText(
    const std::optional<ChallengeProgressSnapshot>& challenge);
