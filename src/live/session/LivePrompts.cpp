#include "LivePrompts.h"

#include "base/Text.h"

namespace {

// From the visible card on: what the program shows and knows at the moment.
QString stateText(const LiveNativeState& state, const QString& behindCard = {})
{
    return fillFormat("%@\n\n"
                      "Current native todo plan:\n"
                      "%@\n\n"
                      "Recent conversation transcript:\n"
                      "%@\n\n"
                      "Session context status:\n"
                      "%@",
        {state.card + behindCard, state.plan, state.transcript, state.contextStatus});
}

QString resumingText(bool isPlanUnderWay)
{
    return isPlanUnderWay ? "\nThis project has a plan under way, and the talk goes on at its next "
                            "step: invite the user to that step. What is done stays done. "
                            "The plan and the decisions are newer than the instructions: where "
                            "they differ, follow the plan and the decisions."
                          : "";
}

QString intentOf(GeminiLiveAdaptiveBarQuickActionID id)
{
    using ID = GeminiLiveAdaptiveBarQuickActionID;
    switch (id) {
    case ID::Next:
        return "Continue with the next useful action. If the next step needs a card, link, "
               "copyable text, or todo-plan update, call the native UI tools before or "
               "while speaking.";
    case ID::Explain:
        return "Explain what the current visible screen, native card, answer, or active "
               "todo step means in plain language. Keep it concise unless the user needs "
               "detail.";
    case ID::ExplainWhy:
        return "Explain the rationale behind the current recommendation, command, setting, "
               "option, or next step. Focus on why it helps and any tradeoffs.";
    case ID::BestPractice:
        return "Give the best-practice recommendation for the current visible screen, "
               "native card, answer, or active todo step. Be practical and mention the main "
               "reason.";
    case ID::GiveOptions:
        return "Give a few practical options for what the user can do next, with concise "
               "tradeoffs. Do not overwhelm the user.";
    case ID::LearnMore:
        return "Go one level deeper on the current visible screen, native card, answer, or "
               "active todo step. Prioritize useful context over exhaustive detail.";
    case ID::Summarize:
        return "Summarize the current visible screen, native card, todo plan, and recent "
               "working-session context briefly.";
    case ID::Retry:
        return "Help recover from the current blocked or failed step. Suggest the smallest "
               "retry or check that can move the user forward.";
    }
    return {};
}

}

QString screenContextText(const QString& reason, const QString& applicationText)
{
    return fillFormat("[quillfern current screen context]\n"
                      "This native Linux context was captured when the user initiated a Live turn. "
                      "Do not answer this message by itself.\n"
                      "When present, treat foreground app, bundle ID, focused window title, and "
                      "detected tool lines as the best available app identity metadata. Do not "
                      "override them with a guess from generic visual appearance.\n"
                      "If app metadata is hidden by screen visibility settings, treat it as "
                      "private and do not infer the hidden app or window title.\n"
                      "If app metadata, visible screen, and user correction disagree, say what is "
                      "uncertain and ask for one quick check instead of naming a different product "
                      "confidently.\n\n"
                      "Reason: %@\n\n"
                      "%@",
        {reason, applicationText});
}

QString nextStepRequestText(const LiveNativeState& state)
{
    return "[quillfern silent next-step request]\n"
           "The user clicked \"What's next?\" instead of speaking. Inspect the current "
           "shared screen, current native quillfern state, recent conversation, and "
           "loaded session context. If there is a clear useful next action, speak one "
           "short sentence that helps the user act now. Do not ask a question unless "
           "the next step is blocked.\n\n"
           "Native app action already taken:\n"
           "No native action card was advanced. The \"What's next?\" control is only an "
           "AI guidance nudge.\n\n"
           "Current visible native action card:\n"
        + stateText(state,
            "\n\n"
            "If a copyable command, prompt, script, or link card is needed, call "
            "update_live_guide_overlay. If the plan changed, also call "
            "update_live_todo_plan with the full current plan snapshot.");
}

QString nextCardRequestText(const LiveNativeState& state)
{
    return "[quillfern silent next-card request]\n"
           "The user pressed the next-card shortcut. Inspect the shared screen, current "
           "visible quillfern action card, current todo plan, recent conversation, and "
           "loaded session context. If the next action is clear, call "
           "update_live_guide_overlay with exactly one copyable command, prompt, "
           "script, or link card. If the workflow status changed, also call "
           "update_live_todo_plan with the full current plan snapshot. Speak at most "
           "one short sentence.\n\n"
           "Current visible action card:\n"
        + stateText(state);
}

