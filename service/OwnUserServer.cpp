#include "OwnUserServer.h"

#include <QFile>

#include <optional>

#include <arpa/inet.h>
#include <unistd.h>

namespace {

// As the kernel's tables write it. A socket for both kinds of addresses stands in the second one,
// with the older address in the last four bytes.
QByteArray tableText(const sockaddr_in& address, bool isMapped)
{
    char text[48];
    std::snprintf(text, sizeof text, "%s%08X:%04X", isMapped ? "0000000000000000FFFF0000" : "",
        address.sin_addr.s_addr, ntohs(address.sin_port));
    return text;
}

// Nobody when the other end has gone meanwhile.
std::optional<uid_t> ownerOf(const sockaddr_in& end, const sockaddr_in& otherEnd)
{
    for (const bool isMapped : {false, true}) {
        QFile table(isMapped ? "/proc/net/tcp6" : "/proc/net/tcp");
        if (!table.open(QIODevice::ReadOnly)) continue;
        const QByteArray ends = tableText(end, isMapped) + " " + tableText(otherEnd, isMapped);
        const QByteArray text = table.readAll();
        const qsizetype found = text.indexOf(": " + ends + " ");
        if (found < 0) continue;
        const QList<QByteArray> fields =
            text.mid(found, text.indexOf('\n', found) - found).simplified().split(' ');
        bool isNumber = false;
        const uint owner = fields.value(7).toUInt(&isNumber);
        if (isNumber) return owner;
    }
    return std::nullopt;
}

bool isOwnUsers(int socket)
{
    sockaddr_in here{}, there{};
    socklen_t size = sizeof here;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&here), &size) != 0) return false;
    size = sizeof there;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&there), &size) != 0) return false;
    // A long table is read in parts, and may lose a line between two of them.
    for (int attempt = 0; attempt < 3; ++attempt)
        if (const auto owner = ownerOf(there, here)) return owner == geteuid();
    return false;
}

}

void OwnUserServer::incomingConnection(qintptr socket)
{
    if (isOwnUsers(int(socket)))
        QTcpServer::incomingConnection(socket);
    else
        ::close(int(socket));
}
