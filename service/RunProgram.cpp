#include "RunProgram.h"

#include <QProcess>
#include <QScopeGuard>

Task<std::optional<QByteArray>> runProgram(QString name, QStringList arguments, QByteArray input,
    std::stop_token stop, QProcessEnvironment environment)
{
    const Promise<bool> ended;
    QProcess process;
    QObject::connect(&process, &QProcess::finished, [ended] { ended.resolve(true); });
    QObject::connect(&process, &QProcess::errorOccurred, [ended] { ended.resolve(false); });
    const auto end = qScopeGuard([&process] {
        process.kill();
        process.waitForFinished();
    });
    process.setProcessEnvironment(environment);
    process.start(name, arguments);
    process.write(input);
    process.closeWriteChannel();
    if (!co_await ended.result(stop)) {
        qWarning("%s can't run: %s", qPrintable(name), qPrintable(process.errorString()));
        co_return std::nullopt;
    }
    if (process.exitCode() != 0) {
        qWarning("%s has failed with code %d: %s", qPrintable(name), process.exitCode(),
            process.readAllStandardError().simplified().right(300).constData());
        co_return std::nullopt;
    }
    co_return process.readAllStandardOutput();
}
