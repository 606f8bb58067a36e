#pragma once

#include "base/JsonText.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QProcess>
#include <QThread>

#include <poll.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

// Adopts what the desktop started for this process and nobody waits for, and outlives it.
class Orphans {
public:
    Orphans() { prctl(PR_SET_CHILD_SUBREAPER, 1); }
    ~Orphans()
    {
        const QDeadlineTimer patience(10000);
        for (pid_t ended; (ended = waitpid(-1, nullptr, WNOHANG)) >= 0;) {
            if (ended > 0) continue;
            if (patience.hasExpired()) killAll();
            QThread::msleep(10);
        }
    }

private:
    static void killAll()
    {
        QFile children(QString("/proc/self/task/%1/children").arg(getpid()));
        if (!children.open(QIODevice::ReadOnly)) return;
        for (const QByteArray& child : children.readAll().split(' '))
            if (const pid_t id = child.toInt()) kill(id, SIGKILL);
    }
};

// Makes Chromium the browser of the home folder. The desktop starts it; this object steers it
// through two pipes, and it quits when they close.
class Chromium {
public:
    // Pages of `origin` may open links of `scheme` without a question to the user.
    Chromium(const QString& origin, const QString& scheme)
    {
        const auto openPipe = [](QFile& pipe) {
            mkfifo(qPrintable(pipe.fileName()), 0600);
            if (!pipe.open(QIODevice::ReadWrite | QIODevice::Unbuffered))
                throw std::runtime_error("No pipe to the browser");
        };
        openPipe(m_commands);
        openPipe(m_answers);
        write("profile/Default/Preferences",
            jsonText({{"protocol_handler",
                {{"allowed_origin_protocol_pairs",
                    {{origin.toStdString(), {{scheme.toStdString(), true}}}}}}}}));
        // Its sandbox refuses to work for root.
        write("browser",
            "#!/bin/sh\n"
            "cd \"$HOME\"\n"
            "[ $(id -u) != 0 ] || set -- --no-sandbox \"$@\"\n"
            "export TMPDIR=\"$HOME\"\n"
            "exec chromium --user-data-dir=\"$HOME/profile\" --no-first-run --disable-gpu \\\n"
            "    --password-store=basic --remote-debugging-pipe \"$@\" 3<commands 4>answers\n");
        QFile::setPermissions(QDir::home().filePath("browser"), QFile::ReadOwner | QFile::ExeOwner);
        write(".local/share/applications/browser.desktop",
            "[Desktop Entry]\nType=Application\nName=Browser\nExec="
                + QDir::home().filePath("browser").toUtf8() + " %u\n");
        QProcess::execute("xdg-mime", {"default", "browser.desktop", "x-scheme-handler/http"});
    }

    // Waits until a page at an address that begins so answers the script with true.
    bool waitForPage(const QString& address, const QString& script)
    {
        for (; !m_limit.hasExpired(); QThread::msleep(20)) {
            const Json targets = call("Target.getTargets");
            for (const Json& target : targets["targetInfos"]) {
                if (!fromJson<QString>(target["url"]).startsWith(address)) continue;
                const Json session = call("Target.attachToTarget",
                    {{"targetId", target["targetId"]}, {"flatten", true}})["sessionId"];
                const Json answer = call("Runtime.evaluate",
                    {{"expression", toJson(script)}, {"userGesture", true}}, session);
                if (answer.contains("result") && answer["result"].value("value", Json()) == true)
                    return true;
            }
        }
        return false;
    }

private:
    static void write(const QString& name, const QByteArray& content)
    {
        const QString path = QDir::home().filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size())
            throw std::runtime_error("Could not write " + path.toStdString());
    }

    // The result, or an empty object after an error.
    Json call(const char* method, Json parameters = Json::object(), const Json& session = {})
    {
        Json command{{"id", ++m_calls}, {"method", method}, {"params", std::move(parameters)}};
        if (!session.is_null()) command["sessionId"] = session;
        m_commands.write(jsonText(command) + '\0');
        for (;;) {
            const Json answer = parseJson(nextMessage());
            if (answer.value("id", 0) == m_calls) return answer.value("result", Json::object());
        }
    }

    QByteArray nextMessage()
    {
        while (!m_received.contains('\0')) {
            pollfd answers{m_answers.handle(), POLLIN, 0};
            if (poll(&answers, 1, int(m_limit.remainingTime())) <= 0)
                throw std::runtime_error("The browser doesn't answer");
            char buffer[4096];
            m_received.append(buffer, qMax(0, ::read(m_answers.handle(), buffer, sizeof buffer)));
        }
        const qsizetype length = m_received.indexOf('\0');
        const QByteArray message = m_received.left(length);
        m_received.remove(0, length + 1);
        return message;
    }

    const QDeadlineTimer m_limit{60000};
    QFile m_commands{QDir::home().filePath("commands")};
    QFile m_answers{QDir::home().filePath("answers")};
    QByteArray m_received;
    int m_calls = 0;
};
