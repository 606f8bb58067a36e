#pragma once

#include "AdaptiveBarCompanion.h"
#include "AdaptiveBarScreen.h"
#include "AdaptiveBarState.h"
#include "analytics/QuillfernAnalytics.h"
#include "app/Notifications.h"
#include "base/DelayedAction.h"
#include "challenges/ChallengeMilestoneManager.h"
#include "live/inputs/keys/GeminiLiveHoldShortcut.h"
#include "live/session/LiveSessionManager.h"
#include "live/values/GeminiQuillfernDirective.h"
#include "projects/QuillfernProjectStore.h"

// The bar's controller. It keeps the state, follows what the rest of the program publishes, and
// does what the user, the live model and the companion ask of the bar. What that does to the state
// is written down in the rules beside this file.
class AdaptiveBarManager {
public:
    struct Services {
        AdaptiveBarCompanion& companion;
        LiveSessionManager& liveSession;
        const Published<GeminiLiveHoldShortcut>& holdShortcut;
        const QuillfernProjectStore& projects;
        const ChallengeMilestoneManager& challenges;
        QuillfernAnalytics& analytics;
        Notifications& notifications;
        Settings& settings;
        Clock& clock;
        std::function<AdaptiveBarScreens()> screens; // those of this moment
    };

    explicit AdaptiveBarManager(Services services);
    ~AdaptiveBarManager();

    // Announced once after each operation that changed something. Only the manager sets it.
    Published<AdaptiveBarState> state;

    // For callers that write single fields. The edit must not call the manager.
    void change(const std::function<void(AdaptiveBarState&)>& edit);

    AdaptiveBarCompanion& companion() const { return m_services.companion; }
    LiveSessionManager& liveSession() const { return m_services.liveSession; }

    // What the live model asks for
    void applyGuideDirective(const GeminiQuillfernDirective& directive);
    void applyTodoPlanDirective(
        const GeminiLiveTodoPlanDirective& directive, bool isRestoredForResume);
    void applyQuickActions(const GeminiLiveAdaptiveBarQuickActionsDirective& directive);
    // What is to be seen, for the model; none while the bar is hidden or empty.
    std::optional<QString> visibleBarContextText() const;

    // What the companion shows
    void presentSessionStartCard(const std::optional<QuillfernProject>& project, bool hasContext);
    void presentScreenQuestionAnswer(
        const QString& question, const QString& answer, bool isLoading);
    void clearScreenQuestionAnswerPreview();
    // Until then the model's cards don't replace this one.
    void pinRichCard(std::chrono::milliseconds duration);
    void showDeepThinkingProgress(AdaptiveBarDeepThinkingProgressKind kind,
        AdaptiveBarDeepThinkingProgressPhase phase, std::optional<qint64> sourceCount = {});
    void updateDeepThinkingProgressPhase(AdaptiveBarDeepThinkingProgressKind kind,
        AdaptiveBarDeepThinkingProgressPhase phase, std::optional<qint64> sourceCount = {});
    // Without a kind, whatever it is.
    void clearDeepThinkingProgress(std::optional<AdaptiveBarDeepThinkingProgressKind> kind = {});
    void updateListeningState(bool isListening);
    void showMinimizedBar();
    void resetToIdleMinimized();
    void resetBarContent();

    // The window
    void centerOnScreen(const std::optional<AdaptiveBarScreen>& screen, bool isAnimated);
    // The user has moved the bar. Also stores the place.
    void updatePositionFromWindowFrame(QPointF center, const AdaptiveBarScreen& screen);
    void persistBarPosition();
    void updatePointerAttachmentSide(double centerX);
    void returnFromPointerMode();

    // The user's clicks
    void expand();
    void minimize();
    void toggleExpandOrMinimize();
    void closeFromSideControl();
    void setMinimizedTextCollapsed(bool isCollapsed);
    void selectSurfaceFromPage(AdaptiveBarSurfaceTab tab);
    void returnToPlanFromPage();

    void showStep(qint64 index);
    void showNextStep();
    void showPreviousStep();
    void showNextTask();
    void showPreviousTask();
    void jumpToTask(qint64 index);
    void toggleStepsExpanded();

    void setTranscriptExpanded(bool isExpanded);
    void toggleTranscriptExpanded();
    void toggleScreenQuestionTranscript();

    void performQuickAction(GeminiLiveAdaptiveBarQuickActionID id);
    // Whether the message was taken: the page then empties its field.
    bool sendComposerMessage(const QString& text);
    void setTextPromptLineCount(qint64 count);
    void toggleTextPromptMode();
    void toggleMinimizedTextPrompt();

    void startLiveSession(AdaptiveBarLiveStartKind kind);
    void toggleLiveSession();
    void toggleLiveStartChooser();
    void dismissLiveStartChooser();
    void openProjectHistory();
    void openProjectTemplates();
    void openProjectRoute();

    void summarizeAndEndLiveSession();
    void discardLiveSessionWithoutSummary();
    void cancelEndLiveSessionConfirmation();
    void dismissSessionSummary();

private:
    const Services m_services;
};
