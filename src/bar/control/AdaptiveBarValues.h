#pragma once

#include "base/JsonRecord.h"

// The small vocabulary of the bar. The names are those that its pages know.

// Minimized is the small bar, the others are forms of the open one. Pointer points at something on
// the screen. Nothing brings up TextBar, Pointer or Steps yet.
enum class AdaptiveBarMode { Minimized, TextBar, Pointer, Steps, RichCard };
template <>
inline constexpr auto namesOf<AdaptiveBarMode> =
    std::to_array<Name<AdaptiveBarMode>>({{AdaptiveBarMode::Minimized, "minimized"},
        {AdaptiveBarMode::TextBar, "textBar"}, {AdaptiveBarMode::Pointer, "pointer"},
        {AdaptiveBarMode::Steps, "steps"}, {AdaptiveBarMode::RichCard, "richCard"}});

enum class AdaptiveBarSurfaceTab { Now, Plan, Transcript };
template <>
inline constexpr auto namesOf<AdaptiveBarSurfaceTab> =
    std::to_array<Name<AdaptiveBarSurfaceTab>>({{AdaptiveBarSurfaceTab::Now, "now"},
        {AdaptiveBarSurfaceTab::Plan, "plan"}, {AdaptiveBarSurfaceTab::Transcript, "transcript"}});

// The places to which the bar snaps, row by row from the top.
enum class AdaptiveBarAnchor {
    TopLeft,
    TopCenter,
    TopRight,
    CenterLeft,
    Center,
    CenterRight,
    BottomLeft,
    BottomCenter,
    BottomRight
};

// Where typed text goes: to the live model, or to a careful reading of the screen.
enum class AdaptiveBarTextPromptMode { GeminiLive, ScreenAnalysis };
template <>
inline constexpr auto namesOf<AdaptiveBarTextPromptMode> =
    std::to_array<Name<AdaptiveBarTextPromptMode>>(
        {{AdaptiveBarTextPromptMode::GeminiLive, "geminiLive"},
            {AdaptiveBarTextPromptMode::ScreenAnalysis, "screenAnalysis"}});

// The side of the bar on which a docked pointer hangs.
enum class AdaptiveBarPointerAttachmentSide { Left, Right };

// What filled the card: the model's guide card, the current task of the plan, an answer about the
// screen, or the greeting at the start of a session.
enum class AdaptiveBarRichCardSource { ActionCard, PlanTask, ScreenAnalysis, SessionStart };
template <>
inline constexpr auto namesOf<AdaptiveBarRichCardSource> =
    std::to_array<Name<AdaptiveBarRichCardSource>>(
        {{AdaptiveBarRichCardSource::ActionCard, "actionCard"},
            {AdaptiveBarRichCardSource::PlanTask, "planTask"},
            {AdaptiveBarRichCardSource::ScreenAnalysis, "screenAnalysis"},
            {AdaptiveBarRichCardSource::SessionStart, "sessionStart"}});

enum class AdaptiveBarLiveStartKind {
    CurrentGuidedProject,
    Quick,
    Project,
    GuidedProject,
    Challenge
};
template <>
inline constexpr auto namesOf<AdaptiveBarLiveStartKind> =
    std::to_array<Name<AdaptiveBarLiveStartKind>>({{AdaptiveBarLiveStartKind::CurrentGuidedProject,
                                                       "currentGuidedProject"},
        {AdaptiveBarLiveStartKind::Quick, "quick"}, {AdaptiveBarLiveStartKind::Project, "project"},
        {AdaptiveBarLiveStartKind::GuidedProject, "guidedProject"},
        {AdaptiveBarLiveStartKind::Challenge, "challenge"}});

QString labelText(AdaptiveBarLiveStartKind kind);

// The chooser of ways to start a live session.
struct AdaptiveBarLiveStartOption {
    AdaptiveBarLiveStartKind kind = AdaptiveBarLiveStartKind::Quick;
    QString labelText;
    QString helpText;
    bool isDefault = false;
    bool isEnabled = false;

    static void fields(auto& self, auto&& field)
    {
        field("kind", self.kind);
        field("labelText", self.labelText);
        field("helpText", self.helpText);
        field("isDefault", self.isDefault);
        field("isEnabled", self.isEnabled);
    }
    bool operator==(const AdaptiveBarLiveStartOption&) const = default;
};

struct AdaptiveBarLiveStartContext {
    AdaptiveBarLiveStartKind defaultKind = AdaptiveBarLiveStartKind::Quick;
    QString titleText;
    QString helpText;
    bool isChooserPresented = false;
    std::vector<AdaptiveBarLiveStartOption> options;

    static void fields(auto& self, auto&& field)
    {
        field("defaultKind", self.defaultKind);
        field("titleText", self.titleText);
        field("helpText", self.helpText);
        field("isChooserPresented", self.isChooserPresented);
        field("options", self.options);
    }
    bool operator==(const AdaptiveBarLiveStartContext&) const = default;
};

// The latest typed question about the screen.
struct AdaptiveBarScreenQuestionAnswerPreview {
    QString questionText;
    QString answerText;
    bool isLoading = false;
    std::optional<QString> detailText;

    static void fields(auto& self, auto&& field)
    {
        field("questionText", self.questionText);
        field("answerText", self.answerText);
        field("isLoading", self.isLoading);
        field("detailText", self.detailText);
    }
    bool operator==(const AdaptiveBarScreenQuestionAnswerPreview&) const = default;
};

// A question that failed, for the field in which it was typed.
struct AdaptiveBarReturnedQuestion {
    QUuid id; // the same question may fail twice
    QString text;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("text", self.text);
    }
    bool operator==(const AdaptiveBarReturnedQuestion&) const = default;
};

enum class AdaptiveBarScreenQuestionTranscriptSpeaker { User, Assistant };
template <>
inline constexpr auto namesOf<AdaptiveBarScreenQuestionTranscriptSpeaker> =
    std::to_array<Name<AdaptiveBarScreenQuestionTranscriptSpeaker>>(
        {{AdaptiveBarScreenQuestionTranscriptSpeaker::User, "user"},
            {AdaptiveBarScreenQuestionTranscriptSpeaker::Assistant, "assistant"}});

// A line of a thread of such questions.
struct AdaptiveBarScreenQuestionTranscriptMessage {
    QString id;
    AdaptiveBarScreenQuestionTranscriptSpeaker speaker =
        AdaptiveBarScreenQuestionTranscriptSpeaker::User;
    QString text;
    bool isLoading = false;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("speaker", self.speaker);
        field("text", self.text);
        field("isLoading", self.isLoading);
    }
    bool operator==(const AdaptiveBarScreenQuestionTranscriptMessage&) const = default;
};

enum class AdaptiveBarLiveActivity { Idle, Listening, Thinking, Searching, Speaking };
enum class Ellipsis { With, Without };
QString liveActivityTitleText(AdaptiveBarLiveActivity activity, Ellipsis ellipsis);

// An onboarding card in the bar. Nothing presents one yet.
enum class AdaptiveBarOnboardingPresentationKind {
    Promise,
    ScreenAccessLocked,
    ScreenAccessReady,
    MicrophoneLocked,
    MicrophoneReady,
    Ready,
    FirstProjectSelection,
    FirstProjectHandoff
};
