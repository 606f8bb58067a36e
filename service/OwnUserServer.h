#pragma once

#include <QTcpServer>

// Every user of a computer reaches its loopback addresses. This server takes connections of the
// user who runs it, and closes all others unheard.
class OwnUserServer : public QTcpServer {
protected:
    void incomingConnection(qintptr socket) override;
};
