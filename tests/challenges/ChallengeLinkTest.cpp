#include "challenges/ChallengeLink.h"

#include <gtest/gtest.h>

namespace {

TEST(ChallengeLink, ReadsSlugAndLaunchID)
{
    const QString slug = "vibe-code-launch-saas";
    for (const auto& [url, launchID] : std::vector<std::pair<std::string, std::optional<QString>>>{
             {"quillfern://challenges/vibe-code-launch-saas", {}},
             {"QUILLFERN-DEV://CHALLENGES//vibe-code-launch-saas//?launch_id=%20a%20b%20", "a b"},
             {"quillfern://challenges/vibe%2Dcode-launch-saas?other=1&launch_id=a", "a"},
             {"quillfern://challenges/vibe-code-launch-saas?launch_id=%20", {}},
             {"quillfern://challenges/vibe-code-launch-saas?launch_id&launch_id=b", {}},
             {"quillfern://challenges/vibe-code-launch-saas?LAUNCH_ID=b", {}},
             {"quillfern://challenges/vibe-code-launch-saas?launch_id=" + std::string(100, 'x'),
                 QString(64, 'x')}})
        EXPECT_EQ(
            parseChallengeURL(QUrl(QString::fromStdString(url))), (ChallengeLink{slug, launchID}))
            << url;
}

TEST(ChallengeLink, NamesWhatIsWrong)
{
    for (const auto& [url, problem] : std::vector<std::pair<const char*, const char*>>{
             {"https://challenges/vibe-code-launch-saas", "unsupportedURL"},
             {"quillfern://projects/vibe-code-launch-saas", "unsupportedURL"},
             {"quillfern:challenges/vibe-code-launch-saas", "unsupportedURL"},
             {"quillfern://challenges/vibe-code-launch-saas#part", "unsupportedURL"},
             {"quillfern://challenges/vibe-code-launch-saas#", "unsupportedURL"},
             {"quillfern://challenges", "invalidSlug"},
             {"quillfern://challenges/vibe/code", "invalidSlug"},
             {"quillfern://challenges/Vibe-code-launch-saas", "invalidSlug"},
             {"quillfern://challenges/vibe-code-launch-saas%0A", "invalidSlug"},
             {"quillfern://challenges/learn-to-fly", "unknownSlug"}}) {
        try {
            parseChallengeURL(QUrl(url));
            ADD_FAILURE() << url;
        } catch (const ChallengeURLImportError& error) {
            EXPECT_STREQ(error.what(), problem) << url;
            EXPECT_EQ(error.slug, error.reason == error.UnknownSlug ? "learn-to-fly" : "");
        }
    }
}

TEST(ChallengeLink, IsKnownByItsSchemeAndHost)
{
    EXPECT_TRUE(isChallengeURL(QUrl("Quillfern://Challenges/?a#b")));
    EXPECT_FALSE(isChallengeURL(QUrl("quillfern://projects/vibe-code-launch-saas")));
    EXPECT_FALSE(isChallengeURL(QUrl("quillfern")));
}

}
