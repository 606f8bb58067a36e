#pragma once

#include "AdaptiveBarDeepThinkingProgress.h"
#include "AdaptiveBarValues.h"
#include "live/session/LiveSessionState.h"
#include "live/values/QuickActions.h"
#include "live/values/TodoPlan.h"
#include "memory/ScreenQuestionHistoryEntry.h"
#include "projects/QuillfernProject.h"

#include <QPointF>
#include <QRectF>

// Everything that decides what the bar shows. The rules beside this file read and change it; the
// AdaptiveBarManager keeps it and tells of each change.

// The texts come from the model: plain text, and a link that must be checked before it is opened.
struct AdaptiveBarRichCard {
    std::optional<QString> titleText;
    std::optional<QString> bodyText;
    std::optional<QString> answerDetailText;
    std::optional<QString> copyableTitleText;
    std::optional<QString> copyableText;
    std::optional<QString> linkURL;
    std::optional<QString> linkTitleText;
    std::optional<AdaptiveBarRichCardSource> source;
    bool isTitleQuestion = false; // which the body answers

    bool hasContent() const;
    bool operator==(const AdaptiveBarRichCard&) const = default;
};

// All that was said in the session, cleaned. What doesn't change any more is shared.
struct AdaptiveBarSessionTranscript {
    using Entries = std::vector<GeminiLiveTranscriptEntry>;

    std::shared_ptr<const Entries> earlierEntries = std::make_shared<Entries>();
    std::optional<GeminiLiveTranscriptEntry> lastEntry;

    bool isEmpty() const { return earlierEntries->empty() && !lastEntry; }
    bool operator==(const AdaptiveBarSessionTranscript&) const = default;
};

struct AdaptiveBarContentModel {
    AdaptiveBarMode mode = AdaptiveBarMode::Minimized;
    QString content; // the main text; among steps, the current one
    qsizetype stepIndex = 0;
    qsizetype stepCount = 0;
    QStringList allSteps;

    std::vector<GeminiLiveTranscriptEntry> transcriptEntries; // the last six at most
    AdaptiveBarSessionTranscript sessionTranscript;
    std::optional<qint64> inFlightTranscriptEntryID; // still being spoken
    std::optional<qint64> lastEntryIDRead; // when the user turned to Transcript or away from it
    bool isTranscriptExpanded = true;

    AdaptiveBarSurfaceTab selectedSurface = AdaptiveBarSurfaceTab::Now;
    bool userSelectedSurface = false; // then it isn't changed for content of the same kind
    std::set<AdaptiveBarSurfaceTab> unreadSurfaceTabs;

    AdaptiveBarRichCard card;
    std::optional<qint64> lastEntryIDBeforeCard; // what was said until the card came
    bool isRichCardPinned = false; // then the model's cards don't replace it

    std::optional<AdaptiveBarScreenQuestionAnswerPreview> screenQuestionAnswerPreview;
    std::optional<qint64> lastEntryIDBeforeAnswer; // what was said until that came
    bool isScreenQuestionTranscriptHidden = true;
    std::optional<AdaptiveBarReturnedQuestion> returnedQuestion;
    std::optional<AdaptiveBarDeepThinkingProgress> deepThinkingProgress;

    AdaptiveBarTextPromptMode textPromptMode = AdaptiveBarTextPromptMode::GeminiLive;
    int textPromptLineCount = 1; // 1 or 2
    bool canUseScreenAnalysisTextPrompt = false;
    bool isScreenAnalysisTextPromptLoading = false;

    bool isDragging = false;
    bool isMinimizedTextCollapsed = false;
    bool isMinimizedTextPromptVisible = false;
    bool showsDeveloperAdaptiveWindowArea = false; // nothing sets it yet

    bool operator==(const AdaptiveBarContentModel&) const = default;
};

// Locations are in the coordinates of the program's windows.
struct AdaptiveBarPositionModel {
    // The bar's centre in the visible frame of its screen, from 0 to 1. Here y grows upwards: 1 is
    // the top edge.
    QPointF normalizedPosition{0.5, 1};
    std::optional<quint32> screenID; // the display number
    bool isVisible = false;
    bool shouldAnimatePositionChange = true;
    // Where the window stands while it is moved
    std::optional<QPointF> transientPanelCenterLocation;

    // What the bar points at. Nothing sets these yet.
    std::optional<QPointF> targetLocation;
    std::optional<QPointF> pointerBubbleLocation;
    std::optional<quint32> targetScreenID;
    std::optional<QPointF> postPointerPanelNormalizedPosition;
    std::optional<QString> pointerLabel;
    std::optional<QPointF> dockedPointerTargetLocation;
    std::optional<quint32> dockedPointerScreenID;
    std::optional<QRectF> onboardingClampFrame;
    AdaptiveBarPointerAttachmentSide pointerAttachmentSide =
        AdaptiveBarPointerAttachmentSide::Right;

