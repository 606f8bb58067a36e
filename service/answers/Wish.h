#pragma once

#include <QString>

#include <vector>

// What somebody asks of the service. Only a whole request counts, never a word in it: who says "I'm
// not done" or "that's a bit of a challenge" asks for nothing.
struct Wish {
    enum class Kind {
        Unknown,
        Denial,
        Nothing, // such as that the voice be quiet
        SayAgain,
        LookAway, // or not listen
        Greeting,
        Thanks,
        Help,
        EndForToday,
        Plan,
        SplitPlan,
        ShortenPlan,
        Steps,
        StepDone,
        SkipStep,
        ReopenStep,
        UndoChange, // of the steps themselves
        StartOver,
        AddStep,
        RemoveStep,
        NextStep,
        Progress,
        ExplainStep,
        Guide,
        Screen,
        Thinking,
        Chips,
        Challenge,
        ChallengeStepDone,
        Search,
        HidePlan,
        HideGuide,
        HideChips
    };
    Kind kind = Kind::Unknown;
    // Where one is named: "blog" in "Make a plan for a blog, please.", "second" in "I finished the
    // second step"
    QString subject = {};

    // The questions that may be answered with a mere "My thesis".
    static inline const QString askingForGoal = "What do you want to make or learn?";
    static inline const QString askingForChallenge = "What do you want to do for thirty days?";

    // What was answered before, the latest last, may tell what is meant.
    static Wish in(const QString& text, const QStringList& answersBefore = {});
    // Whether there is anything to do but to take note of it.
    bool isRequest() const
    {
        return kind != Kind::Unknown && kind != Kind::Denial && kind != Kind::Nothing
            && kind != Kind::LookAway;
    }

    // Of all that people say, as Wording reads them. What is said often stands there often.
    static std::vector<const char*> patterns();
};
