#include "ChallengeLink.h"

#include "ChallengeCurriculumLibrary.h"
#include "base/Slugs.h"
#include "base/Text.h"

#include <QUrlQuery>

ChallengeURLImportError::ChallengeURLImportError(Reason reason, QString slug)
    : runtime_error(reason == UnsupportedURL ? "unsupportedURL"
              : reason == InvalidSlug        ? "invalidSlug"
                                             : "unknownSlug")
    , reason(reason)
    , slug(std::move(slug))
{
}

bool isChallengeURL(const QUrl& url) { return isProgramLink(url, "challenges"); }

ChallengeLink parseChallengeURL(const QUrl& url)
{
    if (!isChallengeURL(url) || url.hasFragment())
        throw ChallengeURLImportError(ChallengeURLImportError::UnsupportedURL);
    const QString slug = pathOfProgramLink(url);
    if (!isSlug(slug)) throw ChallengeURLImportError(ChallengeURLImportError::InvalidSlug);
    if (!ChallengeCurriculumLibrary::templateSlugs().contains(slug))
        throw ChallengeURLImportError(ChallengeURLImportError::UnknownSlug, slug);

    // The first item of this name counts, even without a value.
    const QString launchID =
        QUrlQuery(url).queryItemValue("launch_id", QUrl::FullyDecoded).trimmed();
    return {slug, launchID.isEmpty() ? std::nullopt : std::optional(firstCharacters(launchID, 64))};
}
