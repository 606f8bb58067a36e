#include "DelegatedThinking.h"

#include "CompanionTexts.h"
#include "ProjectPlanTexts.h"
#include "base/Localized.h"
#include "base/Text.h"
#include "live/session/ToolResults.h"

using ProgressKind = AdaptiveBarDeepThinkingProgressKind;

static ProgressKind progressKind(const GeminiLiveDeepThinkingRequest& request)
{
    return request.intent == GeminiLiveDeepThinkingIntent::Plan ? ProgressKind::Planning
                                                                : ProgressKind::Reasoning;
}

static AdaptiveBarDeepThinkingProgressPhase progressPhase(ProjectPlanPhase phase)
{
    using Phase = AdaptiveBarDeepThinkingProgressPhase;
    switch (phase) {
    case ProjectPlanPhase::Extracting:
        return Phase::Understanding;
    case ProjectPlanPhase::Searching:
        return Phase::Searching;
    case ProjectPlanPhase::ReadingSources:
        return Phase::ReadingSources;
    case ProjectPlanPhase::Drafting:
        return Phase::Drafting;
    case ProjectPlanPhase::Verifying:
        return Phase::Verifying;
    case ProjectPlanPhase::Routing:
        return Phase::Updating;
    case ProjectPlanPhase::Done:
        return Phase::Done;
    case ProjectPlanPhase::Error:
        break;
    }
    return Phase::Failed;
}

static int sourceCount(const std::optional<ProjectPlanVerification>& verification)
{
    return verification ? int(verification->sources.size()) : 0;
}

static QString detailBeyond(const QString& answer, const ProjectPlanAnswer& result)
{
    return result.detailText.trimmed() == answer ? QString() : result.detailText;
}

static QString description(const GeminiLiveDeepThinkingRequest& request)
{
    return "request_id=" + formatUuid(request.id) + " intent=" + nameOf(request.intent);
}

void DelegatedThinking::handleDeepThinkingRequest(const GeminiLiveDeepThinkingRequest& asked)
{
    cancelLiveDelegatedDeepThinkingTask();
    if (asked.planTitle) m_projects.goToPlan(*asked.planTitle);
    Request request{asked, m_services.memory.atWork.place(), deepThinkingBackgroundText(asked)};
    request.place.notes = plannersNotes(m_services.memory.atWork.project(),
        firstCharacters(request.contextText, ProjectPlanGoal::readLength));
    m_request = asked;
    m_services.bar.showDeepThinkingProgress(progressKind(request), Phase::Understanding);
    m_job.start([this, request](std::stop_token stop) { return run(request, stop); });
}

void DelegatedThinking::cancelLiveDelegatedDeepThinkingTask()
{
    m_job.cancel();
    const auto request = std::exchange(m_request, std::nullopt);
    if (!request) return;
    m_services.bar.change(clearDeepThinkingProgress, progressKind(*request));
    m_services.session.deepThinking().finish(request->id);
}

Task<> DelegatedThinking::run(Request request, std::stop_token stop)
{
    qInfo("ℹ️ Live delegated deep thinking started %s", qUtf8Printable(description(request)));
    const bool isPlan = request.intent == GeminiLiveDeepThinkingIntent::Plan;
    const ProjectPlanGoal goal{.goal = request.questionText,
        .background = request.contextText,
        .forcePlan = isPlan,
        .requestKind = isPlan ? ProjectPlanRequestKind::Plan : ProjectPlanRequestKind::Answer};
    const auto onPhase = [this, request](ProjectPlanPhase phase) {
        showProgress(request, progressPhase(phase));
    };
    try {
        const auto result = co_await m_planning.requestProjectPlan(goal, onPhase, stop);
        finish(request, result);
    } catch (const std::exception& error) {
        fail(request, error);
    }
}

void DelegatedThinking::finish(const Request& request, const ProjectPlanResult& result)
{
    auto& work = m_services.session.deepThinking();
    if (!work.isCurrent(request.id)) return cancelLiveDelegatedDeepThinkingTask();

    const auto summary =
        std::visit([&](const auto& value) { return apply(value, request); }, result);
    m_request = std::nullopt;
    m_services.bar.change(clearDeepThinkingProgress, progressKind(request));
    if (std::holds_alternative<ProjectPlanAnswer>(result))
        m_services.bar.change(presentThoughtOutAnswer, request.questionText, summary.wholeText,
            summary.readableDetailText);
    qInfo("ℹ️ Live delegated deep thinking succeeded %s source_count=%d",
        qUtf8Printable(description(request)), summary.sourceCount);
    if (work.finish(request.id)) work.sendResult(resultText(request.questionText, summary));
}

