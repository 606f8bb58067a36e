#pragma once

#include <QWebEngineView>

#include <functional>

// Holds a web view, follows the pointer over it and whatever else lies in this view, and replays
// it into the page, which then can show hover in an inactive window, too.
class NativeHoverTrackingView : public QWidget {
public:
    NativeHoverTrackingView();

    // Told true when the pointer enters the view, and false when it leaves.
    std::function<void(bool isInside)> onHoverChanged;

    QWebEngineView& webView() { return m_webView; }

    // Ends the hover until the pointer moves or refreshHover() is called.
    void clearHover();
    // Replays the pointer again, after the page has changed or moved below it.
    void refreshHover();

protected:
    // For a view that lies over the web view and takes pointer events from it.
    void follow(QWidget& cover);
    void stopTracking();
    // A place of this view as clicks.js takes it.
    QString placeForPage(QPointF place) const;

    bool eventFilter(QObject* watched, QEvent* event) override;
    void leaveEvent(QEvent*) override;
    void hideEvent(QHideEvent*) override { clearHover(); }
    void resizeEvent(QResizeEvent*) override;

private:
    void replayPointer();

    QWebEngineView m_webView;
    std::optional<QPointF> m_pointer; // while it is over this view
    bool m_isTracking = true;
    bool m_isMouseInside = false;
};

// Coordinates are the page's own. Without a point the pointer has left the page.
QString nativeHoverScript(std::optional<QPointF> point);
