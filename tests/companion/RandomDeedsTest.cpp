#include "WorkFixture.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "live/providers/LiveToolCalls.h"

#include <gmock/gmock.h>

#include <random>

using testing::HasSubstr;
using enum GeminiLiveTodoTaskStatus;

namespace {

// Plans and challenges come and change in every way that there is, in any order. A plain list
// beside the program knows which steps each project has to hold, and which of them are done.
class RandomDeeds : public WorkFixture {
protected:
    using Steps = std::map<QString, bool>; // whether they are done

    void deed()
    {
        static constexpr std::pair<const char*, void (RandomDeeds::*)()> deeds[] = {
            {"tick", &RandomDeeds::tick}, {"tick", &RandomDeeds::tick},
            {"tick", &RandomDeeds::tick}, {"tick", &RandomDeeds::tick},
            {"tickByTyping", &RandomDeeds::tickByTyping}, {"moveOn", &RandomDeeds::moveOn},
            {"takeBack", &RandomDeeds::takeBack}, {"showAgain", &RandomDeeds::showAgain},
            {"addStep", &RandomDeeds::addStep}, {"showNewPlan", &RandomDeeds::showNewPlan},
            {"comeBack", &RandomDeeds::comeBack},
            {"havePlanChanged", &RandomDeeds::havePlanChanged},
            {"havePlanChanged", &RandomDeeds::havePlanChanged},
            {"haveNewPlan", &RandomDeeds::haveNewPlan},
            {"haveNextPlan", &RandomDeeds::haveNextPlan},
            {"startProject", &RandomDeeds::startProject},
            {"startChallenge", &RandomDeeds::startChallenge},
            {"resumeAny", &RandomDeeds::resumeAny}, {"restart", &RandomDeeds::restart},
            {"deleteProject", &RandomDeeds::deleteProject},
            {"leaveChallenge", &RandomDeeds::leaveChallenge}};
        const auto& [name, act] = deeds[below(std::size(deeds))];
        SCOPED_TRACE(name);
        (this->*act)();
        if (!HasFatalFailure()) expectAgreement();
    }
    void begin(int seed)
    {
        random.seed(unsigned(seed));
        companion().projects().deleteAllProjects();
        expected.clear();
        resume(add("Untitled", ""));
    }

    std::map<QUuid, Steps> expected;

private:
    std::size_t below(std::size_t count) { return random() % count; }
    QString newLabel() { return QString("label%1").arg(++m_count, 4, 10, QChar('0')); }
    GeminiLiveTodoPlan newPlan()
    {
        GeminiLiveTodoPlan plan{.titleText = "Plan for " + newLabel()};
        for (std::size_t count = 2 + below(11); count > 0 && plan.tasks.size() < 9; --count)
            plan.tasks.push_back({QString::number(plan.tasks.size() + 1), newLabel(),
                below(2) ? std::optional(QString("Mind the gap. ").repeated(30)) : std::nullopt});
        return plan;
    }
    const std::optional<GeminiLiveTodoPlan>& seen() { return companion().memory().atWork.plan(); }
    QUuid here() { return companion().memory().atWork.project()->id; }
    bool isChallenge()
    {
        return companion().memory().atWork.project()->sourceType
            == QuillfernProjectSourceType::ChallengeTemplate;
    }
    bool& step(const GeminiLiveTodoTask& task)
    {
        return expected[here()][task.labelText.left(100)];
    }
    static Steps stepsOf(const GeminiLiveTodoPlan& plan)
    {
        Steps steps;
        for (const auto& task : plan.tasks)
            steps[task.labelText.left(100)] = isComplete(task.status);
        return steps;
    }
    static std::size_t current(const GeminiLiveTodoPlan& plan)
    {
        return std::ranges::find(plan.tasks, *plan.activeTaskID, &GeminiLiveTodoTask::id)
            - plan.tasks.begin();
    }

    // As the live model sends it, in the words of one provider or another
    void call(const GeminiLiveTodoPlan& plan)
    {
        const bool hasOtherWords = below(2);
        Json tasks = Json::array();
        for (const auto& task : plan.tasks) {
            QString status = nameOf(task.status);
            if (hasOtherWords && task.status == Done) status = "completed";
            if (hasOtherWords && task.status == Active) status = "in_progress";
            tasks.push_back({{"id", toJson(task.id)}, {"labelText", toJson(task.labelText)},
                {"status", toJson(status)}});
        }
        Json arguments{{"titleText", toJson(plan.titleText)}, {"tasks", tasks}};
        if (plan.activeTaskID) arguments["activeTaskID"] = toJson(*plan.activeTaskID);
        const Json answer =
            answerToolCall(LiveTool::UpdateTodoPlan, arguments, stage->model(), stage->clock.now());
        stage->run(1s);
        ASSERT_TRUE(seen());
        EXPECT_EQ(answer.value("current_plan", ""), seen()->summaryText().toStdString());
    }

