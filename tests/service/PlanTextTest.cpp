#include "service/answers/PlanText.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// The steps with their status: "+" is done, "-" skipped, ">" under way.
QString written(const PlanText& plan)
{
    static const std::map<QString, QString> marks{{"done", "+"}, {"skipped", "-"}, {"active", ">"}};
    QStringList steps;
    for (const PlanText::Task& task : plan.tasks) {
        const auto mark = marks.find(task.status);
        steps += (mark == marks.end() ? QString() : mark->second) + task.label;
    }
    return steps.join(", ");
}

TEST(PlanText, DoesWhatIsSaidOfThePlan)
{
    struct Case {
        const char* said;
        const char* plan;
        const char* answer;
    };
    const char* const start =
        "Pie\n1. [done] Buy flour\n2. [active current] Make dough\n3. [pending] Bake";
    const QString unchanged = "+Buy flour, >Make dough, Bake";
    for (const Case& c : {Case{"done", "+Buy flour, +Make dough, >Bake", "Well done. Next: Bake."},
             {"skip this step", "+Buy flour, -Make dough, >Bake", "Skipped. Next: Bake."},
             {"undo", ">Buy flour, Make dough, Bake", "I took that back. Next: Buy flour."},
             {"I haven't done that", nullptr, nullptr},
             {"Add a step: ask mum", "+Buy flour, >Make dough, Bake, Ask mum",
                 "I added \"Ask mum\" to \"Pie\"."},
             {"add a step", nullptr, "Name the step, too: \"Add a step to call a friend\"."},
             {"The plan lacks something. Add a step", nullptr,
                 "Name the step, too: \"Add a step to call a friend\"."},
             {"I should probably put that on the list", nullptr,
                 "Name the step, too: \"Add a step to call a friend\"."},
             {"put that one on the list, too", nullptr,
                 "Name the step, too: \"Add a step to call a friend\"."},
             {"remove the dough step", "+Buy flour, >Bake", "I removed \"Make dough\"."},
             {"remove the last step", "+Buy flour, >Make dough", "I removed \"Bake\"."},
             {"remove the third step", "+Buy flour, >Make dough", "I removed \"Bake\"."},
             {"remove the first step", nullptr, "I find no open step about \"first\"."},
             {"I finished the second step", "+Buy flour, +Make dough, >Bake",
                 "Well done. Next: Bake."},
             {"I finished the last step", "+Buy flour, +Make dough, >Bake",
                 "Well done. Next: Bake."},
             {"I finished step three", nullptr, "One step after the other. Next: Make dough."},
             {"skip the last step", nullptr, "One step after the other. Next: Make dough."},
             {"untick the first step", ">Buy flour, Make dough, Bake",
                 "I took that back. Next: Buy flour."},
             {"untick the second step", nullptr,
                 "One step after the other. The last one done is \"Buy flour\"."},
             {"make the plan shorter", nullptr,
                 "Name a step that it can do without: \"Remove the last step\"."},
             {"remove this step", "+Buy flour, >Bake", "I removed \"Make dough\"."},
             {"remove the slides step", nullptr, "I find no open step about \"slides\"."},
             {"split the plan",
                 "+Buy flour, >Prepare this: Make dough, Finish this: Make dough, "
                 "Prepare this: Bake, Finish this: Bake",
                 "The steps are smaller now. Next: Prepare this: Make dough."},
             {"split step 3", "+Buy flour, >Make dough, Prepare this: Bake, Finish this: Bake",
                 "The steps are smaller now. Next: Make dough."},
             {"split step 1",
                 "+Buy flour, >Prepare this: Make dough, Finish this: Make dough, "
                 "Prepare this: Bake, Finish this: Bake",
                 "The steps are smaller now. Next: Prepare this: Make dough."},
             {"step 2 is done", "+Buy flour, +Make dough, >Bake", "Well done. Next: Bake."},
             {"start over", nullptr,
                 "This plan isn't finished. Say \"Go back a step\" to open the last one again."},
             {"how far am I?", nullptr, "1 of 3 steps are behind you. Next: Make dough."},
             {"what's next?", nullptr, "Next: Make dough."},
             {"make a plan for a blog", nullptr, nullptr}}) {
        PlanText plan = PlanText::in(start);
        const auto answer = plan.grant(Wish::in(c.said));
        EXPECT_EQ(written(plan).toStdString(), c.plan ? c.plan : unchanged.toStdString()) << c.said;
        EXPECT_EQ(answer.value_or("-").toStdString(), c.answer ? c.answer : "-") << c.said;
    }
}

