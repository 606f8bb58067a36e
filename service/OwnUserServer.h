#pragma once

#include <QTcpServer>

#include <optional>

// A socket that listens on the loopback address, and stays open in a program that this one runs.
// Port 0 lets the system choose. None when the port is taken.
std::optional<int> openListeningSocket(quint16 port);

// Every user of a computer reaches its loopback addresses. This server takes connections of the
// user who runs it, and closes all others unheard.
class OwnUserServer : public QTcpServer {
protected:
    void incomingConnection(qintptr socket) override;
};
