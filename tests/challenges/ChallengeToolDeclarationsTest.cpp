#include "challenges/ChallengeMilestoneDirective.h"

#include <gtest/gtest.h>

namespace {

// The order of keys carries no meaning.
nlohmann::json anyOrder(const Json& json) { return json; }

TEST(ChallengeTools, AreDeclaredWithTheseWords)
{
    const auto start = nlohmann::json::parse(R"({
    "name": "init_challenge",
    "description": "Starts a multi-day challenge tracked above the regular todo plan. Use this once when the user describes a new multi-week goal (launching a product, completing a design project, building a portfolio). Default to 30 total days and structure the challenge as 4 weekly milestones. Inside each milestone, define 2 to 3 checkpoints sized for a single 2 to 3 hour working session. Inside each checkpoint, list 3 to 5 imperative steps. Milestones use 1-indexed milestoneNumber, contiguous day ranges covering days 1 through totalDays without gaps. The native app shows the current day, the active milestone progress bar, and the expandable list of milestones, checkpoints, and steps above the regular todo plan.",
    "parameters": {
        "type": "object",
        "properties": {
            "id": {
                "type": "string",
                "description": "Stable UUID for this challenge. If unsure, omit and the app will generate one."
            },
            "title": {
                "type": "string",
                "description": "Short user-facing challenge title, two to six words. Example: 'Launch vibe-coded SaaS' or 'Complete brand design project'."
            },
            "totalDays": {
                "type": "integer",
                "description": "Total length of the challenge in days. Default to 30. 4 weekly milestones map to ~7 days each."
            },
            "milestones": {
                "type": "array",
                "description": "Milestone objects. Use contiguous day ranges covering days 1 through totalDays without gaps.",
                "items": {
                    "type": "object",
                    "required": [
                        "milestoneNumber",
                        "title",
                        "summary",
                        "dayStart",
                        "dayEnd",
                        "checkpoints"
                    ],
                    "properties": {
                        "milestoneNumber": {
                            "type": "integer",
                            "description": "1-indexed milestone number."
                        },
                        "title": {
                            "type": "string",
                            "description": "Two to four word milestone title."
                        },
                        "summary": {
                            "type": "string",
                            "description": "One-sentence milestone summary."
                        },
                        "dayStart": {
                            "type": "integer",
                            "description": "First challenge day in this milestone, 1-indexed."
                        },
                        "dayEnd": {
                            "type": "integer",
                            "description": "Last challenge day in this milestone, 1-indexed."
                        },
                        "checkpoints": {
                            "type": "array",
                            "description": "Two to three checkpoints sized for a single 2 to 3 hour working session.",
                            "items": {
                                "type": "object",
                                "required": [
                                    "id",
                                    "title",
                                    "outcomeSummary",
                                    "estimatedMinutes",
                                    "steps"
                                ],
                                "properties": {
                                    "id": {
                                        "type": "string",
                                        "description": "Stable snake_case checkpoint id."
                                    },
                                    "title": {
                                        "type": "string",
                                        "description": "Short checkpoint title."
                                    },
                                    "outcomeSummary": {
                                        "type": "string",
                                        "description": "Concrete outcome for this checkpoint."
                                    },
                                    "estimatedMinutes": {
                                        "type": "integer",
                                        "description": "Estimated duration, typically 120 to 180 minutes."
                                    },
                                    "steps": {
                                        "type": "array",
                                        "description": "Three to five imperative steps.",
                                        "items": {
                                            "type": "object",
                                            "required": [
                                                "id",
                                                "text"
                                            ],
                                            "properties": {
                                                "id": {
                                                    "type": "string",
                                                    "description": "Stable step id."
                                                },
                                                "text": {
                                                    "type": "string",
                                                    "description": "Imperative one-line step text."
                                                }
                                            }
                                        }
                                    }
                                }
                            }
                        }
                    }
                }
            }
        }
    }
})");
    const auto progress = nlohmann::json::parse(R"({
    "name": "update_challenge_progress",
    "description": "Updates the active challenge as the user progresses. Call this when the user finishes a step, finishes a checkpoint, advances a day, or you want to leave a coaching note. Use the exact challengeID, checkpoint id, and step id strings from the \"Active challenge progress\" block in the session setup context (or, within the same session, from the response of init_challenge). NEVER invent checkpoint or step IDs — invented checkpoint/step IDs are dropped because the app filters incoming IDs against the in-record ID space. Prefer reporting completedStepIDs incrementally the moment a step closes, and completedCheckpointIDs the moment a 2-3 hour chunk is fully done.",
    "parameters": {
        "type": "object",
        "properties": {
            "challengeID": {
                "type": "string",
                "description": "The id of the challenge to update. Use the challengeID shown in the active-challenge-progress setup context, or the challenge_id returned by the most recent init_challenge call. Do not invent."
            },
            "currentDay": {
                "type": "integer",
                "description": "The current day in the challenge, 1-indexed. Update this when the user starts a new day."
            },
            "activeMilestoneNumber": {
                "type": "integer",
                "description": "The milestoneNumber of the milestone the user is currently working on. Omit if it should be derived from currentDay."
            },
            "activeCheckpointID": {
                "type": "string",
                "description": "The id of the checkpoint the user is currently inside. Update this when the user starts a new 2-3 hour chunk."
            },
            "completedStepIDs": {
                "type": "array",
                "description": "Step IDs the user has finished. Report incrementally as each step closes.",
                "items": {
                    "type": "string"
                }
            },
            "completedCheckpointIDs": {
                "type": "array",
                "description": "Checkpoint IDs the user has finished. Marking a checkpoint complete also marks its child steps complete.",
                "items": {
                    "type": "string"
                }
            },
            "phaseInsight": {
                "type": "string",
                "description": "One-sentence coaching note for the current milestone. Shown in the banner. Keep under 200 characters."
            },
            "completedMilestoneReflections": {
                "type": "array",
                "description": "Reflections on milestones the user just finished.",
                "items": {
                    "type": "object",
                    "required": [
                        "milestoneNumber",
                        "reflection"
                    ],
                    "properties": {
                        "milestoneNumber": {
                            "type": "integer",
                            "description": "The completed milestone number."
                        },
                        "reflection": {
                            "type": "string",
                            "description": "Short milestone completion reflection."
                        }
                    }
                }
            }
        }
    }
})");
    EXPECT_EQ(anyOrder(initChallengeDeclaration(false)), start);
    EXPECT_EQ(anyOrder(updateChallengeProgressDeclaration(false)), progress);
}

TEST(ChallengeTools, MayRunBesideTheConversation)
{
    for (const Json& json :
        {initChallengeDeclaration(true), updateChallengeProgressDeclaration(true)})
        EXPECT_EQ(json["behavior"], "NON_BLOCKING");
}

}
