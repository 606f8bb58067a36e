#pragma once

#include "base/Clock.h"
#include "base/Dates.h"

// In the order in which the model is told about them.
enum class UserProfileFactKind { Identity, Environment, Constraint, Skill, Goal, Preference };

template <>
inline constexpr auto namesOf<UserProfileFactKind> = std::to_array<Name<UserProfileFactKind>>(
    {{UserProfileFactKind::Identity, "identity"}, {UserProfileFactKind::Environment, "environment"},
        {UserProfileFactKind::Constraint, "constraint"}, {UserProfileFactKind::Skill, "skill"},
        {UserProfileFactKind::Goal, "goal"}, {UserProfileFactKind::Preference, "preference"}});

// Where a fact came from.
enum class UserProfileProvenance { Intake, SessionSummary, PlanGeneration, Manual };

template <>
inline constexpr auto namesOf<UserProfileProvenance> =
    std::to_array<Name<UserProfileProvenance>>({{UserProfileProvenance::Intake, "intake"},
        {UserProfileProvenance::SessionSummary, "session_summary"},
        {UserProfileProvenance::PlanGeneration, "plan_generation"},
        {UserProfileProvenance::Manual, "manual"}});

// Something lasting about the user.
struct UserProfileFact {
    QString id;
    UserProfileFactKind kind = UserProfileFactKind::Preference;
    QString key; // a short label
    QString value;
    double confidence = 0.5; // 0 to 1
    UserProfileProvenance provenance = UserProfileProvenance::Manual;
    QDateTime updatedAt = SystemClock().now();

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id, IfAbsent::KeepInitial);
        field("kind", self.kind, IfAbsent::KeepInitial);
        field("key", self.key, IfAbsent::KeepInitial);
        field("value", self.value, IfAbsent::KeepInitial);
        field("confidence", self.confidence, IfAbsent::KeepInitial);
        field("provenance", self.provenance, IfAbsent::KeepInitial);
        field("updated_at", self.updatedAt, IfAbsent::KeepInitial);
    }
    bool operator==(const UserProfileFact&) const = default;
};

// What is known about the user.
struct QuillfernUserProfileSnapshot {
    int schemaVersion = 1;
    std::vector<UserProfileFact> facts;
    QDateTime updatedAt = SystemClock().now();

    // Cleaned texts and ids; unusable facts are dropped, and of facts with one id the first stays.
    static std::vector<UserProfileFact> sanitizedFacts(const std::vector<UserProfileFact>& facts);
    // The most important facts first, at most 16 of a kind and 60 in all. Those without any
    // confidence are forgotten, and counted by themselves: without them the old ones would come
    // back.
    static std::vector<UserProfileFact> limitedFacts(std::vector<UserProfileFact> facts);

    // A new fact replaces the one with its id when it is surer or no older. What is forgotten comes
    // back only when it is learned again. A given provenance holds for all new facts.
    QuillfernUserProfileSnapshot mergingFacts(const std::vector<UserProfileFact>& delta,
        std::optional<UserProfileProvenance> provenance, const QDateTime& now) const;

    // The surer facts, for the model.
    std::optional<QString> backgroundProfilePromptText() const;

    static void fields(auto& self, auto&& field)
    {
        field("schema_version", self.schemaVersion, IfAbsent::KeepInitial);
        field("facts", self.facts, IfAbsent::KeepInitial);
        field("updated_at", self.updatedAt, IfAbsent::KeepInitial);
    }
    bool operator==(const QuillfernUserProfileSnapshot&) const = default;
};

// A text that is no date reads as the time of reading.
template <>
struct JsonValue<UserProfileFact> {
    static UserProfileFact read(const Json& json);
    static Json write(const UserProfileFact& fact) { return writeRecord(fact); }
};
template <>
struct JsonValue<QuillfernUserProfileSnapshot> {
    static QuillfernUserProfileSnapshot read(const Json& json);
    static Json write(const QuillfernUserProfileSnapshot& snapshot)
    {
        return writeRecord(snapshot);
    }
};
