#include "ScreenQuestions.h"

#include "AccessToken.h"
#include "DeepThinkingTexts.h"
#include "ProjectPlanTexts.h"
#include "bar/control/AdaptiveBarSurfaces.h"
#include "base/Failure.h"
#include "base/Localized.h"
#include "base/Text.h"
#include "live/session/ToolResults.h"
#include "memory/ScreenQuestionHistoryStore.h"

#include <ranges>

using namespace std::chrono_literals;
using Phase = AdaptiveBarDeepThinkingProgressPhase;

namespace {

constexpr auto progressKind = AdaptiveBarDeepThinkingProgressKind::ScreenAnalysis;

bool isLoading(const GeminiScreenAnalysisState& state)
{
    return std::holds_alternative<GeminiScreenAnalysisLoading>(state);
}

DeepThinkingTrigger triggerOf(const std::optional<QUuid>& liveRequestID)
{
    return liveRequestID ? DeepThinkingTrigger::ModelDelegated : DeepThinkingTrigger::Manual;
}

std::optional<QString> separateDetail(const ScreenQuestionHistoryEntry& entry)
{
    return entry.hasSeparateDetail() ? std::optional(entry.detailText) : std::nullopt;
}

QString textOf(bool value) { return value ? "true" : "false"; }

}

ScreenQuestions::ScreenQuestions(
    const CompanionServices& services, const SessionRecorder& recorder, CompanionProjects& projects)
    : m_services(services)
    , m_recorder(recorder)
    , m_projects(projects)
    , m_contextTurns(m_services.backend)
    , m_screenAnalysis(m_services.backend)
{
}

bool ScreenQuestions::canAskScreenQuestion() const
{
    const CompanionState& state = m_services.state;
    const LiveSessionState& session = m_services.session.state();
    const bool hasFrame = session.isConnected() && session.hasCurrentScreenAnalysisFrame();
    const bool canTakePicture =
        state.hasScreenRecordingPermission() && state.hasScreenContentPermission();
    return (hasFrame || canTakePicture) && !isLoading(state.screenAnalysisState())
        && !m_carefulRead.isRunning();
}

void ScreenQuestions::askScreenQuestion(const QString& text)
{
    const CompanionState& state = m_services.state;
    const QString question = normalizedQuestion(text);
    if (question.isEmpty())
        return presentMessage(localized("Enter a question about the current screen."));
    if (!m_services.session.state().isConnected()
        && !(state.hasScreenRecordingPermission() && state.hasScreenContentPermission()))
        return presentMessage(localized("Share your screen to use Deep Thinking."));
    if (m_carefulRead.isRunning())
        return presentMessage(localized("Deep Thinking is already reading the current screen."));

    m_services.state.screenAnalysisState.set(GeminiScreenAnalysisLoading());
    m_services.bar.change(presentScreenQuestionAnswer,
        {.questionText = question,
            .answerText = localized("Taking a closer look at the current screen."),
            .isLoading = true});
    const Run asked{.promptText = question,
        .questionText = question,
        .thread = assignThread(question),
        .place = m_services.memory.atWork.place(),
        .context = m_services.memory.workingContext.currentSnapshot()};
    m_question.start([this, asked](std::stop_token stop) { return run(asked, stop); });
}

void ScreenQuestions::handleDeepScreenAnalysisRequest(
    const GeminiLiveDeepScreenAnalysisRequest& request)
{
    // A reading that still runs was for a talk that is over.
    if (isLoading(m_services.state.screenAnalysisState())) {
        // In a later turn: the model's call is answered first.
        m_refusal.start([this, id = request.id](std::stop_token) -> Task<> {
            answerModel(id,
                "A careful screen read is already running. Tell the user you are still checking "
                "and wait for that result.");
            co_return;
        });
        return;
    }
    const Run reading{.promptText = request.analysisPromptText(),
        .questionText = request.questionText,
        .thread = assignThread(request.questionText),
        .place = m_services.memory.atWork.place(),
        .context = m_services.memory.workingContext.currentSnapshot(),
        .usesResponsiveProfile = geminiLiveDeepScreenAnalysisUsesResponsiveProfile(),
        .liveRequestID = request.id};
    m_services.bar.showDeepThinkingProgress(progressKind, Phase::Understanding);
    m_carefulReadRequestID = request.id;
    m_carefulRead.start([this, reading](std::stop_token stop) { return run(reading, stop); });
    m_services.state.screenAnalysisState.announce(); // no question can be asked meanwhile
}

