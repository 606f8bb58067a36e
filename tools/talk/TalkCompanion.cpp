#include "TalkCompanion.h"

#include "Terminal.h"
#include "base/Failure.h"
#include "live/session/ToolResults.h"

bool TalkCompanion::begin(const GeminiLiveDeepScreenAnalysisRequest& request)
{
    m_readingForModel.start(
        [this, request](std::stop_token stop) { return answer(request, stop); });
    return true;
}

bool TalkCompanion::begin(const GeminiLiveDeepThinkingRequest& request)
{
    m_thinkingForModel.start(
        [this, request](std::stop_token stop) { return answer(request, stop); });
    return true;
}

void TalkCompanion::onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry)
{
    print("[history] " + entry.endReason);
    if (entry.summary) print(entry.summary->displayText());
}

Task<GeminiScreenAnalysisResult> TalkCompanion::read(ScreenQuestion question, std::stop_token stop)
{
    const auto& frame = m_session->latestScreenAnalysisJPEGFrameData();
    question.imageData = frame ? *frame : co_await m_snapshots.captureJPEGFrame(6, stop);
    question.responseLanguage = m_session->settings().resolvedResponseLanguage();
    const auto token = co_await m_account.validAccessToken(stop);
    const auto result = co_await m_screenAnalysis.analyze(question, token, stop);
    print("[screen] " + result.answerText);
    co_return result;
}

Task<> TalkCompanion::answer(GeminiLiveDeepScreenAnalysisRequest request, std::stop_token stop)
{
    const ScreenQuestion question{.text = request.analysisPromptText(), .isModelDelegated = true};
    try {
        const auto result = co_await read(question, stop);
        if (m_session->screenAnalysis().finish(request.id))
            m_session->screenAnalysis().sendResult(
                delegatedScreenAnalysisResultText(request.questionText, result, true));
    } catch (const std::exception& error) {
        if (m_session->screenAnalysis().finish(request.id))
            m_session->screenAnalysis().sendStatus(failureText(error));
    }
}

Task<> TalkCompanion::answer(GeminiLiveDeepThinkingRequest request, std::stop_token stop)
{
    const bool isPlan = request.intent == GeminiLiveDeepThinkingIntent::Plan;
    const ProjectPlanGoal goal{.goal = request.questionText,
        .background = request.backgroundText.value_or("The user is in a live session."),
        .forcePlan = isPlan,
        .requestKind = isPlan ? ProjectPlanRequestKind::Plan : ProjectPlanRequestKind::Answer,
        .responseLanguage = m_session->settings().resolvedResponseLanguage()};
    DelegatedWork& work = m_session->deepThinking();
    try {
        const auto token = co_await m_account.validAccessToken(stop);
        const auto result =
            co_await m_planner.requestPlan(m_planner.makeRequest(goal, token), {}, stop);
        if (work.finish(request.id))
            work.sendResult(
                "[quillfern delegated deep thinking result]\nSpeakable answer: " + apply(result)
                + "\nSay only the speakable answer.\n"
                  "[/quillfern delegated deep thinking result]");
    } catch (const std::exception& error) {
        print("[thinking] " + failureText(error));
        if (work.finish(request.id)) work.sendStatus(failureText(error));
    }
}

// Returns what the model is told.
QString TalkCompanion::apply(const ProjectPlanResult& result)
{
    if (const auto* const answer = std::get_if<ProjectPlanAnswer>(&result)) {
        print("[thinking] " + answer->answerText);
        return answer->answerText;
    }
    if (const auto* const clarification = std::get_if<ProjectPlanClarification>(&result)) {
        QStringList questions;
        for (const auto& asked : clarification->questions) questions << asked.question;
        return "More must be known first. " + questions.join(' ');
    }
    if (const auto* const plan = std::get_if<ProjectPlanWorkingPlan>(&result)) {
        m_plan = patchedItems(m_plan, plan->planPatch, m_plan, QDateTime::currentDateTimeUtc());
        m_display.show(GeminiLiveTodoPlanDirective{.plan = visiblePlan({}, m_plan)});
    }
    return "The plan is shown.";
}
