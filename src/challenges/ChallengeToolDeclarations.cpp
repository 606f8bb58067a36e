#include "ChallengeMilestoneDirective.h"

namespace {

struct Property {
    const char* name;
    const char* type;
    const char* description;
    Json items = {}; // of an array
};
using Properties = std::vector<Property>;

Json propertiesOf(const Properties& properties)
{
    Json json = Json::object();
    for (const auto& [name, type, description, items] : properties) {
        json[name] = {{"type", type}, {"description", description}};
        if (!items.is_null()) json[name]["items"] = items;
    }
    return json;
}

// An entry of an array, which needs all its properties.
Json entryWith(const Properties& properties)
{
    Json required = Json::array();
    for (const auto& property : properties) required.push_back(property.name);
    return {{"type", "object"}, {"required", required}, {"properties", propertiesOf(properties)}};
}

Json declaration(
    const char* name, const char* description, const Properties& properties, bool nonBlocking)
{
    Json json = {{"name", name}, {"description", description},
        {"parameters", {{"type", "object"}, {"properties", propertiesOf(properties)}}}};
    if (nonBlocking) json["behavior"] = "NON_BLOCKING";
    return json;
}

}

Json initChallengeDeclaration(bool nonBlocking)
{
    const Json step = entryWith({{"id", "string", "Stable step id."},
        {"text", "string", "Imperative one-line step text."}});
    const Json checkpoint = entryWith({{"id", "string", "Stable snake_case checkpoint id."},
        {"title", "string", "Short checkpoint title."},
        {"outcomeSummary", "string", "Concrete outcome for this checkpoint."},
        {"estimatedMinutes", "integer", "Estimated duration, typically 120 to 180 minutes."},
        {"steps", "array", "Three to five imperative steps.", step}});
    const Json milestone = entryWith({{"milestoneNumber", "integer", "1-indexed milestone number."},
        {"title", "string", "Two to four word milestone title."},
        {"summary", "string", "One-sentence milestone summary."},
        {"dayStart", "integer", "First challenge day in this milestone, 1-indexed."},
        {"dayEnd", "integer", "Last challenge day in this milestone, 1-indexed."},
        {"checkpoints", "array",
            "Two to three checkpoints sized for a single 2 to 3 hour working session.",
            checkpoint}});
    return declaration("init_challenge",
        "Starts a multi-day challenge tracked above the regular todo plan. Use this once when the "
        "user describes a new multi-week goal (launching a product, completing a design project, "
        "building a portfolio). Default to 30 total days and structure the challenge as 4 weekly "
        "milestones. Inside each milestone, define 2 to 3 checkpoints sized for a single 2 to 3 "
        "hour working session. Inside each checkpoint, list 3 to 5 imperative steps. Milestones "
        "use 1-indexed milestoneNumber, contiguous day ranges covering days 1 through totalDays "
        "without gaps. The native app shows the current day, the active milestone progress bar, "
        "and the expandable list of milestones, checkpoints, and steps above the regular todo "
        "plan.",
        {{"id", "string",
             "Stable UUID for this challenge. If unsure, omit and the app will generate one."},
            {"title", "string",
                "Short user-facing challenge title, two to six words. Example: 'Launch vibe-coded "
                "SaaS' or 'Complete brand design project'."},
            {"totalDays", "integer",
                "Total length of the challenge in days. Default to 30. 4 weekly milestones map to "
                "~7 days each."},
            {"milestones", "array",
                "Milestone objects. Use contiguous day ranges covering days 1 through totalDays "
                "without gaps.",
                milestone}},
        nonBlocking);
}

Json updateChallengeProgressDeclaration(bool nonBlocking)
{
    const Json reflection =
        entryWith({{"milestoneNumber", "integer", "The completed milestone number."},
            {"reflection", "string", "Short milestone completion reflection."}});
    const Json id = {{"type", "string"}};
    return declaration("update_challenge_progress",
        "Updates the active challenge as the user progresses. Call this when the user finishes a "
        "step, finishes a checkpoint, advances a day, or you want to leave a coaching note. Use "
        "the exact challengeID, checkpoint id, and step id strings from the \"Active challenge "
        "progress\" block in the session setup context (or, within the same session, from the "
        "response of init_challenge). NEVER invent checkpoint or step IDs — invented "
        "checkpoint/step IDs are dropped because the app filters incoming IDs against the "
        "in-record ID space. Prefer reporting completedStepIDs incrementally the moment a step "
        "closes, and completedCheckpointIDs the moment a 2-3 hour chunk is fully done.",
        {{"challengeID", "string",
             "The id of the challenge to update. Use the challengeID shown in the "
             "active-challenge-progress setup context, or the challenge_id returned by the most "
             "recent init_challenge call. Do not invent."},
            {"currentDay", "integer",
                "The current day in the challenge, 1-indexed. Update this when the user starts a "
                "new day."},
            {"activeMilestoneNumber", "integer",
                "The milestoneNumber of the milestone the user is currently working on. Omit if it "
                "should be derived from currentDay."},
            {"activeCheckpointID", "string",
                "The id of the checkpoint the user is currently inside. Update this when the user "
                "starts a new 2-3 hour chunk."},
            {"completedStepIDs", "array",
                "Step IDs the user has finished. Report incrementally as each step closes.", id},
            {"completedCheckpointIDs", "array",
                "Checkpoint IDs the user has finished. Marking a checkpoint complete also marks "
                "its child steps complete.",
                id},
            {"phaseInsight", "string",
                "One-sentence coaching note for the current milestone. Shown in the banner. Keep "
                "under 200 characters."},
            {"completedMilestoneReflections", "array",
                "Reflections on milestones the user just finished.", reflection}},
        nonBlocking);
}
