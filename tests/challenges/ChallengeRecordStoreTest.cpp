#include "challenges/ChallengeRecordStore.h"
#include "support/FullDisk.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

namespace {

class ChallengeRecordStoreTest : public testing::Test {
protected:
    QString path(const QString& name) const { return m_directory.filePath(name); }
    QStringList files() const { return QDir(m_directory.path()).entryList(QDir::Files); }

    // Written as many minutes ago.
    void write(const QString& name, const QByteArray& content, int minutesAgo = 0) const
    {
        QDir().mkpath(QFileInfo(path(name)).path());
        QFile file(path(name));
        file.open(QIODevice::WriteOnly);
        file.write(content);
        file.flush();
        file.setFileTime(QDateTime::currentDateTime().addSecs(-60 * minutesAgo),
            QFileDevice::FileModificationTime);
    }

    static ChallengeRecord record(const QString& id)
    {
        const QDateTime date(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC);
        return {.id = id, .title = "Launch", .totalDays = 30, .createdAt = date, .updatedAt = date};
    }
    static QByteArray minimal(const char* id)
    {
        return QByteArray(R"({"title":"T","total_days":3,"id":")") + id + R"("})";
    }

    QTemporaryDir m_directory;
    ChallengeRecordStore m_store{m_directory.path()};
};

TEST_F(ChallengeRecordStoreTest, KeepsRecordsAsFiles)
{
    const ChallengeRecordStore store(path("new/folder"));
    store.save(record("launch"));
    EXPECT_EQ(store.loadRecord("launch"), record("launch"));
    EXPECT_FALSE(store.loadRecord("other"));

    QFile file(path("new/folder/challenge-launch.json"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_TRUE(file.readAll().startsWith("{\n  \"completed_checkpoint_ids\": [],\n"));
}

TEST_F(ChallengeRecordStoreTest, KeepsTheOldRecordOnAFullDisk)
{
    m_store.save(record("launch"));
    ChallengeRecord later = record("launch");
    later.title = "Relaunch";
    const FullDisk disk(10);
    m_store.save(later);
    EXPECT_EQ(m_store.loadRecord("launch"), record("launch"));
}

TEST_F(ChallengeRecordStoreTest, LoadsTheLastChangedFirst)
{
    write("challenge-old.json", minimal("old"), 9);
    write("challenge-new.json", minimal("new"), 1);
    write("challenge-middle.json", minimal("middle"), 5);
    for (const char* other : {"challenge-a.JSON", "plan-a.json", ".challenge-a.json",
             "active-challenge-id.txt", "within/challenge-a.json"})
        write(other, minimal("a"));
    EXPECT_FALSE(m_store.holdsUnreadableRecords());

    const auto loadedIDs = [this] {
        QStringList ids;
        for (const auto& record : m_store.loadAllRecords()) ids << record.id;
        return ids;
    };
    EXPECT_EQ(loadedIDs(), QStringList({"new", "middle", "old"}));

    write("challenge-damaged.json", "{");
    EXPECT_EQ(loadedIDs(), QStringList({"new", "middle", "old"}));
    EXPECT_TRUE(m_store.holdsUnreadableRecords());
}

TEST_F(ChallengeRecordStoreTest, HoldsNothingWithoutAFolder)
{
    const ChallengeRecordStore store;
    store.save(record("launch"));
    store.saveActiveChallengeID("launch");
    EXPECT_FALSE(store.loadRecord("launch"));
    EXPECT_FALSE(store.loadActiveRecord());
    EXPECT_TRUE(store.loadAllRecords().empty());
    EXPECT_FALSE(store.holdsUnreadableRecords());
}

TEST_F(ChallengeRecordStoreTest, CreatesItsFolderWhenItLoads)
{
    EXPECT_TRUE(ChallengeRecordStore(path("missing")).loadAllRecords().empty());
    EXPECT_TRUE(QDir(path("missing")).exists());
}

TEST_F(ChallengeRecordStoreTest, RefusesIdsThatAreNoFileNames)
{
    QDir().mkpath(path("store/challenge-x"));
    const ChallengeRecordStore store(path("store"));
    write("outside.json", minimal("x"));
    for (const QString& id : {QString(), QString("."), QString(".."), QString("x/../../outside"),
             QString("x\\y"), QString("x") + QChar::Null}) {
        store.save(record(id));
        store.saveActiveChallengeID(id);
        EXPECT_FALSE(store.loadRecord(id)) << id.toStdString();
    }
    EXPECT_TRUE(QDir(path("store")).entryList(QDir::Files).isEmpty());
    QFile outside(path("outside.json"));
    ASSERT_TRUE(outside.open(QIODevice::ReadOnly));
    EXPECT_EQ(outside.readAll(), minimal("x"));
}

TEST_F(ChallengeRecordStoreTest, KnowsTheActiveChallenge)
{
    auto challenge = record("launch");
    m_store.save(challenge);
    write("active-challenge-id.txt", " launch\n");
    EXPECT_EQ(m_store.loadActiveRecord(), challenge);

    challenge.status = ChallengeStatus::Paused;
    m_store.save(challenge);
    EXPECT_FALSE(m_store.loadActiveRecord());
    EXPECT_EQ(files(), QStringList("challenge-launch.json"));

    write("active-challenge-id.txt", " \n");
    EXPECT_FALSE(m_store.loadActiveChallengeID());
    m_store.saveActiveChallengeID("launch");
    EXPECT_EQ(m_store.loadActiveChallengeID(), "launch");
    m_store.clearActiveChallengeID();
    EXPECT_FALSE(m_store.loadActiveChallengeID());
}

TEST_F(ChallengeRecordStoreTest, NamesUserFolders)
{
    for (const auto& [id, name] : std::vector<std::pair<QString, std::optional<QString>>>{
             {" AbC-1 \n", "abc-1"}, {"a.b c@d", "a-b-c-d"}, {"--a.--.b--", "a-b"},
             {"_a__b_", "a__b"}, {"-_./", {}}, {"", {}}, {"../..", {}}, {"Élan", "élan"},
             {"e\u0301", "e\u0301"}, {QString(200, 'a'), QString(96, 'a')}})
        EXPECT_EQ(ChallengeRecordStore::userFolderName(id), name) << id.toStdString();
}

TEST_F(ChallengeRecordStoreTest, RemovesOneUsersFolder)
{
    ChallengeRecordStore::userStore("Ann", m_directory.path())->save(record("a"));
    ChallengeRecordStore::userStore("Bob", m_directory.path())->save(record("b"));
    ChallengeRecordStore::removeUserChallengesDirectory({}, m_directory.path());
    ChallengeRecordStore::removeUserChallengesDirectory("..", m_directory.path());
    ChallengeRecordStore::removeUserChallengesDirectory("Ann", m_directory.path());
    EXPECT_TRUE(QDir(path("users/ann")).exists());
    EXPECT_FALSE(QDir(path("users/ann/challenges")).exists());
    EXPECT_TRUE(QFile::exists(path("users/bob/challenges/challenge-b.json")));
}

TEST_F(ChallengeRecordStoreTest, RemovesTheOldestFiles)
{
    for (const char* name : {"challenge-a.json", "active-challenge-id.txt", "settings.json",
             "users/ann/challenges/challenge-b.json"})
        write(name, "damaged or not");
    ChallengeRecordStore::removeLegacyChallengeFiles(m_directory.path());
    EXPECT_EQ(files(), QStringList("settings.json"));
    EXPECT_TRUE(QFile::exists(path("users/ann/challenges/challenge-b.json")));
}

}
