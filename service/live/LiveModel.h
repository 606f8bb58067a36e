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
    LiveTurn call(const char* tool, Json arguments, const QString& speech) const;
    LiveTurn showPlan(const QString& speech);
    LiveTurn finishStep();
    LiveTurn finishChallengeStep();
    LiveTurn search(const QString& query) const;
    LiveTurn showCard(const QString& label, const Topic& topic) const;
    LiveTurn showCurrentCard();
    LiveTurn speakOfNextStep();

    QString m_instructions;
    bool m_hasToldItsLanguage = false;
    std::set<QString> m_tools;
    PlanText m_plan;
    QString m_challengeID;
    QStringList m_openChallengeSteps;
};