TEST(PlanText, TakesBackWhatWasJustTickedByMistake)
{
    PlanText plan = PlanText::in("Pie\n1. [active] Buy flour");
    const QString answer = *plan.grant(Wish::in("done"));
    for (const char* denial :
        {"I haven't done that", "I'm not done yet", "That's not finished", "not yet"})
        EXPECT_EQ(Wish::in(denial, {answer}).kind, Wish::Kind::ReopenStep) << denial;
    EXPECT_FALSE(Wish::in("I haven't done that", {"Next: Bake."}).isRequest());
    plan.grant({Wish::Kind::ReopenStep});
    EXPECT_EQ(written(plan), ">Buy flour");
}

TEST(PlanText, BeginsAFinishedPlanAnew)
{
    PlanText plan = PlanText::in("Pie\n1. [done] Buy flour\n2. [skipped] Bake");
    // It has just asked what to make next.
    EXPECT_EQ(plan.grant(Wish::in("Start over", {*plan.grant({Wish::Kind::NextStep})})),
        "Let us begin anew. Next: Buy flour.");
    EXPECT_EQ(written(plan), ">Buy flour, Bake");
    EXPECT_EQ(plan.grant(Wish::in("Start over")), "Next: Buy flour.");
}

TEST(PlanText, AddsAStepWhereItIsSeen)
{
    PlanText plan{.title = "Pie"};
    for (int number = 1; number <= 9; ++number)
        plan.tasks.push_back({QString::number(number), QString::number(number), {},
            number < 6 ? "done" : "pending"});
    EXPECT_EQ(
        plan.grant({Wish::Kind::Progress}), "5 of 9 steps that I see are behind you. Next: 6.");
    plan.grant({Wish::Kind::AddStep, "new"});
    EXPECT_EQ(written(plan), "+1, +2, +3, +4, +5, >6, New, 7, 8, 9");
    EXPECT_EQ(written(plan.shown()), "+2, +3, +4, +5, >6, New, 7, 8, 9");
    plan.grant({Wish::Kind::SplitPlan});
    EXPECT_EQ(plan.tasks.size(), 14u);
    EXPECT_EQ(written(plan.shown()),
        "+2, +3, +4, +5, >Prepare this: 6, Finish this: 6, Prepare this: New, Finish this: New, "
        "Prepare this: 7");
}

TEST(PlanText, GoesOnBehindAFinishedPlan)
{
    PlanText plan{.title = "Pie"};
    for (int number = 1; number <= 9; ++number)
        plan.tasks.push_back({QString::number(number), QString::number(number), {}, "done"});
    EXPECT_EQ(plan.grant({Wish::Kind::AddStep, "new"}), "I added \"New\" to \"Pie\".");
    EXPECT_EQ(written(plan), "+1, +2, +3, +4, +5, +6, +7, +8, +9, >New");
}

TEST(PlanText, LosesNoStep)
{
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        PlanText plan{.title = "Pie"};
        for (unsigned number = 0; number < 1 + random() % 9; ++number)
            plan.tasks.push_back({QString::number(number), "Step " + QString::number(number), {},
                random() % 3 ? "pending" : "done"});
        QStringList labels;
        for (const auto& task : plan.tasks) labels += task.label;
        for (int deed = 0; deed < 6; ++deed) {
            const QString added = "Extra " + QString::number(deed);
            const auto size = plan.tasks.size();
            const bool adds = random() % 2;
            plan.grant(adds ? Wish{Wish::Kind::AddStep, added} : Wish{Wish::Kind::SplitPlan});
            if (adds && plan.tasks.size() > size) labels += added;
            EXPECT_LE(std::ranges::count_if(plan.tasks, &PlanText::Task::isOpen), 9);
            for (const QString& label : labels)
                EXPECT_TRUE(written(plan).contains(label)) << qPrintable(written(plan));
            EXPECT_FALSE(written(plan).contains("this: Prepare")) << qPrintable(written(plan));
        }
    }
}

}
