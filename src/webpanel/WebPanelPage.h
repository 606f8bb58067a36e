#pragma once

#include "WebPanelActionHandler.h"
#include "app/QuillfernAppearanceSettings.h"
#include "base/DelayedAction.h"

#include <QPointer>

// What a page shows, and what its actions do.
//
// The page gets one whole state: as the answer to its "ready", and again a moment after something
// in it has changed, if the page can be seen then. A state that equals the last one isn't sent.
class WebPanelPage : public WebPanelActionHandler {
public:
    // `state` gathers what the page shows. "version", "appearanceMode" and "locale" come by
    // themselves.
    WebPanelPage(QString stateMessage, std::function<Json()> state,
        const QuillfernAppearanceSettings& appearance, Clock& clock);

    // A long part of the state, under its own key. Its JSON was made beforehand, by a worker if it
    // takes long, and is sent as it is, once. The page gets no state before all expected parts are
    // set. Expecting a part again forgets it.
    void expectPart(const QString& key) { m_parts[key] = {}; }
    void setPart(const QString& key, QByteArray json);

    // Published values that the state is made of.
    template <typename... Values>
    void follow(const Values&... values)
    {
        const auto changed = [this](const auto&) { stateChanged(); };
        (m_observations.push_back(values.observeChanges(changed)), ...);
    }
    // For what isn't published.
    void stateChanged();
    bool isVisible() const;
    // Without a wait, and to a hidden page, too: for one that is about to show.
    void sendNow();

    // What the page can ask for. on() answers with nothing, onRequest() with what the handler
    // gives the completion, at once or later. An exception fails the action.
    using Handler = std::function<void(const Json& payload)>;
    using RequestHandler = std::function<void(const Json& payload, const WebPanelCompletion&)>;
    void on(const QString& type, Handler handler);
    void onRequest(const QString& type, RequestHandler handler);

    // Called with each state message right before it is sent, "version" and all, and may add to it.
    // Not for answers to "ready".
    std::function<void(Json& state)> onSending;

    // To be called while a state is gathered or sent. Hides what lies on the page's panel until the
    // page has taken in this state, 350 ms at most.
    void hideUntilDrawn();
    // Does so whenever this member of the state changes.
    void hideOnChangeOf(std::string key) { m_lookKey = std::move(key); }
    // Called before the contents come back: the time to give the window another size.
    std::function<void()> onDrawn;

    void handleWebPanelAction(
        const QString& type, const Json& payload, const WebPanelCompletion& completion) override;

private:
    struct Part {
        QByteArray json; // empty until it is set
        QString address; // where the page has found it; empty for one that is new to the page
    };

    void answerReady();
    void connectTo(WebPanelHost& host) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void showContents();
    Json gather() const;
    QByteArray textOf(Json state);

    const QString m_stateMessage;
    const std::function<Json()> m_gatherState;
    const QuillfernAppearanceSettings& m_appearance;
    QPointer<WebPanelHost> m_host;
    std::map<QString, RequestHandler> m_handlers;
    std::optional<std::string> m_lookKey;
    std::optional<Json> m_lastState; // absent until the page has asked for it
    std::map<QString, Part> m_parts;
    std::vector<WebPanelCompletion> m_waiting; // "ready"
    bool m_hasNewParts = false;
    std::int64_t m_version = 0;
    std::vector<Observation> m_observations;
    Observation m_paper;
    DelayedAction m_send;
    std::int64_t m_awaitedVersion = 0;
    DelayedAction m_showAtLast;
};
