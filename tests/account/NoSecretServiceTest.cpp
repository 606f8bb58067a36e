#include "account/KeychainSupabaseAuthTokenStore.h"

#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {

TEST(KeychainSupabaseAuthTokenStore, SaysSoWithoutASecretService)
{
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    KeychainSupabaseAuthTokenStore store("Quillfern Sign In");
    try {
        runTask([&](std::stop_token stop) { return store.saveTokens("a", "r", stop); });
        ADD_FAILURE() << "saved without a service";
    } catch (const SupabaseAuthTokenStoreError& error) {
        EXPECT_TRUE(QString(error.what()).contains("Install the package gnome-keyring"))
            << error.what();
    }
    EXPECT_EQ(store.loadAccessToken(), "a") << "until the program ends";
}

}
