#include "TalkCompanion.h"

#include "Terminal.h"
#include "base/Failure.h"
#include "live/session/ToolResults.h"

void TalkCompanion::setBar(AdaptiveBarManager& bar)
{
    m_bar = &bar;
    const LiveSessionState& state = m_session->state();
    const auto tellWhoSpeaks = [this, &state](const auto&) {
        const bool isHeard = state.isConnected() && !state.isMicrophoneMuted()
            && state.interactionPhase() == GeminiLiveInteractionPhase::Listening
            && (state.listeningMode() == GeminiLiveListeningMode::PushToTalk
                || state.isUserSpeechActive());
        m_bar->change(updateListeningState, isHeard);
    };
    m_observations = {state.status.observeLater(tellWhoSpeaks),
        state.isMicrophoneMuted.observeLater(tellWhoSpeaks),
        state.interactionPhase.observeLater(tellWhoSpeaks),
        state.isUserSpeechActive.observeLater(tellWhoSpeaks)};
}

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
    using enum AdaptiveBarDeepThinkingProgressKind;
    if (m_bar)
        m_bar->showDeepThinkingProgress(
            ScreenAnalysis, AdaptiveBarDeepThinkingProgressPhase::ReadingSources);
    try {
        const auto result = co_await read(question, stop);
        if (m_session->screenAnalysis().finish(request.id))
            m_session->screenAnalysis().sendResult(
                delegatedScreenAnalysisResultText(request.questionText, result, true));
    } catch (const std::exception& error) {
        if (m_session->screenAnalysis().finish(request.id))
            m_session->screenAnalysis().sendStatus(failureText(error));
    }
    if (m_bar) m_bar->change(clearDeepThinkingProgress, ScreenAnalysis);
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
    const auto kind = isPlan ? AdaptiveBarDeepThinkingProgressKind::Planning
                             : AdaptiveBarDeepThinkingProgressKind::Reasoning;
    if (m_bar)
        m_bar->showDeepThinkingProgress(kind, AdaptiveBarDeepThinkingProgressPhase::Understanding);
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
    if (m_bar) m_bar->change(clearDeepThinkingProgress, kind);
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
        m_plan = patchedItems(std::move(m_plan), plan->planPatch, QDateTime::currentDateTimeUtc());
        m_display.show(GeminiLiveTodoPlanDirective{.plan = visiblePlan({}, m_plan)});
    }
    return "The plan is shown.";
}

bool TalkCompanion::canAskScreenQuestion() const
{
    return !std::holds_alternative<GeminiScreenAnalysisLoading>(m_screenAnalysisState());
}

void TalkCompanion::askScreenQuestion(const QString& question)
{
    if (!m_thread()) m_thread.set(QUuid::createUuid());
    m_screenAnalysisState.set(GeminiScreenAnalysisLoading());
    m_bar->change(presentScreenQuestionAnswer,
        {.questionText = question.trimmed(),
            .answerText = "Taking a closer look at the current screen.",
            .isLoading = true});
    m_readingForUser.start([this, question = question.trimmed()](
                               std::stop_token stop) { return answer(question, stop); });
}

Task<> TalkCompanion::answer(QString question, std::stop_token stop)
{
    QString answerText;
    try {
        const auto result = co_await read({.text = question}, stop);
        m_screenAnalysisState.set(result);
        answerText = result.answerText;
    } catch (const std::exception& error) {
        answerText = failureText(error);
        m_screenAnalysisState.set(GeminiScreenAnalysisFailure{answerText});
    }
    auto questions = m_questions();
    questions.insert(questions.begin(),
        {.id = QUuid::createUuid(),
            .workThreadID = *m_thread(),
            .askedAt = QDateTime::currentDateTimeUtc(),
            .questionText = question,
            .answerText = answerText});
    m_questions.set(std::move(questions));
    m_bar->change(
        presentScreenQuestionAnswer, {.questionText = question, .answerText = answerText});
}

void TalkCompanion::startScreenQuestionThread()
{
    m_readingForUser.cancel();
    m_screenAnalysisState.set({});
    m_thread.set(QUuid::createUuid());
    m_bar->change(clearScreenQuestionAnswerPreview);
}

void TalkCompanion::startQuickLiveMode()
{
    if (m_bar) m_bar->change(reveal);
    m_session->start();
    if (m_bar && m_bar->state().content.mode == AdaptiveBarMode::Minimized)
        m_bar->change(presentSessionStartCard, std::nullopt);
}
