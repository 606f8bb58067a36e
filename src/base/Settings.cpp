#include "Settings.h"

#include "DamagedFiles.h"
#include "WholeFile.h"

#include <QDir>
#include <QFileInfo>

// No object where it can't be read.
static Json contentOf(const QString& filePath)
{
    QFile file(filePath);
    if (!file.exists()) return Json::object();
    const QByteArray text = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    return Json::parse(text.toStdString(), nullptr, false);
}

bool Settings::isDamaged(const QString& filePath) { return !contentOf(filePath).is_object(); }

Settings::Settings(QString filePath) : m_filePath(std::move(filePath))
{
    const Json stored = contentOf(m_filePath);
    if (stored.is_object()) {
        m_values = stored;
    } else {
        // Kept, so that the next write doesn't destroy what a person may still repair.
        putAside(m_filePath);
        qWarning("⚠️ quillfern: The settings file was damaged; starting with defaults");
    }
}

void Settings::store(const QString& key, Json value)
{
    const std::string name = key.toStdString();
    if (value.is_null()) {
        if (!m_values.erase(name)) return;
    } else {
        m_values[name] = std::move(value);
    }
    if (m_filePath.isEmpty()) return;

    const QString problem = save();
    if (problem.isEmpty()) return m_retry.cancel();
    if (m_retry.isRunning()) return;
    qWarning("⚠️ quillfern: Could not save the settings: %s", qPrintable(problem));
    m_retry.start([this](std::stop_token stop) -> Task<> {
        do co_await m_clock.sleep(std::chrono::seconds(1), stop);
        while (!save().isEmpty());
    });
}

QString Settings::save() const
{
    QDir().mkpath(QFileInfo(m_filePath).path());
    QSaveFile file(m_filePath);
    const std::string text = m_values.dump(2, ' ', false, Json::error_handler_t::replace) + "\n";
    const bool isSaved = file.open(QIODevice::WriteOnly)
        && file.setPermissions(QFileDevice::ReadOwner | QFileDevice::WriteOwner)
        && saveWhole(file, QByteArray::fromStdString(text));
    return isSaved ? QString() : file.errorString();
}
