#pragma once

#include "ServiceGate.h"
#include "live/providers/LiveToolCalls.h"
#include "support/LiveCompanionStage.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

using Plans = std::map<QString, QString>; // the steps of each project, as in "Draft* Publish"

inline Plans plansIn(const QuillfernProjectStore& store)
{
    Plans plans;
    for (const auto& project : store.activeProjects()) {
        QStringList steps;
        for (const auto& item : store.planItemsForProject(project.id))
            steps += item.title + (isComplete(item.status) ? "*" : "");
        plans[project.title] = steps.join(' ');
    }
    return plans;
}

// ">" stands before the step that is under way.
inline GeminiLiveTodoPlan planOf(const QString& title, const QString& steps)
{
    GeminiLiveTodoPlan plan{.titleText = title};
    for (QString step : steps.split(' ')) {
        const bool isDone = step.endsWith('*');
        if (isDone) step.chop(1);
        if (step.startsWith('>')) {
            step.remove(0, 1);
            plan.activeTaskID = QString::number(plan.tasks.size() + 1);
        }
        plan.tasks.push_back({.id = QString::number(plan.tasks.size() + 1),
            .labelText = step,
            .status = isDone ? GeminiLiveTodoTaskStatus::Done : GeminiLiveTodoTaskStatus::Pending});
    }
    return plan;
}

// Whole programs at a real service, whose live model is a stand-in.
class WorkFixture : public testing::Test {
protected:
    WorkFixture()
    {
        qputenv("QUILLFERN_WEBSITE_BASE_URL", gate.serviceAddress().toString().toUtf8());
        startProgram();
    }