    void tick()
    {

        if (!seen() || !seen()->hasOpenTask()) return;
        auto plan = *seen();
        const std::size_t at = current(plan);
        step(plan.tasks[at]) = true;
        // Models forget the other ticks, the next step, the ids and the title.
        if (below(3) == 0)
            for (auto& task : plan.tasks) task.status = Pending;
        if (below(3) == 0)
            for (auto& task : plan.tasks)
                task.id = "step-" + QString::number(&task - &plan.tasks[0]);
        if (below(3) == 0) plan.titleText = "In other words";
        plan.tasks[at].status = Done;
        plan.activeTaskID = std::nullopt;
        if (at + 1 < plan.tasks.size() && below(2)) plan.activeTaskID = plan.tasks[at + 1].id;
        call(plan);
        if (below(4) == 0) call(plan); // and repeat themselves
    }
    void tickByTyping()
    {
        if (!seen() || !seen()->hasOpenTask()) return;
        auto task = seen()->tasks[current(*seen())];
        step(task) = true;
        task.status = Done;
        drawUp({.action = QuillfernWorkingPlanPatchAction::Update, .updatedSteps = {task}}, {});
    }
    // The model names the next step, but leaves the old one active.
    void moveOn()
    {
        if (!seen() || isChallenge()) return;
        auto plan = *seen();
        const std::size_t at = current(plan);
        if (at + 1 >= plan.tasks.size() || plan.tasks[at + 1].status != Pending) return;
        plan.tasks[at].status = Active;
        plan.activeTaskID = plan.tasks[at + 1].id;
        const QString next = plan.tasks[at + 1].labelText;
        call(plan);
        EXPECT_EQ(seen()->tasks[current(*seen())].labelText, next);
    }
    void takeBack()
    {
        if (!seen()) return;
        auto plan = *seen();
        const auto done = std::ranges::find(plan.tasks, Done, &GeminiLiveTodoTask::status);
        if (done == plan.tasks.end()) return;
        done->status = Active;
        plan.activeTaskID = done->id;
        step(*done) = false;
        call(plan);
    }
    void showAgain()
    {
        if (!seen()) return;
        auto plan = *seen();
        const bool isFinished = !plan.hasOpenTask();
        for (auto& task : plan.tasks) task.status = Pending;
        if (isFinished) // begins anew: all of a plan, or the last part of a challenge
            for (auto& [label, isDone] : expected[here()])
                if (!isChallenge() || stepsOf(plan).contains(label)) isDone = false;
        call(plan);
    }
    void addStep()
    {
        if (!seen() || seen()->tasks.size() == 9 || isChallenge() || !seen()->hasOpenTask()) return;
        auto plan = *seen();
        plan.tasks.insert(plan.tasks.begin() + below(plan.tasks.size() + 1), {"new", newLabel()});
        for (const auto& [label, isDone] : stepsOf(plan)) expected[here()][label] = isDone;
        call(plan);
    }
    void showNewPlan()
    {
        const auto plan = newPlan();
        call(plan);
        take(stepsOf(plan));
    }
    // A plan that is new is at work now, in a project that has nothing else.
    void take(const Steps& steps)
    {
        EXPECT_TRUE(expected[here()].empty());
        expected[here()] = steps;
        m_ofThisTalk.push_back(*seen());
    }
    void comeBack()
    {
        if (m_ofThisTalk.empty()) return;
        const auto plan = m_ofThisTalk[below(m_ofThisTalk.size())];
        // As it was when it was new: whoever isn't through with it keeps what is done.
        const auto hasAll = [&](const auto& project) {
            return std::ranges::all_of(plan.tasks,
                [&](const auto& task) { return project.second.contains(task.labelText); });
        };
        // Next week's may have all steps of this week's. Whoever is at one of the two stays there.
        auto owner = expected.find(here());
        if (owner == expected.end() || !hasAll(*owner)) {
            if (std::ranges::count_if(expected, hasAll) != 1) return;
            owner = std::ranges::find_if(expected, hasAll);
        }
        const bool isFinished =
            std::ranges::all_of(owner->second, [](const auto& step) { return step.second; });
        if (isFinished || owner->second.size() != plan.tasks.size()) return;
        call(plan);
        EXPECT_EQ(here(), owner->first);
    }

