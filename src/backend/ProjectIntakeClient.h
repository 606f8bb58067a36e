#pragma once

#include "ProjectPlanClient.h"

struct ProjectIntakeTurn {
    enum class Role { User, Assistant };

    Role role = Role::User;
    QString text;

    static void fields(auto& self, auto&& field)
    {
        field("role", self.role);
        field("text", self.text);
    }
    bool operator==(const ProjectIntakeTurn&) const = default;
};

template <>
inline constexpr auto namesOf<ProjectIntakeTurn::Role> =
    std::to_array<Name<ProjectIntakeTurn::Role>>({{ProjectIntakeTurn::Role::User, "user"},
        {ProjectIntakeTurn::Role::Assistant, "assistant"}});

// What is known of the project so far, by the names that the backend gives.
using ProjectIntakeSlots = std::map<QString, std::optional<QString>>;

struct ProjectIntakeRequest {
    std::vector<ProjectIntakeTurn> turns;
    ProjectIntakeSlots slots;
    bool stretchOptIn = false;
    QString responseLanguage;
    Json metadata;

    static void fields(auto& self, auto&& field)
    {
        field("turns", self.turns);
        field("slots", self.slots);
        field("stretch_opt_in", self.stretchOptIn);
        field("response_language", self.responseLanguage);
        field("metadata", self.metadata);
    }
    bool operator==(const ProjectIntakeRequest&) const = default;
};

struct ProjectIntakeResolvedProject {
    QString title;
    QString summary;
    QStringList requirements;

    static void fields(auto& self, auto&& field)
    {
        field("title", self.title);
        field("summary", self.summary);
        field("requirements", self.requirements);
    }
    bool operator==(const ProjectIntakeResolvedProject&) const = default;
};

// An answer that the user may pick.
struct ProjectIntakeSuggestion {
    QString title;
    QString text;

    static void fields(auto& self, auto&& field)
    {
        field("title", self.title);
        field("text", self.text);
    }
    bool operator==(const ProjectIntakeSuggestion&) const = default;
};

struct ProjectIntakeTurnResult {
    ProjectIntakeSlots updatedSlots;
    std::optional<ProjectIntakeResolvedProject> resolvedProject;
    QString assistantMessage;
    std::vector<ProjectIntakeSuggestion> suggestedChips;
    bool ready = false; // nothing more needs to be asked

    static void fields(auto& self, auto&& field)
    {
        field("updated_slots", self.updatedSlots);
        field("resolved_project", self.resolvedProject);
        field("assistant_message", self.assistantMessage);
        field("suggested_chips", self.suggestedChips);
        field("ready", self.ready);
    }
    bool operator==(const ProjectIntakeTurnResult&) const = default;
};

// Finds out in a conversation what the user wants to build.
class ProjectIntakeClient {
public:
    explicit ProjectIntakeClient(Backend backend) : m_backend(std::move(backend)) { }

    // Fails with a ProjectPlanClientError.
    Task<ProjectIntakeTurnResult> sendProjectIntakeTurn(std::vector<ProjectIntakeTurn> turns,
        ProjectIntakeSlots slots, bool stretchOptIn, std::optional<QString> accessToken,
        GeminiResolvedResponseLanguage responseLanguage, std::stop_token stop) const;

private:
    Backend m_backend;
};