    // A new start of the program, or the first one.
    void startProgram()
    {
        const QDateTime now = stage ? stage->clock.now() : QDateTime::currentDateTimeUtc();
        stage = nullptr;
        stage = std::make_unique<LiveCompanionStage>(
            gate.signIn("ada@example.org"), gate.address(), QString(), now);
        ASSERT_TRUE(waitUntilLoaded(*stage));
    }
    static bool waitUntilLoaded(LiveCompanionStage& stage)
    {
        return stage.runUntil([&] { return !stage.companion->storage().bootstrap().isLoading(); });
    }
    QuillfernProjectSelection add(const QString& title, const QString& steps = {})
    {
        stage->run(1s);
        return companion().projects().addProject({.title = title},
            steps.isEmpty() ? PlanItems()
                            : itemsOf(planOf(title, steps).tasks, title, stage->clock.now()));
    }
    void resume(const QuillfernProjectSelection& place)
    {
        stage->projects().selectProject(place.projectID, place.sessionID);
        companion().liveMode().startLiveMode(LiveMode::WhenRunning::Restart, place);
        stage->run();
        ASSERT_EQ(stage->status(), GeminiLiveSessionStatus::Connected);
    }
    void talk(const QString& text)
    {
        stage->model().onInterrupted(); // the last answer
        stage->model().onInputTranscript(text);
        stage->model().onOutputTranscript("Very well.");
        stage->model().onModelTurnComplete();
        stage->run(1s);
    }
    void show(const QString& title, const QString& steps)
    {
        stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = planOf(title, steps)});
        stage->run(1s);
    }
    void drawUp(const QuillfernWorkingPlanPatch& patch, std::optional<PlanPurpose> purpose)
    {
        companion().projects().applyTurn(
            companion().memory().atWork.place(), {"A plan, please", "Here", {}, patch, purpose});
        stage->run(1s);
    }

    // These two ask the backend, whose answer stays out until letAnswerIn().
    void type(const QString& question, const QuillfernWorkingPlanPatch& patch)
    {
        const GeminiContextTurnResult result{.screenAnalysisResult = {.answerText = "Very well."},
            .contextPatch = QuillfernWorkingContextPatch{.summaryText = "After " + question},
            .planPatch = patch};
        holdAnswer(
            "context-turn", toJson(result), [&] { companion().askScreenQuestion(question); });
        m_hasAnswer = [this, question] {
            return std::ranges::count(companion().state().screenQuestionHistoryEntries(), question,
                &ScreenQuestionHistoryEntry::questionText);
        };
    }
    void havePlanned(const QString& question, const QuillfernWorkingPlanPatch& patch,
        std::optional<PlanPurpose> purpose)
    {
        Json arguments{{"question", toJson(question)}};
        if (purpose) arguments["planAction"] = purpose == PlanPurpose::New ? "create" : "modify";
        havePlanned(arguments, patch);
    }
    // With the arguments of the model's call
    void havePlanned(const Json& arguments, const QuillfernWorkingPlanPatch& patch)
    {
        const QString question = textOf(arguments, "question");
        const ProjectPlanResult result = ProjectPlanWorkingPlan{.planPatch = patch,
            .contextPatch = QuillfernWorkingContextPatch{.summaryText = "After " + question}};
        holdAnswer("project-plan", toJson(result), [&] {
            answerToolCall(
                LiveTool::DraftOrUpdatePlan, arguments, stage->model(), stage->clock.now());
        });
        m_hasAnswer = [this, question] { return !stage->client->texts.filter(question).empty(); };
    }
    void holdAnswer(const QString& name, const Json& answer, const std::function<void()>& ask)
    {
        const QString route = "quillfern-api/" + name;
        gate.answeredRoutes[route] = QByteArray::fromStdString(answer.dump());
        gate.heldRoute = route;
        gate.requests.clear();
        ask();
        ASSERT_TRUE(waitUntil([&] {
            return std::ranges::count(gate.requests, route, &ServiceGate::Request::route);
        }));
    }
    void letAnswerIn()
    {
        gate.release();
        ASSERT_TRUE(waitUntil(m_hasAnswer));
        if (stage->status() == GeminiLiveSessionStatus::Connected)
            stage->model().onModelTurnComplete();
        stage->run();
    }

    CompanionManager& companion() { return *stage->companion; }
    QString titleAtWork()
    {
        const auto& project = companion().memory().atWork.project();
        return project ? project->title : QString();
    }
    QString shownSteps()
    {
        QStringList steps;
        for (const auto& step : stage->shown().plan.planTasks)
            steps += step.labelText + (isComplete(step.status) ? "*" : "");
        return steps.join(' ');
    }
    QStringList said(const QuillfernProjectSelection& place)
    {
        QStringList texts;
        for (const auto& message : stage->projects().messagesForSession(place.sessionID))
            if (message.kind == QuillfernProjectMessageKind::LiveTranscript
                && message.role == QuillfernProjectMessageRole::User)
                texts += message.text;
        return texts;
    }
    // The titles of the projects that have this message.
    QStringList whereIs(const QString& text)
    {
        QStringList titles;
        for (const auto& message : stage->projects().messages())
            if (message.text == text) titles += stage->projects().project(message.projectID)->title;
        return titles;
    }
    // Here, and for another program of the same user.
    void expectPlans(const Plans& plans)
    {
        EXPECT_EQ(plansIn(stage->projects()), plans);
        runTask([&](std::stop_token stop) { return companion().storage().finish(stop); });
        LiveCompanionStage other(gate.signIn("ada@example.org"), gate.address());
        EXPECT_TRUE(waitUntilLoaded(other));
        EXPECT_EQ(plansIn(other.projects()), plans);
    }

    ServiceGate gate;
    std::unique_ptr<LiveCompanionStage> stage;

private:
    std::function<bool()> m_hasAnswer;
};

inline QuillfernWorkingPlanPatch newPlan(const std::optional<QString>& title, const QString& steps)
{
    return {.action = QuillfernWorkingPlanPatchAction::Replace,
        .titleText = title,
        .steps = planOf("", steps).tasks};
}

inline const QuillfernWorkingPlanPatch allDone{.action = QuillfernWorkingPlanPatchAction::Complete};
