#include "platform/DisplayWatch.h"

#include "Xcb.h"

DisplayWatch::DisplayWatch(const Step& select, Step read) : m_connection(openXcbConnection())
{
    xcb_connection_t* const connection = m_connection.get();
    if (!displayConnection() || xcb_connection_has_error(connection)) return;
    select(connection);
    xcb_flush(connection);
    m_notifier.setSocket(xcb_get_file_descriptor(connection));
    m_notifier.setEnabled(true);
    QObject::connect(&m_notifier, &QSocketNotifier::activated, &m_notifier,
        [this, connection, read = std::move(read)] {
            if (xcb_connection_has_error(connection)) return m_notifier.setEnabled(false);
            read(connection);
        });
}
