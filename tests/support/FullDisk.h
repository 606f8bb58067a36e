#pragma once

#include <csignal>
#include <sys/resource.h>

// While it lives no file of this program can grow beyond so many bytes. It fails as on a full disk.
class FullDisk {
public:
    explicit FullDisk(rlim_t room)
    {
        getrlimit(RLIMIT_FSIZE, &m_usual);
        const rlimit full{room, m_usual.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &m_usual);
        std::signal(SIGXFSZ, m_handler);
    }

private:
    void (*const m_handler)(int) = std::signal(SIGXFSZ, SIG_IGN);
    rlimit m_usual{};
};