QString adaptiveBarQuickActionPrompt(
    GeminiLiveAdaptiveBarQuickActionID id, const QString& label, const LiveNativeState& state)
{
    return fillFormat("[quillfern adaptive-bar quick action]\n"
                      "The user clicked the native \"%@\" quick action chip. Treat this as an "
                      "explicit user request, not as hidden setup context.\n\n"
                      "Action id: %@\n"
                      "Action intent: %@\n\n"
                      "Inspect the current shared screen, current native quillfern state, recent "
                      "conversation, and loaded session context before responding.\n"
                      "If a stable card, link, copyable value, todo plan, or updated quick actions "
                      "would help, call the native UI tools in this turn.\n"
                      "Speak at most one short sentence unless the selected action clearly "
                      "requires a brief explanation or summary.\n\n"
                      "Current visible native action card:\n",
               {label, nameOf(id), intentOf(id)})
        + stateText(state);
}

QString guideStartRequestText(
    const QString& templateName, const QString& templateSlug, const LiveNativeState& state)
{
    return fillFormat("[quillfern guide start request]\n"
                      "The user just started \"%@\" from quillfern. This is a native app event, "
                      "not a spoken or typed user message.\n\n"
                      "Use the loaded session instructions as the source of truth for the guide "
                      "goal, first response, todo plan, and first visible win. Inspect the current "
                      "shared screen before choosing the first action.\n"
                      "Initialize the native todo plan from the loaded guide if no plan is "
                      "currently visible.\n"
                      "If the next action is clear, call update_live_guide_overlay with exactly "
                      "one immediate action card and speak one short sentence.\n"
                      "If the workflow status changed or no native todo plan is visible, call "
                      "update_live_todo_plan with the full current plan snapshot.\n"
                      "If the screen is unclear or a permission/setup blocker is visible, ask one "
                      "short question or explain the visible blocker.\n"
                      "Do not claim the user already completed any step.%@\n\n"
                      "Current guide:\n"
                      "Name: %@\n"
                      "Slug: %@\n\n"
                      "Current visible native action card:\n",
               {templateName, resumingText(state.isPlanUnderWay), templateName, templateSlug})
        + stateText(state);
}

QString starterNudgeText(WayToAnswer way, bool isPlanUnderWay)
{
    QString howToAnswer = "The user is in hands-free mode, so they can reply by speaking normally.";
    if (way == WayToAnswer::HoldingToTalk)
        howToAnswer = "The user is in hold-to-talk mode, so mention that they can hold the "
                      "shortcut and say their goal.";
    if (way == WayToAnswer::Typing)
        howToAnswer = "The user has no microphone, so mention that they can type in the bar.";
    return fillFormat("[quillfern starter nudge]\n"
                      "The user just started a working session and has not spoken or typed yet. "
                      "This is native app metadata, not a direct user request.\n\n"
                      "%@\n"
                      "Speak exactly one short sentence inviting them to tell you their goal or "
                      "ask about the screen.\n"
                      "Do not analyze the screen yet. Do not mention specific visible details. Do "
                      "not call tools.%@",
        {howToAnswer, resumingText(isPlanUnderWay)});
}

QString contextSupplementRequestText()
{
    return "[quillfern end-of-session context supplement request]\n"
           "The user confirmed ending the session. Do not speak. Call "
           "present_working_session_context_supplement exactly once.\n\n"
           "Return only context that may not be available to Quillfern outside this "
           "realtime session, especially useful visual context from streamed frames. Do "
           "not produce the final summary. Quillfern will generate the canonical "
           "summary separately from transcript and native app state.\n\n"
           "Requirements:\n"
           "- Use empty arrays when no realtime-only context is worth preserving.\n"
           "- Do not include secrets, credentials, private user data, transcripts, "
           "screenshots, audio-derived data, invite codes, raw URLs with private "
           "tokens, or transient screen details.\n"
           "- Do not mention internal tools, native app state, model names, or "
           "implementation details.";
}

QString reconnectContinuityText(const LiveNativeState& state)
{
    const auto orNone = [](const QString& text) {
        return text.trimmed().isEmpty() ? QStringLiteral("None.") : text.trimmed();
    };
    return fillFormat("Live session reconnect continuity context:\n"
                      "The previous Gemini Live WebSocket could not be resumed, so this is a fresh "
                      "connection for the same user-facing working session. Use this continuity "
                      "context only to preserve workflow state. Prefer the current shared screen "
                      "and future user speech over stale details here.\n\n"
                      "Current native todo plan:\n"
                      "%@\n\n"
                      "Current visible action card:\n"
                      "%@\n\n"
                      "Recent conversation transcript:\n"
                      "%@",
        {orNone(state.plan), orNone(state.card), orNone(state.transcript)});
}
