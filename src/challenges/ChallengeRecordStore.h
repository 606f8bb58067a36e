#pragma once

#include "ChallengeRecord.h"

// Challenge records as files in a folder, with one more file that names the active challenge.
//
// The running program uses a store without a folder, which holds nothing: challenges live on the
// server. Folders are left from earlier versions. Failures read as nothing and are not reported.
class ChallengeRecordStore {
public:
    ChallengeRecordStore() = default;
    explicit ChallengeRecordStore(QString directory) : m_directory(std::move(directory)) { }

    void save(const ChallengeRecord& record) const;
    std::optional<ChallengeRecord> loadRecord(const QString& id) const;
    // The last changed first. Files that can't be read are left out.
    std::vector<ChallengeRecord> loadAllRecords() const;
    // A folder with such files must not be deleted: they may be damaged or of a newer version.
    bool holdsUnreadableRecords() const;

    void saveActiveChallengeID(const QString& id) const;
    std::optional<QString> loadActiveChallengeID() const;
    void clearActiveChallengeID() const;
    // Forgets the active id when it names no active challenge.
    std::optional<ChallengeRecord> loadActiveRecord() const;

    // The account's id as a folder's name. None when nothing usable is left of it.
    static std::optional<QString> userFolderName(const QString& userID);
    static std::optional<ChallengeRecordStore> userStore(
        const QString& userID, const QString& baseDirectory);
    static void removeUserChallengesDirectory(
        const std::optional<QString>& userID, const QString& baseDirectory);
    // Those directly in the folder, from before each user had one.
    static void removeLegacyChallengeFiles(const QString& directory);

private:
    bool canStore(const QString& id) const;
    QString recordPath(const QString& id) const;
    QString activeIDPath() const;

    QString m_directory;
};
