#include "ChallengeLink.h"

#include "ChallengeCurriculumLibrary.h"
#include "base/Text.h"

#include <QRegularExpression>
#include <QUrlQuery>

ChallengeURLImportError::ChallengeURLImportError(Reason reason, QString slug)
    : runtime_error(reason == UnsupportedURL ? "unsupportedURL"
              : reason == InvalidSlug        ? "invalidSlug"
                                             : "unknownSlug")
    , reason(reason)
    , slug(std::move(slug))
{
}

bool isChallengeURL(const QUrl& url)
{
    // QUrl keeps both in lower case.
    return (url.scheme() == "quillfern" || url.scheme() == "quillfern-dev")
        && url.host() == "challenges";
}

bool isValidChallengeSlug(const QString& slug)
{
    static const QRegularExpression form(QRegularExpression::anchoredPattern("[a-z0-9-]{1,80}"));
    return form.match(slug).hasMatch();
}

ChallengeLink parseChallengeURL(const QUrl& url)
{
    if (!isChallengeURL(url) || url.hasFragment())
        throw ChallengeURLImportError(ChallengeURLImportError::UnsupportedURL);

    QString slug = url.path(QUrl::FullyDecoded);
    while (slug.startsWith('/')) slug.remove(0, 1);
    while (slug.endsWith('/')) slug.chop(1);
    if (!isValidChallengeSlug(slug))
        throw ChallengeURLImportError(ChallengeURLImportError::InvalidSlug);
    if (!ChallengeCurriculumLibrary::templateSlugs().contains(slug))
        throw ChallengeURLImportError(ChallengeURLImportError::UnknownSlug, slug);

    // The first item of this name counts, even without a value.
    const QString launchID =
        QUrlQuery(url).queryItemValue("launch_id", QUrl::FullyDecoded).trimmed();
    return {slug, launchID.isEmpty() ? std::nullopt : std::optional(firstCharacters(launchID, 64))};
}