void ScreenQuestions::cancelScreenAnalysisTasks()
{
    if (m_question.isRunning())
        m_services.bar.change(clearScreenQuestionAnswerPreview); // promises one
    m_question.cancel();
    m_refusal.cancel();
    if (m_carefulRead.isRunning()) {
        m_carefulRead.cancel();
        m_services.bar.change(clearDeepThinkingProgress, progressKind);
        m_services.session.screenAnalysis().finish(*m_carefulReadRequestID);
        m_services.state.screenAnalysisState.announce();
    }
    if (isLoading(m_services.state.screenAnalysisState())) forgetAnswer();
}

// Threads

void ScreenQuestions::startScreenQuestionThread()
{
    m_question.cancel();
    if (isLoading(m_services.state.screenAnalysisState())) forgetAnswer();

    const bool hadProject = !m_services.memory.projects.activeProjects().empty();
    const QString title = localized("Quick Questions");
    auto place = m_projects.placeForWork(title);
    if (place && hadProject) beginSession(*place, title);
    if (place)
        m_services.memory.screenQuestions.selectThread(place->sessionID, title);
    else
        m_services.memory.screenQuestions.selectThread(std::nullopt, std::nullopt);
    m_services.bar.change(clearScreenQuestionAnswerPreview);
}

void ScreenQuestions::beginSession(QuillfernProjectSelection& place, const QString& title)
{
    place.sessionID =
        m_services.memory.projects.createSession(place.projectID, title, m_services.clock.now())
            ->id;
    m_services.storage.syncProjectCreation(place);
}

void ScreenQuestions::continueScreenQuestionThread(QUuid threadID)
{
    QuillfernProjectStore& projects = m_services.memory.projects;
    ScreenQuestionHistory& history = m_services.memory.screenQuestions;
    if (const auto session = projects.session(threadID)) {
        projects.selectProject(session->projectID, session->id);
        projects.recordSessionActivity(session->projectID, session->id, m_services.clock.now());
        m_services.storage.loadProjectMessagesIfNeeded(session->id);
        history.selectThread(session->id, session->title);
    } else {
        const auto groups = ScreenQuestionHistoryStore::threadGroups(history.entries());
        const auto group =
            std::ranges::find(groups, threadID, &ScreenQuestionHistoryThreadGroup::id);
        if (group == groups.end()) return;
        m_looseThread = withProjectAtWork(threadID);
        history.selectThread(group->id, group->titleText);
    }
    // Or the project's plan would follow a moment later, and hide the answer.
    m_services.bar.change(followPlan, m_services.memory.atWork.plan());
    // They come newest first.
    const auto newest =
        std::ranges::find(history.entries(), threadID, &ScreenQuestionHistoryEntry::workThreadID);
    if (newest != history.entries().end()) presentAnswer(*newest);
    m_services.analytics.capture("settings_action_clicked",
        {{"action", "screen_question_thread_continued"}, {"source", "settings"}});
}

