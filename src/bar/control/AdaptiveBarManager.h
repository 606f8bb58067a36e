#pragma once

#include "AdaptiveBarBindings.h"
#include "AdaptiveBarCards.h"
#include "AdaptiveBarPlacement.h"
#include "analytics/QuillfernAnalytics.h"
#include "app/Notifications.h"
#include "base/DelayedAction.h"
#include "live/session/LiveSessionManager.h"
#include "live/values/GeminiQuillfernDirective.h"

// The bar's controller. It keeps the state, follows what the rest of the program publishes, and
// does what the user, the live model and the companion ask of the bar. What that does to the state
// is written down in the rules beside this file, what the bar shows in AdaptiveBarAnswers.
class AdaptiveBarManager {
public:
    struct Services {
        AdaptiveBarCompanion& companion;
        LiveSessionManager& liveSession;
        const Published<GeminiLiveHoldShortcut>& holdShortcut;
        const ProjectAtWork& atWork;
        const ChallengeMilestoneManager& challenges;
        QuillfernAnalytics& analytics;
        Notifications& notifications;
        Settings& settings;
        Clock& clock;
        std::function<AdaptiveBarScreens()> screens; // those of this moment
    };

    explicit AdaptiveBarManager(Services services);

    // Announced once after each operation that changed something.
    PublishedBy<AdaptiveBarManager, AdaptiveBarState> state;

    // For callers that write single fields, or combine rules. The edit must not call the manager.
    void change(const std::function<void(AdaptiveBarState&)>& edit);

    AdaptiveBarCompanion& companion() const { return m_services.companion; }
    LiveSessionManager& liveSession() const { return m_services.liveSession; }

    // What the live model asks for
    void applyGuideDirective(const GeminiQuillfernDirective& directive);
    void applyTodoPlanDirective(
        const GeminiLiveTodoPlanDirective& directive, PlanOrigin origin = PlanOrigin::Live);
    // That of the project at work. The bar follows its changes by itself, but quietly.
    void presentPlan();
    void applyQuickActions(const GeminiLiveAdaptiveBarQuickActionsDirective& directive);

    // What the companion shows
    void presentSessionStartCard(const std::optional<QuillfernProject>& project);
    void presentScreenQuestionAnswer(const AdaptiveBarScreenQuestionAnswerPreview& answer);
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

    // The place of the bar
    void centerOnScreen(const std::optional<AdaptiveBarScreen>& screen, Movement movement);
    // The user has moved the bar. Also stores the place.
    void updatePositionFromWindowFrame(QPointF place, const AdaptiveBarScreen& screen);
    void persistBarPosition();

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

    // Of the chips that are to be seen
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
    using Edit = std::function<void(AdaptiveBarState&)>;

    void record(const QString& actionType, const QString& actionID);
    void followProgress();
    void navigatePlan(const std::function<bool(AdaptiveBarState&)>& go, const char* actionID);
    void recordMessage(const QString& text, AdaptiveBarTextPromptMode mode);
    void closeLiveStartChooser();
    void showProjects();

    const Services m_services;
    DelayedAction m_pinEnd;
    DelayedAction m_progressEnd;
    AdaptiveBarBindings m_bindings;
};
