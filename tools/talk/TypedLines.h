#pragma once

#include <QSocketNotifier>
#include <QString>

#include <optional>
#include <unistd.h>

// Hands over each line that comes in, also where several come at once, and nothing at the end.
class TypedLines {
public:
    using OnLine = std::function<void(const std::optional<QString>&)>;

    TypedLines(int file, OnLine onLine)
        : m_file(file)
        , m_onLine(std::move(onLine))
        , m_notifier(file, QSocketNotifier::Read)
    {
        QObject::connect(&m_notifier, &QSocketNotifier::activated, [this] { read(); });
    }

private:
    void read()
    {
        char bytes[4096];
        const ssize_t count = ::read(m_file, bytes, sizeof bytes);
        if (count > 0) m_begun.append(bytes, count);
        for (qsizetype end; (end = m_begun.indexOf('\n')) >= 0;) {
            const QString line = QString::fromUtf8(m_begun.left(end));
            m_begun.remove(0, end + 1);
            m_onLine(line);
        }
        if (count > 0) return;
        m_notifier.setEnabled(false);
        if (!m_begun.isEmpty()) m_onLine(QString::fromUtf8(m_begun));
        m_onLine(std::nullopt);
    }

    int m_file;
    OnLine m_onLine;
    QByteArray m_begun; // of a line whose end hasn't come
    QSocketNotifier m_notifier;
};
