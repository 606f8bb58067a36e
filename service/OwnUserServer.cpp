#include "OwnUserServer.h"

#include <QFile>

#include <algorithm>

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <unistd.h>

namespace {

// None when the kernel can't be asked, or knows no such connection.
std::optional<uid_t> askedOwnerOf(const sockaddr_in& end, const sockaddr_in& otherEnd)
{
    struct {
        nlmsghdr header{.nlmsg_len = sizeof(nlmsghdr) + sizeof(inet_diag_req_v2),
            .nlmsg_type = SOCK_DIAG_BY_FAMILY,
            .nlmsg_flags = NLM_F_REQUEST};
        inet_diag_req_v2 question{
            .sdiag_family = AF_INET, .sdiag_protocol = IPPROTO_TCP, .idiag_states = ~0U};
    } request;
    inet_diag_sockid& connection = request.question.id;
    connection.idiag_src[0] = end.sin_addr.s_addr;
    connection.idiag_sport = end.sin_port;
    connection.idiag_dst[0] = otherEnd.sin_addr.s_addr;
    connection.idiag_dport = otherEnd.sin_port;
    std::ranges::fill(connection.idiag_cookie, INET_DIAG_NOCOOKIE);

    struct {
        nlmsghdr header;
        inet_diag_msg answer;
    } reply{};
    const int kernel = ::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    const bool isAnswered = kernel >= 0
        && ::send(kernel, &request, sizeof request, 0) == ssize_t(sizeof request)
        && ::recv(kernel, &reply, sizeof reply, 0) == ssize_t(sizeof reply)
        && reply.header.nlmsg_type == SOCK_DIAG_BY_FAMILY;
    if (kernel >= 0) ::close(kernel);
    return isAnswered ? std::optional(reply.answer.idiag_uid) : std::nullopt;
}

// As the kernel's tables write it. A socket for both kinds of addresses stands in the second one,
// with the older address in the last four bytes.
QByteArray tableText(const sockaddr_in& address, bool isMapped)
{
    char text[48];
    std::snprintf(text, sizeof text, "%s%08X:%04X", isMapped ? "0000000000000000FFFF0000" : "",
        address.sin_addr.s_addr, ntohs(address.sin_port));
    return text;
}

// Reads the tables of all connections, which takes long on a busy computer. None when the other end
// has gone meanwhile.
std::optional<uid_t> listedOwnerOf(const sockaddr_in& end, const sockaddr_in& otherEnd)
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
    auto owner = askedOwnerOf(there, here);
    if (!owner) owner = listedOwnerOf(there, here);
    return owner == geteuid();
}

}

std::optional<int> openListeningSocket(quint16 port)
{
    QTcpServer server;
    if (!server.listen(QHostAddress::LocalHost, port)) return std::nullopt;
    const int socket = dup(int(server.socketDescriptor()));
    return socket < 0 ? std::nullopt : std::optional(socket);
}

void OwnUserServer::incomingConnection(qintptr socket)
{
    if (isOwnUsers(int(socket)))
        QTcpServer::incomingConnection(socket);
    else
        ::close(int(socket));
}
