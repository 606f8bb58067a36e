#include "OnboardingStarterSessions.h"

#include "base/Localized.h"

const std::vector<OnboardingStarterSession>& onboardingStarterSessions()
{
    static const std::vector<OnboardingStarterSession> sessions = {
        {.id = "claude-code-linkedin-personal-website",
            .title = localized("Create a website from LinkedIn"),
            .summary = localized("Use your real profile information to create a polished personal "
                                 "homepage with Claude Code."),
            .iconName = "person.crop.rectangle.stack",
            .suggestedPhrase = localized("Build my personal website."),
            .slug = "claude-code-linkedin-personal-website"},
        {.id = "claude-code-mac-setup",
            .title = localized("Set up Claude Code"),
            .summary = localized(
                "Install Claude Code on this computer and verify it works in the terminal."),
            .iconName = "terminal",
            .suggestedPhrase = localized("Help me set up Claude Code."),
            .slug = "claude-code-mac-setup"},
        {.id = "freeform",
            .title = localized("Start from my own goal"),
            .summary =
                localized("Start with whatever is on your screen or a goal you describe out loud."),
            .iconName = "sparkles",
            .suggestedPhrase = localized("I want to choose my own project.")}};
    return sessions;
}
