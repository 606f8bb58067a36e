#pragma once

#include "AdaptiveBarBindings.h"
#include "AdaptiveBarCards.h"
#include "AdaptiveBarPlacement.h"
#include "AdaptiveBarQuickActions.h"
#include "AdaptiveBarSurfaces.h"
#include "analytics/QuillfernAnalytics.h"
#include "app/Notifications.h"
#include "base/DelayedAction.h"
#include "live/session/LiveSessionManager.h"
#include "live/values/GeminiQuillfernDirective.h"

// The bar's controller. It keeps the state, follows what the rest of the program publishes, and
// does what takes more than a change of the state. What only changes the state is a rule in the
// files beside this one, for change(); what the bar shows is in AdaptiveBarAnswers.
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

    // The edit must not call the manager.
    void change(const std::function<void(AdaptiveBarState&)>& edit);
    // By one rule: change(setMinimizedTextCollapsed, true)
    template <typename... Values>
    void change(
        void (*rule)(AdaptiveBarState&, Values...), const std::type_identity_t<Values>&... values)
    {
        change([&](AdaptiveBarState& state) { rule(state, values...); });
    }

    AdaptiveBarCompanion& companion() const { return m_services.companion; }
    LiveSessionManager& liveSession() const { return m_services.liveSession; }

    // What the companion shows

    // That of the project at work. The bar follows its changes by itself, but quietly.
    void presentPlan();
    // Until then the model's cards don't replace this one.
    void pinRichCard(std::chrono::milliseconds duration);
    void showDeepThinkingProgress(AdaptiveBarDeepThinkingProgressKind kind,
        AdaptiveBarDeepThinkingProgressPhase phase, std::optional<qint64> sourceCount = {});
    void updateDeepThinkingProgressPhase(AdaptiveBarDeepThinkingProgressKind kind,
        AdaptiveBarDeepThinkingProgressPhase phase, std::optional<qint64> sourceCount = {});

    // The user has moved the bar. Also stores the place.
    void updatePositionFromWindowFrame(QPointF place, const AdaptiveBarScreen& screen);

    // The user's clicks
    void minimize();
    void toggleExpandOrMinimize();
    void closeFromSideControl();
    void selectSurfaceFromPage(AdaptiveBarSurfaceTab tab);
    void returnToPlanFromPage();

    void showNextTask();
    void showPreviousTask();
    void jumpToTask(qint64 index);
    void toggleStepsExpanded();

    void toggleTranscriptExpanded();
    void toggleScreenQuestionTranscript();

    // Of the chips that are to be seen
    void performQuickAction(GeminiLiveAdaptiveBarQuickActionID id);
    // Whether the message was taken: the page then empties its field.
    bool sendComposerMessage(const QString& text);
    void toggleTextPromptMode();
    void toggleMinimizedTextPrompt();

    void startLiveSession(AdaptiveBarLiveStartKind kind);
    void toggleLiveSession();
    void continueLostSession(); // in the same project
    void signInAgain();
    void toggleLiveStartChooser();
    void dismissLiveStartChooser();
    void openProjectHistory();
    void openProjectTemplates();
    void openProjectRoute();

    void summarizeAndEndLiveSession();
    void discardLiveSessionWithoutSummary();

private:
    using Edit = std::function<void(AdaptiveBarState&)>;

    void record(const QString& actionType, const QString& actionID);
    void followProgress();
    void navigatePlan(const std::function<bool(AdaptiveBarState&)>& go, const char* actionID);
    void recordMessage(const QString& text, AdaptiveBarTextPromptMode mode);
    void startWithWhatIsShown();
    void closeLiveStartChooser();
    void showProjects();

    const Services m_services;
    DelayedAction m_pinEnd;
    DelayedAction m_progressEnd;
    AdaptiveBarBindings m_bindings;
};