    bool operator==(const AdaptiveBarPositionModel&) const = default;
};

struct AdaptiveBarPlanModel {
    std::vector<GeminiLiveTodoTask> planTasks;
    qsizetype tasksAbove = 0; // of a longer plan, out of sight
    qsizetype tasksBelow = 0;
    std::optional<QString> activeTaskID; // may name a task that isn't there
    std::optional<QString> planTitle;
    bool isNewerThanCard = false; // the small bar then names the step, not the card
    bool isPlanRestoredForResume = false; // opening the bar then shows the plan first
    bool isStepsExpanded = false;
    qsizetype currentTaskIndex = 0; // the task on show

    std::vector<GeminiLiveAdaptiveBarQuickAction> quickActions; // the model's
    std::optional<QString> pendingQuickActionLabelText; // clicked, not answered yet

    bool operator==(const AdaptiveBarPlanModel&) const = default;
};

struct AdaptiveBarLiveControlModel {
    bool isListening = false;
    bool isThinking = false;
    bool isSearching = false;
    bool isSpeaking = false;
    bool isVoiceHeard = false; // also when the session listens again already
    GeminiLiveSessionStatus liveSessionStatus;
    bool isReconnecting = false;
    GeminiLiveListeningMode liveListeningMode = GeminiLiveListeningMode::HandsFree;
    bool hasMicrophone = true;
    bool isLiveMicrophoneMuted = true;
    bool isLivePaused = false;
    bool isConnectionLost = false; // it ended the last session, which can go on
    bool isSignInLost = false;
    QString liveShortcutPrimaryDisplayText;
    bool canStartLiveSession = false;
    bool hasSessionInstructions = false;

    std::optional<QString> currentProjectTitle;
    std::optional<QString> currentProjectSummary;
    std::optional<QuillfernProjectSourceType> currentProjectSourceType;
    std::optional<QString> activeGuidedProjectName;
    std::optional<QString> activeGuidedProjectSummary;
    std::optional<QString> activeChallengeTitle;
    std::optional<QString> activeChallengeDetailText;

    bool isLiveStartChooserPresented = false;
    bool isEndLiveSessionConfirmationPresented = false;
    std::optional<int> idleAutoEndWarningRemainingSeconds;
    GeminiLiveSessionSummaryState sessionSummaryState;
    std::optional<GeminiLiveSessionSummary> latestSessionSummary;
    std::optional<GeminiLiveSessionNotice> liveSessionNotice;

    bool isConnected() const
    {
        return liveSessionStatus.kind == GeminiLiveSessionStatus::Connected;
    }
    // Also while its connection is replaced.
    bool isTalkUnderWay() const { return isConnected() || isReconnecting; }
    // Connecting or connected; stopping is neither idle nor running.
    bool isRunning() const
    {
        return isConnected() || liveSessionStatus.kind == GeminiLiveSessionStatus::Connecting;
    }
    bool isIdle() const
    {
        return !isRunning() && liveSessionStatus.kind != GeminiLiveSessionStatus::Stopping;
    }

    bool operator==(const AdaptiveBarLiveControlModel&) const = default;
};

// Each tab shows one kind of content.
using SurfaceContentKind = AdaptiveBarSurfaceTab;

struct AdaptiveBarState {
    AdaptiveBarContentModel content;
    AdaptiveBarPositionModel position;
    AdaptiveBarPlanModel plan;
    AdaptiveBarLiveControlModel liveControl;

    // What the companion keeps of the current thread of screen questions, oldest first
    std::vector<ScreenQuestionHistoryEntry> screenQuestionThread;
    bool isCompanionStarted = true; // without it the bar doesn't show itself
    QString userID; // whose words stand in the page's field

    // What the rules remember
    std::optional<SurfaceContentKind> selectedSurfaceContentKind;
    std::optional<QString> selectedSurfaceScreenQuestionIdentity;
    std::optional<AdaptiveBarMode> modeBeforeEndLiveSessionConfirmation;
    std::optional<AdaptiveBarMode> modeBeforeIdleAutoEndWarning;
    bool shouldHideOverlayAfterEndingLiveSession = false; // nothing reads it yet
    bool pendingQuickActionHasObservedResponseActivity = false;
    bool isAskedOnPlan = false; // by typing or a chip, and the plan is as it was
    bool hasUserPlacedPanel = false;
    bool isAwayForProjects = false; // until the user has looked at them
    std::optional<AdaptiveBarOnboardingPresentationKind> onboardingPresentationKind;

    bool operator==(const AdaptiveBarState&) const = default;
};
