#pragma once

#include "LiveOverlayWindow.h"
#include "live/values/GeminiQuillfernDirective.h"

// Shows what a live session does, the last thing that was said, and the model's guide card.
class GeminiQuillfernOverlayManager {
public:
    GeminiQuillfernOverlayManager(
        WebPanelEngine& engine, const QuillfernAppearanceSettings& appearance, Clock& clock);

    // To be called once.
    void follow(const LiveSessionState& session);
    void apply(const GeminiQuillfernDirective& directive);
    // None without a card.
    std::optional<QString> actionCardSummaryText() const;

private:
    Json pageState() const;

    const LiveSessionState* m_session = nullptr;
    std::optional<GeminiQuillfernDirective> m_card;
    WebPanelPage m_page;
    LiveOverlayWindow m_window;
    std::vector<Observation> m_observations;
};
