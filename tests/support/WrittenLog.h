#pragma once

#include <QStringList>

// What the program writes into its log while this lives.
class WrittenLog {
public:
    WrittenLog() { s_lines.clear(); }
    ~WrittenLog() { qInstallMessageHandler(m_previous); }
    WrittenLog(const WrittenLog&) = delete;
    WrittenLog& operator=(const WrittenLog&) = delete;

    const QStringList& lines() const { return s_lines; }
    // How many lines contain it.
    qsizetype count(const QString& words) const { return s_lines.filter(words).size(); }

private:
    inline static QStringList s_lines;
    const QtMessageHandler m_previous = qInstallMessageHandler(
        [](QtMsgType, const QMessageLogContext&, const QString& line) { s_lines += line; });
};