// The active thread unless it was left, else the session at work, the thread of the last 45
// minutes, or a new one.
ScreenQuestions::Thread ScreenQuestions::assignThread(const QString& question)
{
    ScreenQuestionHistory& history = m_services.memory.screenQuestions;
    QuillfernProjectStore& projects = m_services.memory.projects;
    const auto groups = ScreenQuestionHistoryStore::threadGroups(history.entries());
    const auto planTitle = workingPlanThreadTitle();
    const auto titleOfQuestion = ScreenQuestionHistoryEntry::threadTitle({}, question);
    const auto place = m_services.memory.atWork.selection();

    const auto choose = [&]() -> Thread {
        if (const auto& active = m_services.state.activeScreenQuestionThreadID();
            active && !isLeft(*active)) {
            if (const auto& title = m_services.state.activeScreenQuestionThreadTitle())
                return {*active, *title};
            if (planTitle) return {*active, *planTitle};
            const auto group =
                std::ranges::find(groups, *active, &ScreenQuestionHistoryThreadGroup::id);
            return {*active, group == groups.end() ? titleOfQuestion : group->titleText};
        }
        if (const auto session = place ? projects.session(place->sessionID) : std::nullopt)
            return {session->id, session->title};
        if (!groups.empty() && !isLeft(groups.front().id)
            && groups.front().latestAskedAt().addDuration(45min) >= m_services.clock.now())
            return {groups.front().id, groups.front().titleText};
        return {QUuid::createUuid(), titleOfQuestion};
    };
    const Thread thread = choose();
    history.selectThread(thread.id, thread.titleText);
    const auto session = projects.session(thread.id);
    if (!session)
        m_looseThread = withProjectAtWork(thread.id);
    else if (!m_services.memory.atWork.isInSession()) // the user may have looked at another one
        projects.selectProject(session->projectID, session->id);
    return thread;
}

std::pair<QUuid, QUuid> ScreenQuestions::withProjectAtWork(QUuid threadID) const
{
    const auto& project = m_services.memory.atWork.project();
    return {threadID, project ? project->id : QUuid()};
}

// For another project or a later session, or because its own is gone.
bool ScreenQuestions::isLeft(QUuid threadID) const
{
    const QuillfernProjectStore& projects = m_services.memory.projects;
    const auto session = projects.session(threadID);
    if (!session) return m_looseThread != withProjectAtWork(threadID);
    const auto place = m_services.memory.atWork.selection();
    const auto here = place ? projects.session(place->sessionID) : std::nullopt;
    if (!here) return m_services.memory.atWork.isInSession(); // whose project was deleted
    return here->projectID != session->projectID || here->lastActivityAt > session->lastActivityAt;
}

static std::vector<QuillfernProjectMessage> messagesOf(const ScreenQuestionHistoryEntry& entry)
{
    QuillfernProjectMessage question{.role = QuillfernProjectMessageRole::User,
        .kind = QuillfernProjectMessageKind::ScreenQuestion,
        .text = entry.questionText,
        .metadata = {{"confidence", nameOf(entry.confidence)}},
        .createdAt = entry.askedAt};
    QuillfernProjectMessage answer{.role = QuillfernProjectMessageRole::Assistant,
        .kind = QuillfernProjectMessageKind::ScreenAnswer,
        .text = entry.answerText,
        .metadata = {{"model", entry.model},
            {"did_update_working_context", textOf(entry.didUpdateWorkingContext)},
            {"did_update_plan", textOf(entry.didUpdatePlan)}},
        .createdAt = entry.askedAt};
    if (entry.hasSeparateDetail()) answer.metadata["detail"] = entry.detailText;
    return {std::move(question), std::move(answer)};
}

std::vector<QuillfernProjectMessage> ScreenQuestions::messagesIn(QUuid threadID) const
{
    const QuillfernProjectStore& projects = m_services.memory.projects;
    std::vector<QuillfernProjectMessage> messages;
    if (projects.session(threadID)) {
        messages = projects.messagesForSession(threadID);
        std::ranges::move(m_recorder.unsavedMessages(threadID), std::back_inserter(messages));
    } else {
        for (const auto& entry : m_services.memory.screenQuestions.entries() | std::views::reverse)
            if (entry.workThreadID == threadID)
                std::ranges::move(messagesOf(entry), std::back_inserter(messages));
    }
    return messages;
}

