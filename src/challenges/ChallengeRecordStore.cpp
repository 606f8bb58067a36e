#include "ChallengeRecordStore.h"

#include "base/JsonText.h"
#include "base/Slugs.h"
#include "base/WholeFile.h"

#include <QDir>

#include <algorithm>

namespace {

constexpr char activeIDFile[] = "active-challenge-id.txt";

QFileInfoList recordFiles(const QString& directory)
{
    return QDir(directory).entryInfoList(
        {"challenge-*.json"}, QDir::Files | QDir::CaseSensitive, QDir::Time);
}

std::optional<ChallengeRecord> loadRecordFrom(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return std::nullopt;
    try {
        return fromJson<ChallengeRecord>(parseJson(file.readAll()));
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

void write(const QString& path, const QByteArray& content)
{
    QDir().mkpath(QFileInfo(path).path());
    QSaveFile file(path);
    if (file.open(QIODevice::WriteOnly)) saveWhole(file, content);
}

std::optional<QString> userDirectory(const QString& userID, const QString& baseDirectory)
{
    const auto name = ChallengeRecordStore::userFolderName(userID);
    if (!name) return std::nullopt;
    return baseDirectory + "/users/" + *name + "/challenges";
}

}

void ChallengeRecordStore::save(const ChallengeRecord& record) const
{
    if (!canStore(record.id)) return;
    const nlohmann::json sorted = toJson(record);
    write(recordPath(record.id), QByteArray::fromStdString(sorted.dump(2)));
}

std::optional<ChallengeRecord> ChallengeRecordStore::loadRecord(const QString& id) const
{
    return canStore(id) ? loadRecordFrom(recordPath(id)) : std::nullopt;
}

std::vector<ChallengeRecord> ChallengeRecordStore::loadAllRecords() const
{
    std::vector<ChallengeRecord> records;
    if (m_directory.isEmpty()) return records;
    QDir().mkpath(m_directory);
    for (const QFileInfo& file : recordFiles(m_directory))
        if (auto record = loadRecordFrom(file.filePath())) records.push_back(std::move(*record));
    return records;
}

bool ChallengeRecordStore::holdsUnreadableRecords() const
{
    return !m_directory.isEmpty()
        && std::ranges::any_of(recordFiles(m_directory),
            [](const QFileInfo& file) { return !loadRecordFrom(file.filePath()); });
}

void ChallengeRecordStore::saveActiveChallengeID(const QString& id) const
{
    if (canStore(id)) write(activeIDPath(), id.toUtf8());
}

std::optional<QString> ChallengeRecordStore::loadActiveChallengeID() const
{
    if (m_directory.isEmpty()) return std::nullopt;
    QFile file(activeIDPath());
    if (!file.open(QIODevice::ReadOnly)) return std::nullopt;
    const QString id = QString::fromUtf8(file.readAll()).trimmed();
    return id.isEmpty() ? std::nullopt : std::optional(id);
}

void ChallengeRecordStore::clearActiveChallengeID() const
{
    if (!m_directory.isEmpty()) QFile::remove(activeIDPath());
}

std::optional<ChallengeRecord> ChallengeRecordStore::loadActiveRecord() const
{
    const auto id = loadActiveChallengeID();
    if (!id) return std::nullopt;
    auto record = loadRecord(*id);
    if (record && record->status == ChallengeStatus::Active) return record;
    clearActiveChallengeID();
    return std::nullopt;
}

std::optional<QString> ChallengeRecordStore::userFolderName(const QString& userID)
{
    return readableIdentifier(userID, 96);
}

std::optional<ChallengeRecordStore> ChallengeRecordStore::userStore(
    const QString& userID, const QString& baseDirectory)
{
    const auto directory = userDirectory(userID, baseDirectory);
    return directory ? std::optional(ChallengeRecordStore(*directory)) : std::nullopt;
}

void ChallengeRecordStore::removeUserChallengesDirectory(
    const std::optional<QString>& userID, const QString& baseDirectory)
{
    if (!userID) return;
    if (const auto directory = userDirectory(*userID, baseDirectory))
        QDir(*directory).removeRecursively();
}

void ChallengeRecordStore::removeLegacyChallengeFiles(const QString& directory)
{
    for (const QFileInfo& file : recordFiles(directory)) QFile::remove(file.filePath());
    QFile::remove(directory + "/" + activeIDFile);
}

// An id becomes part of a file's name and may come from the live model.
bool ChallengeRecordStore::canStore(const QString& id) const
{
    return !m_directory.isEmpty() && !id.isEmpty() && id != "." && id != ".." && !id.contains('/')
        && !id.contains('\\') && !id.contains(QChar::Null);
}

QString ChallengeRecordStore::recordPath(const QString& id) const
{
    return m_directory + "/challenge-" + id + ".json";
}

QString ChallengeRecordStore::activeIDPath() const { return m_directory + "/" + activeIDFile; }
