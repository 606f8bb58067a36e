#include "ServerSentEvents.h"

#include <algorithm>
#include <utility>

std::vector<QByteArray> ServerSentEvents::read(const QByteArray& bytes)
{
    std::vector<QByteArray> events;
    auto at = bytes.begin();
    while (at != bytes.end()) {
        if (std::exchange(m_endedInReturn, false) && *at == '\n') {
            ++at;
            continue;
        }
        const auto end =
            std::find_if(at, bytes.end(), [](char byte) { return byte == '\n' || byte == '\r'; });
        m_line.append(at, end - at);
        if (end == bytes.end()) break;
        readLine(events);
        m_endedInReturn = *end == '\r';
        at = end + 1;
    }
    return events;
}

void ServerSentEvents::readLine(std::vector<QByteArray>& events)
{
    const QByteArray line = std::exchange(m_line, {});
    const auto endEvent = [this, &events] {
        if (m_data) events.push_back(*std::exchange(m_data, std::nullopt));
    };
    if (line.isEmpty()) return endEvent();
    if (!line.startsWith("data:")) return;
    const QByteArray data = line.mid(line.startsWith("data: ") ? 6 : 5);

    // Some senders leave out the empty line between events. Each event is one JSON object.
    if (m_data && QByteArrayView(data).trimmed().startsWith('{')
        && QByteArrayView(*m_data).trimmed().endsWith('}'))
        endEvent();
    if (m_data)
        *m_data += '\n' + data;
    else
        m_data = data;
}
