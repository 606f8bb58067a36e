#include "base/JsonText.h"
#include "service/Service.h"
#include "support/FullDisk.h"
#include "support/RunTask.h"

#include <QDir>
#include <QSqlQuery>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// The whole service on a file.
class StoreTest : public testing::Test {
protected:
    void start()
    {
        service.emplace(path);
        port = service->listen(0);
        session = service->signIn().newSession("ada@example.org");
    }
    HttpReply post(const QString& route, const Json& body)
    {
        const HttpRequest request{.method = "POST",
            .url = QUrl(QString("http://127.0.0.1:%1").arg(port) + route),
            .headers = {{"Content-Type", "application/json"},
                {"Authorization", "Bearer " + textOf(session, "access_token").toUtf8()}},
            .body = jsonText(body)};
        return runTask([&](std::stop_token stop) { return client.send(request, stop); });
    }
    int ask(const QString& route, const Json& body = Json::object())
    {
        return post("/functions/v1/quillfern-api/" + route, body).status;
    }
    int storeWords()
    {
        return ask("session-history/sync", {{"entries", {{{"id", "talk"}, {"text", words}}}}});
    }
    void changeFile(const std::function<void(QByteArray&)>& change)
    {
        service.reset();
        QByteArray bytes = contentOf(path);
        change(bytes);
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    static QByteArray contentOf(const QString& path)
    {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    QStringList filesWithWords() const
    {
        QStringList names = QDir(folder.path()).entryList(QDir::Files);
        names.removeIf(
            [&](const QString& name) { return !contentOf(folder.filePath(name)).contains(words); });
        return names;
    }
    qsizetype filesPutAside() const
    {
        return QDir(folder.path()).entryList({"service.sqlite.unreadable-*"}).size();
    }

    static constexpr char words[] = "My PIN is 4711";
    const QTemporaryDir folder;
    const QString path = folder.filePath("service.sqlite");
    std::optional<Service> service;
    quint16 port = 0;
    Json session;
    HttpClient client;
};

TEST_F(StoreTest, DamagedFileIsPutAsideUntilAllDataIsDeleted)
{
    const struct {
        const char* name;
        std::function<void(QByteArray&)> damage;
        int filesPutAside = 1;
    } cases[] = {
        {"whole", [](QByteArray&) {}, 0},
        {"no database", [](QByteArray& bytes) { bytes.replace(0, 6, "Broken"); }},
        {"cut off", [](QByteArray& bytes) { bytes.truncate(8192); }},
        {"a page of the table", [](QByteArray& bytes) { bytes.replace(4096, 8, "????????"); }},
        {"a column's name",
            [](QByteArray& bytes) { bytes.replace("document TEXT", "dokument TEXT"); }},
    };
    start();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        ASSERT_EQ(storeWords(), 200);
        changeFile(each.damage);
        ASSERT_NO_THROW(start());
        EXPECT_EQ(filesPutAside(), each.filesPutAside);
        EXPECT_NE(filesWithWords(), QStringList()) << "nothing is thrown away";
        EXPECT_EQ(storeWords(), 200);
        EXPECT_EQ(ask("user-data/clear"), 200);
        EXPECT_EQ(filesWithWords(), QStringList());
    }
}

TEST_F(StoreTest, AFullDiskPutsNothingAside)
{
    start();
    ASSERT_EQ(storeWords(), 200);
    service.reset();
    {
        const FullDisk disk(30'000);
        EXPECT_THROW(start(), std::runtime_error);
    }
    start();
    EXPECT_EQ(filesPutAside(), 0);
    EXPECT_NE(filesWithWords(), QStringList());
}

TEST_F(StoreTest, LeavesOutADocumentThatCannotBeRead)
{
    start();
    ASSERT_EQ(storeWords(), 200);
    ASSERT_EQ(ask("session-history/sync", {{"entries", {{{"id", "other"}}}}}), 200);
    changeFile([](QByteArray& bytes) { bytes.replace("4711\"", "4711#"); }); // one bit
    start();
    const Json list =
        parseJson(post("/functions/v1/quillfern-api/session-history/list", Json::object()).body);
    EXPECT_EQ(list, Json({{"entries", {{{"id", "other"}}}}}));
}

TEST_F(StoreTest, WhatIsDeletedIsInNoFile)
{
    start();
    for (const char* route :
        {"user-data/clear", "session-history/clear", "session-history/delete"}) {
        ASSERT_EQ(storeWords(), 200);
        ASSERT_NE(filesWithWords(), QStringList());
        EXPECT_EQ(ask(route, {{"id", "talk"}}), 200);
        EXPECT_EQ(filesWithWords(), QStringList()) << route;
    }
}

TEST_F(StoreTest, RefreshTokenStillServesWhenTheNextOneCouldNotBeStored)
{
    start();
    const auto refresh = [this] {
        const Json body = {{"refresh_token", session["refresh_token"]}};
        return post("/auth/v1/token?grant_type=refresh_token", body).status;
    };
    {
        QSqlDatabase disk = QSqlDatabase::addDatabase("QSQLITE", "disk");
        disk.setDatabaseName(path);
        ASSERT_TRUE(disk.open());
        ASSERT_TRUE(QSqlQuery(disk).exec("CREATE TRIGGER is_full BEFORE INSERT ON documents"
                                         " BEGIN SELECT RAISE(FAIL, 'the disk is full'); END"));
        EXPECT_EQ(refresh(), 500);
        ASSERT_TRUE(QSqlQuery(disk).exec("DROP TRIGGER is_full"));
    }
    QSqlDatabase::removeDatabase("disk");
    EXPECT_EQ(refresh(), 200);
    EXPECT_EQ(refresh(), 400);
}

}