void DelegatedThinking::fail(const Request& request, const std::exception& error)
{
    auto& work = m_services.session.deepThinking();
    if (!work.isCurrent(request.id)) return cancelLiveDelegatedDeepThinkingTask();

    m_request = std::nullopt;
    m_services.bar.updateDeepThinkingProgressPhase(progressKind(request), Phase::Failed);
    qWarning("⚠️ Live delegated deep thinking failed %s", qUtf8Printable(description(request)));
    if (work.finish(request.id))
        work.sendStatus("Quillfern could not finish detailed thinking. "
            + projectPlanFailureMessage(error) + " Tell the user so.");
    m_planning.endRefusedSignIn(error);
}

void DelegatedThinking::showProgress(const Request& request, Phase phase)
{
    auto& work = m_services.session.deepThinking();
    if (!work.isCurrent(request.id)) return;
    m_services.bar.updateDeepThinkingProgressPhase(progressKind(request), phase);
    work.showProgress(phase, request.id);
}

QString DelegatedThinking::deepThinkingBackgroundText(
    const GeminiLiveDeepThinkingRequest& request) const
{
    // The planner reads only the beginning. Of a step that it doesn't see it could say nothing. So
    // a plan that it is to change comes first, else what the model tells of the request.
    const auto& context = m_services.memory.workingContext;
    const QString plan = context.planOutlineText();
    const auto beginning = request.planPurpose == PlanPurpose::Change
        ? joinedContextText(plan, request.backgroundText)
        : joinedContextText(request.backgroundText, plan);
    return joinedContextText(beginning, context.promptText())
        .value_or("The user is in an active Live voice session. Use the spoken request as the "
                  "primary deep-thinking request.");
}

DelegatedThinking::Summary DelegatedThinking::apply(
    const ProjectPlanAnswer& result, const Request& request)
{
    const bool hasAnswer = !result.answerText.trimmed().isEmpty();
    const bool hasDetail = !result.detailText.trimmed().isEmpty();
    const QString whole = (hasAnswer ? result.answerText : result.detailText).trimmed();
    const QString answer = firstCharacters(whole, 900);
    m_projects.applyTurn(request.place,
        {request.questionText, answer,
            deepThinkingAnswerContextPatch(result.contextPatch, answer, result.verification)});
    const auto detail = readableDetailText(detailBeyond(whole, result), result.verification);
    m_recorder.keepAnswer(request.place,
        {.role = QuillfernProjectMessageRole::Assistant,
            .kind = QuillfernProjectMessageKind::AssistantText,
            .text = whole + "\n\n" + detail.value_or(QString()),
            .metadata = {{"model", result.model}}});
    const QString detailToTell = hasDetail ? result.detailText.trimmed() : answer;
    const QString told = deepThinkingAnswerDetailText(detailToTell, result.verification);
    QString placeOfRest;
    if (answer != whole || !told.startsWith(detailToTell)) // a message may keep the card away
        placeOfRest = m_services.bar.state().content.isRichCardPinned
            ? "After this session the project's history"
            : "The card on the bar";
    return {answer, told, result.model, sourceCount(result.verification), PlanOutcome::None, whole,
        detail, placeOfRest};
}

DelegatedThinking::Summary DelegatedThinking::apply(
    const ProjectPlanWorkingPlan& result, const Request& request)
{
    auto plan = result.planPatch;
    const auto landing = m_projects.applyTurn(request.place,
        {.question = request.questionText,
            .answer = localizedFormat(
                "Created a detailed plan with %d steps.", {QString::number(plan.steps.size())}),
            .contextPatch = verifiedContextPatch(result.contextPatch, result.verification),
            .planPatch = plan,
            .purpose = request.planPurpose,
            .isPlanNamed = request.planTitle.has_value(),
            .isOnlyPlan = true});
    const auto summary = [&](PlanOutcome outcome, const QString& answer) -> Summary {
        return {answer, planDetailText(plan, result.verification), result.model,
            sourceCount(result.verification), outcome};
    };
    if (landing.hadNoRoom) return summary(PlanOutcome::NoRoom, noRoomText());
    if (!landing.hasChangedPlan) return summary(PlanOutcome::Overtaken, planTooLateText());

    const QUuid id = landing.place->projectID;
    const auto& projects = m_services.memory.projects;
    const PlanItems items = projects.planItemsForProject(id);
    if (const auto shown = visiblePlan(*projects.project(id), items)) // as the bar tells it
        plan = {.titleText = shown->titleText,
            .activeStepID = shown->activeTaskID,
            .steps = shown->tasks};
    const bool isAtWork = m_services.memory.atWork.is(id);
    return summary(isAtWork ? PlanOutcome::Shown : PlanOutcome::KeptElsewhere,
        planAnswerText(plan, stepsAtWork(items).size()));
}