    // The planner gives back what it was told of, with one more step or without one.
    void havePlanChanged()
    {
        if (!seen() || !seen()->hasOpenTask()) return;
        const GeminiLiveDeepThinkingRequest request{.id = QUuid::createUuid(),
            .questionText = "Change it",
            .intent = GeminiLiveDeepThinkingIntent::Plan,
            .planPurpose = PlanPurpose::Change};
        const QString question = request.questionText + QString::number(++m_count);
        QuillfernWorkingPlanPatch patch{.action = QuillfernWorkingPlanPatchAction::Replace};
        const QString told = companion().memory().workingContext.planOutlineText().left(1200);
        Steps steps = expected[here()];
        for (const QString& line : told.split('\n').mid(1)) {
            const QString label = line.section("] ", 1);
            patch.steps.push_back({QString::number(patch.steps.size() + 1), label, {},
                line.contains("[done") ? Done : Pending});
        }
        ASSERT_EQ(patch.steps.size(), seen()->tasks.size());
        if (below(2)) {
            // Without the last one a full list would look as if that had no room.
            const auto open = std::ranges::find(patch.steps, Pending, &GeminiLiveTodoTask::status);
            if (open + 1 != patch.steps.end()) {
                steps.erase(open->labelText.left(100));
                patch.steps.erase(open);
            }
        }
        if (below(2))
            std::erase_if(patch.steps, [](const auto& step) { return step.status == Done; });
        patch.steps.insert(
            patch.steps.begin() + below(patch.steps.size() + 1), {"more", newLabel()});
        if (patch.steps.size() > 9 && below(2)) { // some planners give nine at most
            const auto last = patch.steps.back();
            patch.steps.pop_back();
            // A new step at the end has taken the place of an open one.
            if (patch.steps.back().id == "more" && last.status != Done)
                steps.erase(last.labelText.left(100));
        }
        for (const auto& step : patch.steps)
            if (!steps.contains(step.labelText.left(100))) steps[step.labelText] = false;
        const auto added = std::ssize(steps) - std::ssize(expected[here()]);
        const bool hasRoom = !isChallenge() || added <= 0 || seen()->tasks.size() < 8;
        if (hasRoom) expected[here()] = steps;
        havePlanned(question, patch, PlanPurpose::Change);
        letAnswerIn();
        stage->run(21s);
    }
    void haveNewPlan()
    {
        const auto plan = newPlan();
        havePlanned("Plan " + QString::number(++m_count),
            {.titleText = plan.titleText, .steps = plan.tasks}, PlanPurpose::New);
        if (below(2)) { // an eager model
            const auto sketch = newPlan();
            stage->model().onToolCall(GeminiLiveTodoPlanDirective{.plan = sketch});
        }
        letAnswerIn();
        take(stepsOf(plan));
        auto again = *seen(); // "Okay, let's start"
        again.titleText = "Let us start";
        call(again);
        stage->run(21s);
    }
    // Next week's is called as this week's, and has some of its steps.
    void haveNextPlan()
    {
        if (!seen() || isChallenge()) return;
        auto plan = newPlan();
        plan.titleText = seen()->titleText;
        for (std::size_t at = 0; at < std::min(plan.tasks.size() - 1, seen()->tasks.size()); ++at)
            if (below(2)) plan.tasks[at].labelText = seen()->tasks[at].labelText;
        havePlanned("Plan " + QString::number(++m_count),
            {.titleText = plan.titleText, .steps = plan.tasks}, PlanPurpose::New);
        letAnswerIn();
        take(stepsOf(plan));
        stage->run(21s);
    }
    void startProject()
    {
        const bool isAgain = seen() && !isChallenge() && below(2);
        const auto plan = isAgain ? *seen() : newPlan();
        auto steps = plan.tasks;
        for (auto& step : steps) step.status = Pending;
        const bool isFinished = isAgain && !seen()->hasOpenTask();
        const QUuid before = here();
        companion().planning().applyProjectPlanResult(
            ProjectPlanWorkingPlan{.planPatch = {.titleText = plan.titleText, .steps = steps}},
            "Goal", companion().memory().atWork.place());
        stage->run(1s);
        m_ofThisTalk.clear();
        if (!isAgain) return take(stepsOf(plan));
        EXPECT_EQ(here(), before);
        if (isFinished)
            for (auto& [label, isDone] : expected[here()]) isDone = false;
    }
    void startChallenge()
    {
        const auto& slugs = ChallengeCurriculumLibrary::templateSlugs();
        const QString slug = slugs[below(slugs.size())];
        const auto known = companion().memory().challenges.record(slug);
        const bool beginsAnew = known && !isCurrentWork(known->status);
        if (below(2)) {
            companion().guidedProjects().startChallengeFromURL(
                QUrl("quillfern://challenges/" + slug));
            const auto talks = stage->projects().liveRuns().size();
            ASSERT_TRUE(
                stage->runUntil([&] { return stage->projects().liveRuns().size() > talks; }));
            m_ofThisTalk.clear();
        } else {
            stage->model().onToolCall(ChallengeMilestoneDirective(
                *ChallengeCurriculumLibrary::record(slug, stage->clock.now())));
        }
        stage->run(1s);
        EXPECT_EQ(companion().memory().atWork.project()->sourceSlug, slug);
        if (!expected[here()].empty() && !beginsAnew) return;
        expected[here()].clear();
        const auto record = *companion().memory().challenges.record(slug);
        for (const auto& milestone : record.milestones)
            for (const auto& checkpoint : milestone.checkpoints)
                for (const auto& step : checkpoint.steps)
                    expected[here()][step.text.left(100)] =
                        record.completedStepIDs.contains(step.id);
    }
    void resumeAny()
    {
        const auto projects = stage->projects().activeProjects();
        resume(*stage->projects().selectProject(projects[below(projects.size())].id));
        m_ofThisTalk.clear();
    }
    void restart()
    {
        const QUuid before = here();
        companion().stopSession();
        stage->run(24h * below(9));
        runTask([&](std::stop_token stop) { return companion().finish(stop); });
        startProgram();
        stage->run();
        const auto place = stage->projects().selectProject(before);
        ASSERT_TRUE(place);
        resume(*place);
        m_ofThisTalk.clear();
    }
    void leaveChallenge()
    {
        if (!isChallenge()) return;
        const QString slug = *companion().memory().atWork.project()->sourceSlug;
        auto& challenges = companion().memory().challenges;
        below(2) ? challenges.pause(slug) : challenges.archive(slug);
        stage->run(1s);
        if (below(2)) resumeAny();
    }
    void deleteProject()
    {
        expected.erase(here());
        companion().projects().deleteProject(here());
        if (stage->projects().activeProjects().empty()) add("Untitled", "");
        resumeAny();
    }