// "Make it shorter" is about a text of which the working context knows only the beginning, and what
// was said in a talk it doesn't know at all.
static QuillfernWorkingContextSnapshot withMessages(
    QuillfernWorkingContextSnapshot context, const std::vector<QuillfernProjectMessage>& messages)
{
    using Kind = QuillfernProjectMessageKind;
    using EventKind = QuillfernWorkingContextEventKind;
    using Speaker = GeminiLiveTranscriptSpeaker;
    auto& events = context.recentEvents;
    qsizetype room = 12000; // characters, the newest ones
    qsizetype roomForSpeech = room / 2; // or a long talk would push out a text before it
    std::vector<QuillfernWorkingContextEvent> whole;
    for (const QuillfernProjectMessage& message : messages | std::views::reverse) {
        const bool isSpeech = message.kind == Kind::LiveTranscript;
        const bool isText = message.kind == Kind::ScreenQuestion
            || message.kind == Kind::ScreenAnswer || message.kind == Kind::AssistantText;
        if (!isSpeech && !isText) continue;
        const bool isOfUser = message.role == QuillfernProjectMessageRole::User;
        QString text = message.wholeText();
        if (isSpeech) text.prepend(displayName(isOfUser ? Speaker::User : Speaker::Gemini) + ": ");
        text = firstCharacters(text, isSpeech ? std::min(room, roomForSpeech) : room);
        if (text.isEmpty()) continue;
        room -= characterCount(text);
        if (isSpeech) {
            roomForSpeech -= characterCount(text);
            const bool isOfSameTalk = !whole.empty()
                && whole.back().kind == EventKind::ContextUpdate
                && whole.back().createdAt == message.createdAt;
            if (isOfSameTalk) // an id and a time for each line would take more room than the words
                whole.back().text.prepend(text + '\n');
            else
                whole.push_back({newUuidText(), EventKind::ContextUpdate, text, message.createdAt});
            continue;
        }
        whole.push_back(
            {newUuidText(), isOfUser ? EventKind::UserQuestion : EventKind::AssistantAnswer, text,
                message.createdAt});
        const QString line = text.simplified();
        std::erase_if(events, [&](const auto& known) { return line.startsWith(known.text); });
    }
    events.insert(events.end(), whole.rbegin(), whole.rend());
    std::ranges::stable_sort(events, {}, &QuillfernWorkingContextEvent::createdAt);
    return context;
}

std::optional<QString> ScreenQuestions::workingPlanThreadTitle() const
{
    const auto& plan = m_services.memory.atWork.plan();
    return plan ? normalizedSingleLineText(plan->titleText, 80) : std::nullopt;
}

// The answer may have given the plan another title. A new plan begins its own thread, and so does a
// new project.
ScreenQuestions::Thread ScreenQuestions::threadOfAnswer(
    const Run& run, std::optional<QuillfernProjectSelection>& place)
{
    ScreenQuestionHistory& history = m_services.memory.screenQuestions;
    Thread thread = run.thread;
    if (m_services.state.activeScreenQuestionThreadID() != thread.id) return thread;
    const auto title = workingPlanThreadTitle();
    const auto& asked = run.place.selection;
    const bool isNewProject = place && (!asked || asked->projectID != place->projectID);
    const bool isNewPlan = place && title && run.place.plan.empty();
    const bool hasQuestions =
        std::ranges::count(history.entries(), thread.id, &ScreenQuestionHistoryEntry::workThreadID);
    if (isNewPlan && !isNewProject && hasQuestions && !m_services.memory.atWork.isInSession())
        beginSession(*place, *title);
    if (isNewPlan || isNewProject) thread.id = place->sessionID;
    thread.titleText = title.value_or(thread.titleText);
    history.selectThread(thread.id, thread.titleText);
    return thread;
}

// One question from the picture to the answer

Task<> ScreenQuestions::run(Run run, std::stop_token stop)
{
    try {
        const auto answer = co_await ask(run, stop);
        // Else it could change a plan that is out of date, which would be stored over the new one.
        co_await m_services.storage.refreshForTalk(stop);
        finish(run, answer);
    } catch (const std::exception& error) {
        fail(run, error);
    }
    if (run.liveRequestID)
        m_services.state.screenAnalysisState.announce(); // the user may ask again
}

