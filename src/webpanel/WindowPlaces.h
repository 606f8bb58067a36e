#pragma once

#include "base/Published.h"
#include "platform/WindowInFront.h"

#include <QObject>
#include <QPointer>
#include <QRegion>
#include <QWidget>

#include <numeric>

class PanelWindow;

// Where the panels and the bar stand. No panel can lie above the bar, so they keep out of each
// other's way.
class WindowPlaces : public QObject {
public:
    // For as long as the window lives.
    void addPanel(PanelWindow& window);

    // Those that are shown, and other programs' windows that are to be in front
    PublishedBy<WindowPlaces, std::vector<QRect>> panels;
    // The latter; empty while there is none
    QRegion inFront() const
    {
        return std::accumulate(m_inFront.areas().begin(), m_inFront.areas().end(), QRegion());
    }
    // Empty while it is hidden
    QRect bar;

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void publish();

    std::vector<QPointer<QWidget>> m_panels; // one that is being destroyed is no PanelWindow
    std::vector<QRect> m_shown; // of these
    WindowInFront m_inFront;
    const Observation m_frontChanges =
        m_inFront.areas.observeChanges([this](const auto&) { publish(); });
};
