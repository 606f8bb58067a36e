#include "platform/EndSignals.h"

#include <QCoreApplication>
#include <QEvent>

#include <array>
#include <csignal>
#include <fcntl.h>
#include <unistd.h>

namespace {

constexpr std::array endSignals{SIGINT, SIGTERM, SIGHUP};

// A signal handler may do little more than write to a pipe.
int pipeEnds[2];

int openPipe()
{
    if (pipe2(pipeEnds, O_CLOEXEC | O_NONBLOCK)) qFatal("No pipe for signals");
    return pipeEnds[0];
}

void handle(int)
{
    const int error = errno;
    static_cast<void>(!write(pipeEnds[1], "", 1));
    errno = error;
}

void setHandlers(void (*handler)(int))
{
    struct sigaction action{};
    action.sa_handler = handler;
    action.sa_flags = int(SA_RESTART | SA_RESETHAND);
    for (const int signal : endSignals) sigaction(signal, &action, nullptr);
}

}

EndSignals::EndSignals(std::function<void()> end)
    : m_end(std::move(end))
    , m_notifier(openPipe(), QSocketNotifier::Read)
{
    QObject::connect(&m_notifier, &QSocketNotifier::activated, &m_notifier, [this] {
        m_notifier.setEnabled(false);
        m_end();
    });
    qApp->installEventFilter(this);
    setHandlers(handle);
}

EndSignals::~EndSignals()
{
    setHandlers(SIG_DFL);
    for (const int descriptor : pipeEnds) close(descriptor);
}

// Qt would leave the main loop at once when the session manager ends the desktop session.
bool EndSignals::eventFilter(QObject* object, QEvent* event)
{
    if (object != qApp || event->type() != QEvent::Quit) return false;
    m_end();
    return true;
}
