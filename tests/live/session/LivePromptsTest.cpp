#include "live/session/LivePrompts.h"

#include <gtest/gtest.h>

namespace {

// The model is tuned to these words.
TEST(LivePrompts, AreExact)
{
    const LiveNativeState state{"CARD", "PLAN", "TRANSCRIPT", "STATUS"};
    EXPECT_EQ(screenContextText("REASON", "APPLICATION"),
        QString::fromUtf8(R"([quillfern current screen context]
This native Linux context was captured when the user initiated a Live turn. Do not answer this message by itself.
When present, treat foreground app, bundle ID, focused window title, and detected tool lines as the best available app identity metadata. Do not override them with a guess from generic visual appearance.
If app metadata is hidden by screen visibility settings, treat it as private and do not infer the hidden app or window title.
If app metadata, visible screen, and user correction disagree, say what is uncertain and ask for one quick check instead of naming a different product confidently.

Reason: REASON

APPLICATION)"));
    EXPECT_EQ(nextStepRequestText(state), QString::fromUtf8(R"([quillfern silent next-step request]
The user clicked "What's next?" instead of speaking. Inspect the current shared screen, current native quillfern state, recent conversation, and loaded session context. If there is a clear useful next action, speak one short sentence that helps the user act now. Do not ask a question unless the next step is blocked.

Native app action already taken:
No native action card was advanced. The "What's next?" control is only an AI guidance nudge.

Current visible native action card:
CARD

If a copyable command, prompt, script, or link card is needed, call update_live_guide_overlay. If the plan changed, also call update_live_todo_plan with the full current plan snapshot.

Current native todo plan:
PLAN

Recent conversation transcript:
TRANSCRIPT

Session context status:
STATUS)"));
    EXPECT_EQ(nextCardRequestText(state), QString::fromUtf8(R"([quillfern silent next-card request]
The user pressed the next-card shortcut. Inspect the shared screen, current visible quillfern action card, current todo plan, recent conversation, and loaded session context. If the next action is clear, call update_live_guide_overlay with exactly one copyable command, prompt, script, or link card. If the workflow status changed, also call update_live_todo_plan with the full current plan snapshot. Speak at most one short sentence.

Current visible action card:
CARD

Current native todo plan:
PLAN

Recent conversation transcript:
TRANSCRIPT

Session context status:
STATUS)"));
    EXPECT_EQ(
        adaptiveBarQuickActionPrompt(GeminiLiveAdaptiveBarQuickActionID::Retry, "LABEL", state),
        QString::fromUtf8(R"([quillfern adaptive-bar quick action]
The user clicked the native "LABEL" quick action chip. Treat this as an explicit user request, not as hidden setup context.

Action id: retry
Action intent: Help recover from the current blocked or failed step. Suggest the smallest retry or check that can move the user forward.

Inspect the current shared screen, current native quillfern state, recent conversation, and loaded session context before responding.
If a stable card, link, copyable value, todo plan, or updated quick actions would help, call the native UI tools in this turn.
Speak at most one short sentence unless the selected action clearly requires a brief explanation or summary.

Current visible native action card:
CARD

Current native todo plan:
PLAN

Recent conversation transcript:
TRANSCRIPT

Session context status:
STATUS)"));
    EXPECT_EQ(guideStartRequestText("NAME", "SLUG", state),
        QString::fromUtf8(R"([quillfern guide start request]
The user just started "NAME" from quillfern. This is a native app event, not a spoken or typed user message.

Use the loaded session instructions as the source of truth for the guide goal, first response, todo plan, and first visible win. Inspect the current shared screen before choosing the first action.
Initialize the native todo plan from the loaded guide if no plan is currently visible.
If the next action is clear, call update_live_guide_overlay with exactly one immediate action card and speak one short sentence.
If the workflow status changed or no native todo plan is visible, call update_live_todo_plan with the full current plan snapshot.
If the screen is unclear or a permission/setup blocker is visible, ask one short question or explain the visible blocker.
Do not claim the user already completed any step.

Current guide:
Name: NAME
Slug: SLUG

Current visible native action card:
CARD

Current native todo plan:
PLAN

Recent conversation transcript:
TRANSCRIPT

Session context status:
STATUS)"));
    EXPECT_EQ(
        starterNudgeText(WayToAnswer::HoldingToTalk), QString::fromUtf8(R"([quillfern starter nudge]
The user just started a working session and has not spoken or typed yet. This is native app metadata, not a direct user request.

The user is in hold-to-talk mode, so mention that they can hold the shortcut and say their goal.
Speak exactly one short sentence inviting them to tell you their goal or ask about the screen.
Do not analyze the screen yet. Do not mention specific visible details. Do not call tools.)"));
    EXPECT_EQ(
        starterNudgeText(WayToAnswer::Speaking), QString::fromUtf8(R"([quillfern starter nudge]
The user just started a working session and has not spoken or typed yet. This is native app metadata, not a direct user request.

The user is in hands-free mode, so they can reply by speaking normally.
Speak exactly one short sentence inviting them to tell you their goal or ask about the screen.
Do not analyze the screen yet. Do not mention specific visible details. Do not call tools.)"));
    EXPECT_EQ(contextSupplementRequestText(),
        QString::fromUtf8(R"([quillfern end-of-session context supplement request]
The user confirmed ending the session. Do not speak. Call present_working_session_context_supplement exactly once.

Return only context that may not be available to Quillfern outside this realtime session, especially useful visual context from streamed frames. Do not produce the final summary. Quillfern will generate the canonical summary separately from transcript and native app state.

Requirements:
- Use empty arrays when no realtime-only context is worth preserving.
- Do not include secrets, credentials, private user data, transcripts, screenshots, audio-derived data, invite codes, raw URLs with private tokens, or transient screen details.
- Do not mention internal tools, native app state, model names, or implementation details.)"));
    EXPECT_EQ(reconnectContinuityText(state),
        QString::fromUtf8(R"(Live session reconnect continuity context:
The previous Gemini Live WebSocket could not be resumed, so this is a fresh connection for the same user-facing working session. Use this continuity context only to preserve workflow state. Prefer the current shared screen and future user speech over stale details here.

Current native todo plan:
PLAN

Current visible action card:
CARD

Recent conversation transcript:
TRANSCRIPT)"));
}

}