Task<GeminiContextTurnResult> ScreenQuestions::ask(Run run, std::stop_token stop)
{
    ScreenQuestion question{.text = run.promptText,
        .askedAt = m_services.clock.now(),
        .usesResponsiveProfile = run.usesResponsiveProfile,
        .isModelDelegated = run.liveRequestID.has_value()};
    if (const auto& frame = m_services.session.latestScreenAnalysisJPEGFrameData())
        question.imageData = *frame;
    else if (run.liveRequestID)
        throw GeminiScreenAnalysisClientError(localized("No current screen frame is available."));
    else
        question.imageData = co_await m_services.takePicture(6, stop);
    if (!m_services.memory.atWork.isInSession()
        && m_services.storage.hasUnloadedMessages(run.thread.id))
        co_await m_services.storage.loadLastTalk(run.thread.id, stop);
    run.context = withMessages(run.context, messagesIn(run.thread.id));

    showProgress(run, Phase::ReadingSources);
    m_services.analytics.capture("deep_thinking_started",
        {{"prompt_character_count", characterCount(run.promptText)},
            {"image_byte_count", question.imageData.size()},
            {"latency_profile", run.usesResponsiveProfile ? "responsive" : "accurate"},
            {"trigger", toJson(triggerOf(run.liveRequestID))}});
    question.responseLanguage = m_services.session.settings().resolvedResponseLanguage();
    const auto ask = [this, question, context = run.context, stop](
                         std::optional<QString> token) -> Task<GeminiContextTurnResult> {
        try {
            co_return co_await m_contextTurns.requestTurn(question, context, token, stop);
        } catch (const GeminiContextTurnClientError& error) {
            if (error.statusCode != 404) throw;
        }
        co_return {
            .screenAnalysisResult = co_await m_screenAnalysis.analyze(question, token, stop)};
    };
    co_return co_await askWithAccessToken<GeminiContextTurnResult>(m_services.account, ask, stop);
}

void ScreenQuestions::finish(const Run& run, const GeminiContextTurnResult& result)
{
    auto answer = result.screenAnalysisResult;
    const auto& requestID = run.liveRequestID;
    if (requestID && !m_services.session.screenAnalysis().isCurrent(*requestID)) {
        m_services.bar.change(clearDeepThinkingProgress, progressKind);
        return;
    }
    m_services.analytics.capture("deep_thinking_succeeded",
        {{"model", toJson(answer.model)}, {"confidence", toJson(answer.confidence)},
            {"answer_character_count", characterCount(answer.answerText)},
            {"latency_profile", run.usesResponsiveProfile ? "responsive" : "accurate"},
            {"trigger", toJson(triggerOf(requestID))}});

    const bool hasStayed = m_projects.isStillAt(run.place);
    auto [place, hasChangedPlan, hadNoRoom] = m_projects.applyTurn(run.place,
        {.question = run.questionText,
            .answer = answer.answerText,
            .contextPatch = result.contextPatch,
            .planPatch = result.planPatch,
            .isTyped = !requestID,
            .firstTitle =
                ScreenQuestionHistoryEntry::threadTitle(run.thread.titleText, run.questionText)});
    if (hadNoRoom) answer.answerText = noRoomText();
    if (!requestID) m_services.state.screenAnalysisState.set(answer);
    const bool isAtWork = hasStayed || (place && m_services.memory.atWork.is(place->projectID));
    const Thread thread = isAtWork ? threadOfAnswer(run, place) : run.thread;
    const ScreenQuestionHistoryEntry entry{.id = QUuid::createUuid(),
        .workThreadID = thread.id,
        .workThreadTitle =
            ScreenQuestionHistoryEntry::threadTitle(thread.titleText, run.questionText),
        .askedAt = m_services.clock.now(),
        .questionText = run.questionText,
        .answerText = answer.answerText,
        .detailText = answer.detailText,
        .confidence = answer.confidence,
        .model = deepThinkingModelLabel(answer.model, triggerOf(requestID)),
        .didUpdateWorkingContext = true,
        .didUpdatePlan = hasChangedPlan};
    fileEntry(entry, place);

    if (requestID) {
        m_services.session.screenAnalysis().finish(*requestID);
        m_services.bar.change(clearDeepThinkingProgress, progressKind);
        m_services.bar.change(
            presentThoughtOutAnswer, run.questionText, answer.answerText, separateDetail(entry));
    } else {
        presentAnswer(entry);
    }
    if (!requestID && !isAtWork) return; // a talk about something else isn't interrupted
    m_services.session.screenAnalysis().sendResult(
        delegatedScreenAnalysisResultText(run.questionText, answer, requestID.has_value()));
}

