#pragma once

#include "LiveTurn.h"
#include "service/answers/PlanText.h"

#include <set>

struct Topic;

// The model behind both realtime sockets: fixed rules that answer a text, use each of the program's
// tools, and remember the plan and the challenge of the conversation.
class LiveModel {
public:
    // What the connection is set up with. A resumed conversation gets it anew.
    void prepare(const QString& instructions, std::set<QString> tools);

    // It has no ear for words: each utterance is taken for the next of a few plausible ones.
    QString wordsHeard();
    // None where a message asks for no answer.
    std::optional<LiveTurn> answer(const QString& text);
    // What it says after its calls, given the tools' answers in their order.
    QString speechAfter(const LiveTurn& turn, const std::vector<Json>& responses);

private:
    struct Rule {
        const char* words;
        LiveTurn (*turn)(LiveModel& model, const QString& text);
    };
    static const std::vector<Rule> messageRules; // for the program's own messages
    static const std::vector<Rule> textRules; // for what people say

    LiveTurn call(const char* tool, Json arguments, const QString& speech) const;
    LiveTurn showPlan(const QString& speech);
    LiveTurn showCard(const QString& label, const Topic& topic) const;
    LiveTurn showCurrentCard();
    LiveTurn speakOfNextStep();

    QString m_instructions;
    std::set<QString> m_tools;
    PlanText m_plan;
    QString m_challengeID;
    QStringList m_openChallengeSteps;
    int m_utterances = 0;
};
