#include "StartProjectPanelManager.h"

#include "PanelPlacement.h"
#include "StartProjectRequests.h"
#include "base/Localized.h"
#include "companion/ProjectPlanTexts.h"

static constexpr int width = 460;
static constexpr double minimumHeight = 520;

StartProjectPanelManager::StartProjectPanelManager(const PanelServices& services)
    : m_services(services)
    , m_page(
          "startProject/appearance", [] { return Json::object(); }, services.appearance,
          services.clock)
    , m_panel(services.engine, "start-project", m_page)
    , m_account(services.account.isGoogleSignedIn.observeChanges([this](bool isSignedIn) {
        // Who has to sign in again goes on with the conversation.
        const BetaAccessManager& account = m_services.account;
        const bool hasToSignInAgain = account.validationErrorMessage() || account.isValidating();
        if (isSignedIn ? account.storedUserID() != m_userID : !hasToSignInAgain) close();
    }))
{
    m_page.on("close", [this](const Json&) { close(); });
    answerTextActions(m_page, services.engine);
    m_height.follow(
        m_page, [](double wanted) { return std::max(wanted, minimumHeight); },
        [this] { fitToContents(); });
    m_page.onRequest(
        "intakeTurn", [this](const Json& payload, const WebPanelCompletion& completion) {
            m_intake->add([this, payload, completion](std::stop_token stop) {
                return answer(completion, requestIntake(payload, stop), stop);
            });
        });
    // The page forgets an earlier request, so that one gets no answer.
    m_page.onRequest(
        "generatePlan", [this](const Json& payload, const WebPanelCompletion& completion) {
            m_planning.start([this, payload, completion](std::stop_token stop) {
                return answer(completion, generatePlan(planGoalIn(payload), stop), stop);
            });
        });
    m_page.on("cancelPlan", [this](const Json&) { m_planning.cancel(); });
}

void StartProjectPanelManager::show()
{
    m_userID = m_services.account.storedUserID();
    m_panel.show(centeredIn(screenUnderPointer(), {width, m_height.pixels()}));
}

void StartProjectPanelManager::close()
{
    m_planning.cancel();
    m_intake.emplace();
    m_panel.close();
    m_height.reset();
}

// The top edge stays where it is, if there is room below.
void StartProjectPanelManager::fitToContents()
{
    if (!m_panel.isVisible()) return;
    QRect panel = m_panel.geometry();
    const QRect screen = screenOf(panel);
    panel.setSize(sizeOn(screen, {width, m_height.pixels()}));
    m_panel.setGeometry(movedInto(screen, panel));
}

Task<> StartProjectPanelManager::answer(
    WebPanelCompletion completion, Task<Json> request, std::stop_token stop)
{
    const auto fail = [&completion](const QString& message) {
        completion.succeed(bridgeDictionary(message));
    };
    try {
        completion.succeed(co_await request);
    } catch (const Cancelled&) {
        if (stop.stop_requested()) throw;
        fail(localized("The project plan request was canceled.")); // the user has signed out
    } catch (const std::exception& error) {
        fail(projectPlanFailureMessage(error));
        m_services.companion.planning().endRefusedSignIn(error);
    }
}

Task<Json> StartProjectPanelManager::requestIntake(Json payload, std::stop_token stop)
{
    co_return intakeReply(
        co_await m_services.companion.planning().requestProjectIntake(intakeTurnsIn(payload),
            intakeSlotsIn(payload), flagIn(payload, "stretchOptIn").value_or(false), stop));
}

Task<Json> StartProjectPanelManager::generatePlan(ProjectPlanGoal goal, std::stop_token stop)
{
    const auto showPhase = [this](ProjectPlanPhase phase) {
        m_panel.window()->host().sendMessage("plan/progress", {{"phase", toJson(phase)}});
    };
    const WorkPlace asked = m_services.companion.memory().atWork.place();
    const auto result =
        co_await m_services.companion.planning().requestProjectPlan(goal, showPhase, stop);
    co_return bridgeDictionary(apply(result, goal, asked));
}

ProjectPlanIntakeBridgeResult StartProjectPanelManager::apply(
    const ProjectPlanResult& result, const ProjectPlanGoal& goal, const WorkPlace& asked)
{
    if (std::holds_alternative<ProjectPlanAnswer>(result))
        return localized("I couldn’t apply the generated answer.");
    if (const auto* clarification = std::get_if<ProjectPlanClarification>(&result)) {
        if (goal.forcePlan || clarification->questions.empty())
            return localized("I couldn’t finish the plan after that clarification.");
        return clarification->questions;
    }
    const auto summary = m_services.companion.planning().applyProjectPlanResult(
        result, goal.goal, asked, goal.constraints.split('\n', Qt::SkipEmptyParts));
    if (!summary) return localized("I couldn’t apply the generated plan.");
    return *summary;
}
