#pragma once

#include <QString>

#include <optional>
#include <vector>

// A first project that onboarding offers.
struct OnboardingStarterSession {
    QString id;
    QString title;
    QString summary;
    QString iconName; // the page has a drawing for each
    QString suggestedPhrase; // what the user can say to begin
    std::optional<QString> slug; // of the guided project; without one the user names the goal

    bool operator==(const OnboardingStarterSession&) const = default;
};

const std::vector<OnboardingStarterSession>& onboardingStarterSessions();
