#include "account/KeychainSupabaseAuthTokenStore.h"

#include "support/RunTask.h"

#include <QDirIterator>

#include <gtest/gtest.h>

namespace {

Task<> save(KeychainSupabaseAuthTokenStore& store, QString name, std::stop_token stop)
{
    return store.saveTokens("access " + name, "refresh " + name, stop);
}

TEST(KeychainSupabaseAuthTokenStore, KeepsEachBuildsTokensUntilCleared)
{
    {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        EXPECT_EQ(store.loadAccessToken(), std::nullopt);
        runTask([&](std::stop_token stop) { return save(store, "old", stop); });
        runTask([&](std::stop_token stop) { return save(store, "new", stop); });
        KeychainSupabaseAuthTokenStore other("Quillfern Dev Sign In");
        EXPECT_EQ(other.loadRefreshToken(), std::nullopt);
    }
    {
        KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
        EXPECT_EQ(store.loadAccessToken(), "access new");
        EXPECT_EQ(store.loadRefreshToken(), "refresh new");
        store.clearTokens();
        EXPECT_EQ(store.loadAccessToken(), std::nullopt);
    }
    EXPECT_EQ(KeychainSupabaseAuthTokenStore("Quillfern Sign In").loadRefreshToken(), std::nullopt);
}

TEST(KeychainSupabaseAuthTokenStore, WritesNoTokenInTheClear)
{
    KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
    runTask([&](std::stop_token stop) { return save(store, "hidden", stop); });
    int files = 0;
    for (QDirIterator all(
             QDir::homePath(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        all.hasNext(); ++files) {
        QFile file(all.next());
        if (file.open(QIODevice::ReadOnly)) EXPECT_FALSE(file.readAll().contains("refresh hidden"));
    }
    EXPECT_GT(files, 0) << "the keyring itself";
}

}
