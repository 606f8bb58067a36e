#pragma once

#include <QByteArray>

#include <optional>
#include <vector>

// Takes the data of events out of an event stream, however its bytes are cut into pieces. The
// other fields of events are passed over.
class ServerSentEvents {
public:
    // The events that end within these bytes.
    std::vector<QByteArray> read(const QByteArray& bytes);
    // What is left when the stream ends without the empty line that belongs behind an event.
    std::vector<QByteArray> finish() { return read("\n\n"); }

private:
    void readLine(std::vector<QByteArray>& events);

    QByteArray m_line;
    bool m_endedInReturn = false; // a line feed that follows belongs to it
    std::optional<QByteArray> m_data; // of the event that is being read
};