    void expectAgreement()
    {
        std::map<QUuid, Steps> held;
        for (const auto& project : stage->projects().activeProjects()) {
            const auto items = stage->projects().planItemsForProject(project.id);
            std::set<QUuid> parts;
            for (const auto& item : items) parts.insert(item.parentID.value_or(QUuid()));
            for (const auto& item : items)
                if (!parts.contains(item.id))
                    held[project.id][item.title.left(100)] = isComplete(item.status);
        }
        std::erase_if(expected, [](const auto& entry) { return entry.second.empty(); });
        QStringList differences;
        for (const auto& [id, steps] : held)
            for (const auto& [label, isDone] : steps)
                if (!expected[id].contains(label) || expected[id][label] != isDone)
                    differences += (isDone ? "too much: *" : "too much: ") + label;
        for (const auto& [id, steps] : expected)
            for (const auto& [label, isDone] : steps)
                if (!held[id].contains(label) || held[id][label] != isDone)
                    differences += (isDone ? "missing: *" : "missing: ") + label;
        EXPECT_EQ(differences.join(", ").toStdString(), "");
        for (const auto& challenge : companion().memory().challenges.allChallenges())
            for (const auto& project : stage->projects().activeProjects())
                if (project.sourceSlug == challenge.challengeID)
                    EXPECT_EQ(challenge.completedStepCount(),
                        std::ranges::count_if(
                            expected[project.id], [](const auto& step) { return step.second; }));
        if (!seen()) return;
        if (const auto& shown = stage->shown().plan.planTasks; !shown.empty())
            EXPECT_EQ(shown, seen()->tasks);
        if (!seen()->hasOpenTask()) return;
        const std::string told =
            companion().memory().workingContext.planOutlineText().toStdString();
        for (const auto& task : seen()->tasks)
            EXPECT_THAT(told, HasSubstr(task.labelText.toStdString()));
    }

    std::mt19937 random;
    int m_count = 0;
    std::vector<GeminiLiveTodoPlan> m_ofThisTalk; // plans as they were when they were new
};

TEST_F(RandomDeeds, AllTellTheSame)
{
    const int sequences = std::max(4, qEnvironmentVariableIntValue("SEQUENCES"));
    const int first = qEnvironmentVariableIntValue("FIRST_SEQUENCE");
    for (int seed = first; seed < first + sequences && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        begin(seed);
        for (int step = 0; step < 60 && !HasFailure(); ++step) {
            SCOPED_TRACE(step);
            deed();
        }
    }
}

}
