#include "LiveToolDeclarations.h"

namespace {

constexpr auto declarations = R"json(
[
    {
        "name": "present_working_session_context_supplement",
        "description": "Sends a small realtime-only context supplement when Quillfern is ending the session. Use only for an explicit end-of-session context supplement request from Quillfern. Include only useful details that may not be captured in the transcript or native app state, especially visual context from streamed frames. Do not provide the final session summary.",
        "parameters": {
            "type": "object",
            "required": ["confidence"],
            "properties": {
                "visualContextNotes": {
                    "type": "array",
                    "description": "Concrete visual/session-context observations that may not be present in the transcript or native app state.",
                    "items": {"type": "string"}
                },
                "implicitDecisions": {
                    "type": "array",
                    "description": "Decisions or preferences that were clear from realtime context but may not be explicit in the transcript.",
                    "items": {"type": "string"}
                },
                "unrecordedBlockers": {
                    "type": "array",
                    "description": "Unresolved blockers visible from realtime context that may not be explicit in the transcript.",
                    "items": {"type": "string"}
                },
                "confidence": {
                    "type": "string",
                    "description": "Confidence that the supplement adds useful context beyond transcript and native app state.",
                    "enum": ["high", "medium", "low"]
                }
            }
        }
    },
    {
        "name": "update_live_guide_overlay",
        "description": "Updates quillfern's native floating guidance card. Invoke when the current turn includes a concrete next step, warning, label, copyable command or prompt, or website link that will make the spoken guidance easier to follow. Do not invoke for casual conversation, short acknowledgements, or ordinary explanations that do not need persistent native UI. Do not make the user ask separately for links, commands, prompts, or plans that are already relevant.",
        "parameters": {
            "type": "object",
            "properties": {
                "showPanel": {
                    "type": "boolean",
                    "description": "Set true to show or update the floating guidance card."
                },
                "hidePanel": {
                    "type": "boolean",
                    "description": "Set true when the guide card should disappear."
                },
                "titleText": {
                    "type": "string",
                    "description": "Short header for the card, usually one to three words."
                },
                "bodyText": {
                    "type": "string",
                    "description": "One concise instruction or observation under 80 characters. Do not put the full spoken response here."
                },
                "linkTitleText": {
                    "type": "string",
                    "description": "Short label for a website link, such as Open Flow or Open ElevenLabs. Use this with linkURL whenever the user should open, visit, or copy a website."
                },
                "linkURL": {
                    "type": "string",
                    "description": "URL to show with native Copy URL and Open URL buttons. Use this whenever the user should open, visit, or copy a website; do not only say the URL aloud."
                },
                "copyableTitleText": {
                    "type": "string",
                    "description": "Short label for a native copy card, such as Suggested Prompt, Caption, or Script."
                },
                "copyableText": {
                    "type": "string",
                    "description": "Full text the user should be able to copy from a native card. Include exactly one command, URL, prompt, script, caption, short phrase, form value, or other pasteable value. Use this whenever you want the user to type or paste specific text, even if the text is short, so the user never has to type suggested text from scratch. Update it whenever the next copyable item changes so stale commands are not left visible."
                }
            }
        }
    },
    {
        "name": "update_live_todo_plan",
        "description": "Shows, replaces, or hides quillfern's persistent top-right todo plan. Use this for multi-step workflows the user is trying to complete, especially when the plan may change as the conversation continues. Always send the full current plan snapshot, not a patch. For progress/status sync on an existing plan, preserve the exact current task ids and labels; change only status and activeTaskID. Keep plans compact, user-actionable, and synchronized with visible progress. Make each task one concrete user action; if a task label needs and, &, /, or comma-joined actions, split it into separate tasks.",
        "parameters": {
            "type": "object",
            "properties": {
                "hidePlan": {
                    "type": "boolean",
                    "description": "Set true to hide the todo plan when the workflow is complete, abandoned, or no longer useful."
                },
                "titleText": {
                    "type": "string",
                    "description": "Short plan title, usually two to five words, such as AI video plan."
                },
                "activeTaskID": {
                    "type": "string",
                    "description": "ID of the task the user should focus on now. This must match one task id."
                },
                "tasks": {
                    "type": "array",
                    "description": "Full ordered task list. Use 4 to 9 short, user-actionable tasks with stable ids. Prefer more small steps over bundled phases. Each label should usually start with one imperative verb and describe one action only. Mark exactly one unfinished task active when possible.",
                    "items": {
                        "type": "object",
                        "required": ["id", "labelText", "status"],
                        "properties": {
                            "id": {
                                "type": "string",
                                "description": "Stable task id, such as choose-tool or start-frame. When updating progress for an existing plan, copy the exact id from the current todo plan."
                            },
                            "labelText": {
                                "type": "string",
                                "description": "Short user-facing task label. Use one action only, such as Draft script or Sketch storyboard; avoid bundled labels such as Draft script & storyboard."
                            },
                            "detailText": {
                                "type": "string",
                                "description": "Optional short supporting detail for the task."
                            },
                            "status": {
                                "type": "string",
                                "description": "Current task status.",
                                "enum": ["pending", "active", "done", "blocked", "skipped"]
                            }
                        }
                    }
                }
            }
        }
    },
    {
        "name": "set_adaptive_bar_quick_actions",
        "description": "Sets or clears quillfern's native adaptive-bar quick action chips. Use this when one to three contextual follow-up actions would help the user move faster after the current card, step, answer, or screen explanation. These are suggestions the user may click; they are not a substitute for speaking or showing the immediate next step. The native app controls rendering and execution, and only allowlisted action ids are accepted.",
        "parameters": {
            "type": "object",
            "properties": {
                "hideActions": {
                    "type": "boolean",
                    "description": "Set true to clear all visible quick action chips when they are no longer relevant."
                },
                "actions": {
                    "type": "array",
                    "description": "Up to three contextual quick actions. Use short labels; the app truncates long labels.",
                    "items": {
                        "type": "object",
                        "required": ["id"],
                        "properties": {
                            "id": {
                                "type": "string",
                                "description": "Allowlisted quick action id.",
                                "enum": ["next", "explain", "explainWhy", "bestPractice", "giveOptions", "learnMore", "summarize", "retry"]
                            },
                            "labelText": {
                                "type": "string",
                                "description": "Optional short chip label. Omit to use the app default label for the id."
                            }
                        }
                    }
                }
            }
        }
    },
    {
        "name": "analyze_screen_in_detail",
        "description": "Delegates a careful read of the current shared screen to quillfern's slower high-accuracy vision model. Prefer this tool when the screen is dense, ambiguous, low-confidence, or when the user asks about exact visible text, logs, stack traces, tables, code, dialogs, file paths, settings, fine print, or what is happening in a specific screen area. The detailed result arrives shortly as a follow-up text turn; after calling, say exactly one short filler sentence and do not invent screen details. Do not call for casual chat, obvious screen details, or while a detailed analysis result is already pending.",
        "parameters": {
            "type": "object",
            "required": ["question"],
            "properties": {
                "question": {
                    "type": "string",
                    "description": "The user's concrete question about the current screen, phrased as the user would ask it."
                },
                "focus": {
                    "type": "string",
                    "description": "Optional short hint naming the region, element, app, table, dialog, log line, or code area to inspect."
                }
            }
        }
    },
    {
        "name": "think_in_detail",
        "description": "Delegates complex reasoning to quillfern's slower high-accuracy model, with server-side web search for current/external facts. Prefer this tool for substantive answers that require multi-step reasoning, architecture or debugging strategy, tradeoff analysis, research-backed advice, current/external fact-grounded reasoning, or when the user explicitly asks you to think harder. Use answer, debug, compare, or research so the detailed result is spoken without changing the native plan. The result arrives shortly as a follow-up text turn; after calling, say exactly one short filler sentence and do not invent details. For research or current/external facts, the filler must mention that you are checking or searching. Do not call for casual chat, simple visible-screen reads, plan creation, or plan modification. Use draft_or_update_plan for substantive plan work, and use analyze_screen_in_detail when the main task is precise screen reading.",
        "parameters": {
            "type": "object",
            "required": ["question", "intent"],
            "properties": {
                "question": {
                    "type": "string",
                    "description": "The user's planning or reasoning request, phrased as the user would ask it."
                },
                "intent": {
                    "type": "string",
                    "description": "Choose answer for careful non-plan reasoning, debug for diagnosis/root cause, compare for tradeoffs/options, and research for current fact-grounded answers. For plan creation or modification, call draft_or_update_plan instead.",
                    "enum": ["answer", "debug", "compare", "research"]
                },
                "background": {
                    "type": "string",
                    "description": "Optional short context about known constraints, current goal, or starting point. Do not include secrets or private tokens."
                }
            }
        }
    },
    {
        "name": "draft_or_update_plan",
        "description": "Delegates substantive plan creation or plan modification to quillfern's slower high-accuracy planner, with server-side web search for current/external facts. Always use this before creating, replacing, rewriting, reprioritizing, adding to, removing from, or materially changing a persistent native todo plan. Use it when the user says to come up with a plan, make a plan, break this down, modify the plan, update the plan, adjust the steps, add steps, remove steps, or change priorities. Ask for atomic steps: one concrete user action per step, with bundled labels split apart. The app applies the resulting native plan and sends a follow-up text turn; after calling, say exactly one short filler sentence and do not invent plan details. Do not call for casual chat, simple Q&A, precise screen reading, or while a detailed thinking result is pending.",
        "parameters": {
            "type": "object",
            "required": ["question"],
            "properties": {
                "question": {
                    "type": "string",
                    "description": "The user's requested plan creation or plan modification, phrased as the user would ask it."
                },
                "planAction": {
                    "type": "string",
                    "description": "Optional best label for the kind of plan operation the user requested.",
                    "enum": ["create", "modify", "reprioritize", "add_steps", "remove_steps", "rewrite"]
                },
                "plan": {
                    "type": "string",
                    "description": "The title of the plan to change, word for word. Leave it out for a new plan."
                },
                "background": {
                    "type": "string",
                    "description": "Optional short context about the current plan, constraints, visible progress, desired change, and any step-granularity preference. Do not include secrets or private tokens."
                }
            }
        }
    },
    {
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
                        "required": ["milestoneNumber", "title", "summary", "dayStart", "dayEnd", "checkpoints"],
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
                                    "required": ["id", "title", "outcomeSummary", "estimatedMinutes", "steps"],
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
                                                "required": ["id", "text"],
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
    },
    {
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
                    "items": {"type": "string"}
                },
                "completedCheckpointIDs": {
                    "type": "array",
                    "description": "Checkpoint IDs the user has finished. Marking a checkpoint complete also marks its child steps complete.",
                    "items": {"type": "string"}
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
                        "required": ["milestoneNumber", "reflection"],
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
    }
]
)json";

}

Json functionDeclarations(const char* behavior)
{
    Json tools = Json::parse(declarations);
    if (behavior)
        for (Json& tool : tools) tool["behavior"] = behavior;
    return tools;
}