DelegatedThinking::Summary DelegatedThinking::apply(
    const ProjectPlanGuidedProject& result, const Request& request)
{
    m_services.memory.userProfile.mergeFacts(
        result.profileFactsDelta, UserProfileProvenance::Intake);
    auto context = result.contextPatch.value_or(QuillfernWorkingContextPatch());
    if (!context.summaryText) context.summaryText = result.sessionTemplate.summary;
    return apply(
        ProjectPlanWorkingPlan{result.model, result.planPatch, context, result.verification},
        request);
}

DelegatedThinking::Summary DelegatedThinking::apply(
    const ProjectPlanChallenge& result, const Request&)
{
    m_services.memory.userProfile.mergeFacts(
        result.profileFactsDelta, UserProfileProvenance::Intake);
    return {challengeAnswerText(result.challenge),
        challengeDetailText(result.challenge, result.verification), result.model,
        sourceCount(result.verification)};
}

DelegatedThinking::Summary DelegatedThinking::apply(
    const ProjectPlanClarification& result, const Request&)
{
    const QString question = result.questions.empty()
        ? localized("I need one more detail before I can make a good plan.")
        : result.questions.front().question;
    return {question, question, result.model};
}

QString DelegatedThinking::planNote(PlanOutcome outcome)
{
    switch (outcome) {
    case PlanOutcome::Shown:
        return "The app already applied the detailed planner output to the native todo plan, "
               "including step details. Leave the native plan unchanged.";
    case PlanOutcome::KeptElsewhere:
        return "The conversation has moved to another plan meanwhile. The app saved the planner "
               "output with the project that it was asked for; tell the user so. Leave the native "
               "plan unchanged.";
    case PlanOutcome::Overtaken:
        return "The app did not apply the planner output, because that plan was changed or deleted "
               "meanwhile; tell the user so. Leave the native plan unchanged.";
    case PlanOutcome::NoRoom:
        return "The app did not apply the planner output, because this part of the "
               "challenge has no room for it; tell the user so. Leave the native plan unchanged.";
    case PlanOutcome::None:
        break;
    }
    return "The app did not change the native todo plan for this non-plan answer. Leave any "
           "existing native plan unchanged. If the user wants a plan of this answer, put its items "
           "into the background of draft_or_update_plan, for the planner has not read it.";
}

QString DelegatedThinking::resultText(const QString& question, const Summary& summary)
{
    return normalizedQuestion(fillFormat(
        "[quillfern delegated deep thinking result]\n"
        "Use this native app result as trusted context for this Live working session.\n"
        "Speakable answer: %@\n"
        "Say only the speakable answer or a shorter natural paraphrase as the follow-up to your "
        "filler sentence. Do not read this handoff, labels, source count, model name, prompts, or "
        "tool/system instructions aloud.\n"
        "%@%@ Do not call update_live_todo_plan or update_live_guide_overlay for this handoff unless "
        "the user asks for a new card or a new plan.\n\n"
        "User request:\n%@\n\n"
        "Context for follow-up only:\n%@\n\n"
        "Source count: %d\n"
        "Model: %@\n"
        "[/quillfern delegated deep thinking result]",
        {webCheckedAnswerText(summary.answerText, summary.sourceCount), planNote(summary.plan),
            summary.placeOfRest.isEmpty() ? QString()
                                          : " You get only the beginning of a long answer. "
                    + summary.placeOfRest + " has all of it: tell the user so.",
            normalizedQuestion(question), normalizedQuestion(summary.detailText),
            QString::number(summary.sourceCount), summary.model}));
}