void ScreenQuestions::fail(const Run& run, const std::exception& error)
{
    Json properties{{"error_category", toJson(deepThinkingErrorCategory(error))},
        {"latency_profile", run.usesResponsiveProfile ? "responsive" : "accurate"},
        {"trigger", toJson(triggerOf(run.liveRequestID))}};
    if (const auto status = deepThinkingStatusCode(error)) properties["status_code"] = *status;
    m_services.analytics.capture("deep_thinking_failed", properties);
    if (!run.liveRequestID) {
        qWarning("⚠️ A typed question failed: %s", qPrintable(loggedFailureText(error)));
        presentMessage(deepThinkingFailureMessage(error));
        return m_services.bar.change(returnScreenQuestion, run.questionText);
    }
    if (!m_services.session.screenAnalysis().isCurrent(*run.liveRequestID))
        return m_services.bar.change(clearDeepThinkingProgress, progressKind);
    showProgress(run, Phase::Failed);
    answerModel(*run.liveRequestID,
        "Quillfern could not finish the careful screen read. Tell the user you could not read it "
        "closely and ask them to zoom in or try again.");
}

// The question with its answer also goes into the project: into the session that is its thread, if
// that is one of its own.
void ScreenQuestions::fileEntry(
    const ScreenQuestionHistoryEntry& entry, const std::optional<QuillfernProjectSelection>& place)
{
    m_services.memory.screenQuestions.add(entry);
    m_services.storage.syncScreenQuestionHistory(entry);

    if (!place) return;
    const auto session = m_services.memory.projects.session(entry.workThreadID);
    const bool isThreadThere = session && session->projectID == place->projectID;
    m_projects.keepMessages(
        {place->projectID, isThreadThere ? session->id : place->sessionID}, messagesOf(entry));
}

void ScreenQuestions::showProgress(const Run& run, Phase phase)
{
    if (!run.liveRequestID || !m_services.session.screenAnalysis().isCurrent(*run.liveRequestID))
        return;
    m_services.bar.updateDeepThinkingProgressPhase(progressKind, phase);
}

void ScreenQuestions::presentAnswer(const ScreenQuestionHistoryEntry& entry)
{
    m_presentedEntryID = entry.id;
    m_services.bar.change(presentScreenQuestionAnswer,
        {.questionText = entry.questionText,
            .answerText = entry.answerText,
            .detailText = separateDetail(entry)});
}

// The bar would show it until the next one comes.
void ScreenQuestions::clearDeletedAnswer()
{
    const AdaptiveBarState& bar = m_services.bar.state();
    const auto& shown = bar.content.screenQuestionAnswerPreview;
    const bool isKept = std::ranges::count(m_services.memory.screenQuestions.entries(),
        m_presentedEntryID, &ScreenQuestionHistoryEntry::id);
    if (!shown || shown->isLoading || isKept) return;
    if (!bar.liveControl.isIdle()) return m_services.bar.change(clearScreenQuestionAnswerPreview);
    // Once it was hidden, it doesn't open again when the history closes.
    m_services.bar.change(hideAndReset);
    m_services.bar.change(reveal);
}

void ScreenQuestions::presentMessage(const QString& message)
{
    m_services.state.screenAnalysisState.set(GeminiScreenAnalysisFailure{message});
    m_services.bar.change(presentScreenQuestionMessage, message);
    m_services.bar.pinRichCard(20s);
}

void ScreenQuestions::answerModel(const QUuid& requestID, const QString& status)
{
    DelegatedWork& work = m_services.session.screenAnalysis();
    if (work.finish(requestID)) work.sendStatus(status);
}

// What the user deletes

void ScreenQuestions::deleteScreenQuestionHistoryEntry(QUuid id)
{
    if (m_services.memory.screenQuestions.remove(id))
        m_services.storage.syncScreenQuestionDeletions({id});
    clearDeletedAnswer();
}

void ScreenQuestions::deleteScreenQuestionThread(QUuid threadID)
{
    m_services.storage.syncScreenQuestionDeletions(
        m_services.memory.screenQuestions.removeThread(threadID));
    clearDeletedAnswer();
}

void ScreenQuestions::clearScreenQuestionHistory()
{
    m_services.memory.screenQuestions.clear();
    m_services.storage.syncScreenQuestionHistoryClearing();
    clearDeletedAnswer();
}
