#include "platform/EndSignals.h"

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

EndSignals::EndSignals(std::function<void()> end) : m_notifier(openPipe(), QSocketNotifier::Read)
{
    QObject::connect(&m_notifier, &QSocketNotifier::activated, &m_notifier, [this, end] {
        m_notifier.setEnabled(false);
        end();
    });
    setHandlers(handle);
}

EndSignals::~EndSignals()
{
    setHandlers(SIG_DFL);
    for (const int descriptor : pipeEnds) close(descriptor);
}
