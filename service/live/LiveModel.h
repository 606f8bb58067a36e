#pragma once

#include "LiveTurn.h"
#include "service/answers/PlanText.h"
#include "service/answers/Topics.h"

#include <set>

// The model behind both realtime sockets: fixed rules that answer a text, use each of the program's
// tools, and remember the plan and the challenge of the conversation.
class LiveModel {
public:
    // What the connection is set up with. A resumed conversation gets it anew.
    void prepare(const QString& instructions, std::set<QString> tools);

    // Patterns of what people say to it, as Wording reads them.
    static std::vector<const char*> phrases();

    // None where a message asks for no answer.
    std::optional<LiveTurn> answer(const QString& text);
    // The same for words that were heard; none when they were unclear.
    LiveTurn answerSpeech(const QString& words);
    // What it says after its calls, given the tools' answers in their order.
    QString speechAfter(const LiveTurn& turn, const std::vector<Json>& responses);

private:
    struct MessageRule {
        const char* words;
        LiveTurn (*turn)(LiveModel& model, const QString& text);
    };
    static const std::vector<MessageRule> messageRules; // for the program's own messages

    // Does what a person's text asks for.
    LiveTurn grant(const QString& text);
    LiveTurn call(const char* tool, Json arguments, const QString& speech);
    LiveTurn draftPlan(const char* action, const QString& question, const QString& speech);
    LiveTurn showPlan(const QString& speech);
    LiveTurn changePlan(const Wish& wish, const QString& question);
    void beginChallenge(const QString& id, const Json& challenge);
    LiveTurn finishChallengeStep();
    LiveTurn search(const QString& query);
    LiveTurn showCard(const TopicStep& step);
    void addCard(LiveTurn& turn, const TopicStep& step);
    LiveTurn showCurrentCard();
    LiveTurn answerChip(const QString& text);
    // Whether the words name what the plan is about.
    bool isAboutPlan(const QString& text) const;
    // The step of the plan that the words name; null where they name none.
    const PlanText::Task* stepNamedIn(const QString& text, Wish::Kind kind) const;
    // With its command, where it has one
    TopicStep cardOf(const PlanText::Task& task) const;
    TopicStep currentStep() const { return cardOf(*m_plan.current()); }
    QString whatNext();
    QString lastSpeech() const { return m_speeches.isEmpty() ? QString() : m_speeches.last(); }
    struct EarlierWork {
        QString project;
        PlanText plan;
    };
    bool goesBackTo(const EarlierWork& work, const Wish& wish, const QString& text) const;
    QString answerToDenial(const QString& text) const;
    void leavePlanFor(const QString& title); // somebody may want to come back

    QString m_instructions;
    bool m_hasToldItsLanguage = false;
    std::set<QString> m_tools;
    std::vector<TopicStep> m_guide; // the steps in the instructions
    PlanText m_plan;
    // That somebody may want to go on with, the latest first
    std::vector<EarlierWork> m_earlierWork;
    PlanText m_finishedPart; // of a challenge, before the one that is the plan now
    struct Change {
        PlanText plan;
        QString speech;
    };
    std::optional<Change> m_change; // that the planner is working on
    std::optional<Change> m_changeBefore; // counts again where the program refuses that one
    QStringList m_speeches; // that answered something
    bool m_isOpening = true; // until somebody does something to the plan
    bool m_showsCard = false;
    int m_callCount = 0;
    QString m_challengeID;
    QString m_challengeTitle; // its project's plan has the same
    std::vector<PlanText::Task> m_challengeSteps; // that are open
};
