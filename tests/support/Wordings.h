#pragma once

#include "service/live/LiveModel.h"

#include <QFile>

// What people say to the local service, with what they want it to do.
struct SaidWording {
    QString deed; // "denial" and "chatter" want none
    QString text;

    bool wantsNothing() const { return deed == "denial" || deed == "chatter"; }
    bool isMetBy(const QString& done) const
    {
        return wantsNothing() ? done.isEmpty() : done == deed;
    }
};

// From a file in tests/service/wordings.
inline std::vector<SaidWording> wordingsIn(const QString& name)
{
    QFile file(WORDINGS "/" + name + ".tsv");
    if (!file.open(QFile::ReadOnly)) throw std::runtime_error("The wordings can't be read");
    std::vector<SaidWording> wordings;
    for (const QString& line : QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts))
        wordings.push_back({line.section('\t', 0, 0), line.section('\t', 1)});
    return wordings;
}

// What the model does with its turn; empty when it only talks.
inline QString deedIn(const LiveTurn& turn)
{
    // Of a turn's tool, arguments and speech, the first that fits
    static const std::pair<const char*, const char*> signs[] = {{"I am Quillfern", ""},
        {"I can make", ""}, {"hidePlan", "hide-plan"}, {"hidePanel", "hide-guide"},
        {"hideActions", "hide-chips"}, {"\"create\"", "plan"}, {"\"rewrite\"", "split"},
        {"\"add_steps\"", "add"}, {"\"remove_steps\"", "remove"},
        {"What do you want to make", "plan"}, {"for thirty days?", "challenge"},
        {"no guide for that", "guide"}, {"can do without", "shorten"}, {"is your answer", "answer"},
        {"Skipped.", "skip"}, {"took that back", "undo"}, {"analyze_screen_in_detail", "screen"},
        {"think_in_detail", "think"}, {"web_search", "search"}, {"init_challenge", "challenge"},
        {"set_adaptive_bar_quick_actions", "chips"}, {"Well done", "done"},
        {"update_live_todo_plan", "steps"}, {"Next: Buy flour", "next"}, {"Buy flour", "explain"},
        {"update_live_guide_overlay", "guide"}};
    QString all = turn.speech;
    for (const LiveToolCall& call : turn.calls)
        all += call.name + QString::fromStdString(call.arguments.dump());
    for (const auto& [sign, deed] : signs)
        if (all.contains(sign)) return deed;
    return {};
}

// A model in the middle of a plan
inline LiveModel modelWithPlan()
{
    LiveModel model;
    model.prepare(
        "Pie\n1. [done] Choose a recipe\n2. [active current] Buy flour\n3. [pending] Bake",
        {"update_live_todo_plan", "update_live_guide_overlay", "init_challenge",
            "set_adaptive_bar_quick_actions", "draft_or_update_plan", "analyze_screen_in_detail",
            "web_search", "think_in_detail"});
    return model;
}

inline QString deedAfter(const QString& words)
{
    return deedIn(modelWithPlan().answerSpeech(words));
}
