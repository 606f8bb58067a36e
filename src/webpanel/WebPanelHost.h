#pragma once

#include "NativeHoverTrackingView.h"
#include "NewsForReaders.h"
#include "WebPanelActionHandler.h"
#include "WebPanelEngine.h"
#include "WindowDragRegionView.h"

#include <QDeadlineTimer>
#include <QPointer>
#include <QTimer>
#include <QWebChannel>
#include <QWebEnginePage>

class WebPanelBridge;

// The page of one surface, and the bridge to it: the page's actions come up to the handler, and
// messages go down to the page.
//
// A handler may be asked to close the panel by the page itself, so drop a host with retire().
class WebPanelHost : public NativeHoverTrackingView {
public:
    // `actionHandler` may go before the host does. Its page's actions then fail.
    WebPanelHost(WebPanelEngine& engine, const QString& surface,
        WebPanelActionHandler& actionHandler,
        std::unique_ptr<WindowDragRegionView> dragOverlay =
            std::make_unique<WindowDragRegionView>());
    ~WebPanelHost() override;

    void load();
    // Dropped when the page hasn't loaded yet. Every page asks for its state once it is ready.
    void sendMessage(const QString& type, const Json& payload);
    void sendMessageText(const QString& type, const QByteArray& jsonPayload);
    // Where the page can fetch the text, once.
    QString addressFor(const QByteArray& text);
    // Silences the page for good: no more actions, and no answers to earlier ones.
    void tearDown();

    // Without a rim the page fills its window to the edges, in square corners.
    void setHasRim(bool hasRim);

    // The colour of the page's panel, which its window shows where the page isn't painted yet.
    const QColor& paper() const { return m_paper; }
    void setPaper(const QColor& paper);
    // Takes the page out of sight at once. It still draws, and confirms its next state by
    // "contentReady". It comes back once it is painted in the window's size.
    void setContentsVisible(bool isVisible);

    // Told true when somebody wants to type into the page, and false when they have done.
    std::function<void(bool isWanted)> onKeyboardWanted;
    // Takes the focus from the page's element that has it.
    void clearFocus();
    // For a click beside the page: words that were selected with the mouse are so no longer.
    void deselect();
    // By the Tab key the page's first control gets it, backwards the last one, else the last to
    // have it.
    void takeFocus(Qt::FocusReason reason);

    // Clicks what the page has at this place of the view, for an overlay that has taken the press.
    void click(QPoint place);

    WindowDragRegionView& dragOverlay() { return *m_dragOverlay; }

private:
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent* event) override;
    void openPage(const QList<QWebEngineScript>& scripts);
    bool areContentsVisible() { return webView().y() == 0; }
    void askForPainted();
    void loadAgain();
    void replacePage();
    void receive(int id, const QString& text);
    void applyDragRegions(const Json& payload);

    WebPanelEngine& m_engine;
    QString m_surface;
    std::vector<QDeadlineTimer> m_recentDeaths; // of the page's process
    bool m_hasGivenUp = false;
    QColor m_paper = Qt::transparent;
    QPointer<WebPanelActionHandler> m_actionHandler;
    std::unique_ptr<WebPanelBridge> m_bridge;
    QWebChannel m_channel;
    std::unique_ptr<QWebEnginePage> m_page;
    std::unique_ptr<WindowDragRegionView> m_dragOverlay;
    NewsForReaders m_news{*this};
    QTimer m_comeBack; // runs when the contents are wanted again
    int m_askedForPainted = 0;
    bool m_isPainted = false; // since it was asked last
};
