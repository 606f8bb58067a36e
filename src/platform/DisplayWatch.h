#pragma once

#include <QSocketNotifier>

#include <functional>
#include <memory>

struct xcb_connection_t;

// A connection of its own to the display, for events that Qt doesn't ask for. Without a display
// neither function is called.
class DisplayWatch {
public:
    using Step = std::function<void(xcb_connection_t*)>;
    // `select` asks for the events, at once. `read` takes them until none is left: those that come
    // with the answer to a question wake nobody. It may destroy the watch.
    DisplayWatch(const Step& select, Step read);

    // For who has to know at once, and not in a later turn.
    xcb_connection_t* connection() const { return m_connection.get(); }

private:
    const std::shared_ptr<xcb_connection_t> m_connection;
    QSocketNotifier m_notifier{QSocketNotifier::Read};
};
