#pragma once

#include "Terminal.h"
#include "live/session/LiveSessionDisplay.h"

// Prints what the session would show.
class PrintedDisplay : public LiveSessionDisplay {
public:
    void show(const LiveDirective& directive) override
    {
        std::visit([this](const auto& one) { apply(one); }, directive);
    }
    void apply(const GeminiQuillfernDirective& directive)
    {
        QStringList lines;
        for (const auto* text : {&directive.titleText, &directive.bodyText, &directive.linkURLText,
                 &directive.copyableText})
            if (*text) lines << **text;
        m_card = directive.shouldHidePanel ? std::nullopt : std::optional(lines.join('\n'));
        print("[card] " + m_card.value_or("none"));
    }
    void apply(const GeminiLiveTodoPlanDirective& directive)
    {
        m_plan = directive.plan ? std::optional(directive.plan->summaryText()) : std::nullopt;
        print("[plan] " + m_plan.value_or("none"));
    }
    void apply(const GeminiLiveAdaptiveBarQuickActionsDirective& directive)
    {
        QStringList labels;
        for (const auto& action : directive.actions)
            labels << action.labelText + " (" + nameOf(action.id) + ")";
        print("[chips] " + labels.join(", "));
    }
    std::optional<QString> cardText() const override { return m_card; }
    std::optional<QString> planText() const override { return m_plan; }
    void clear() { m_card = m_plan = std::nullopt; }

private:
    std::optional<QString> m_card;
    std::optional<QString> m_plan;
};
