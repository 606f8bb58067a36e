#include "SessionInstructionTemplate.h"

#include "base/JsonText.h"
#include "base/Localized.h"
#include "base/Slugs.h"
#include "base/Text.h"

#include <QRegularExpression>
#include <QUrlQuery>

namespace {

using ImportError = SessionInstructionTemplateImportError;
using Kind = ImportError::Kind;

const QString translatedLocale = "zh-Hant-TW";

bool isLaunchID(const QString& text)
{
    static const QRegularExpression form(
        QRegularExpression::anchoredPattern("[A-Za-z0-9_-]{1,80}"));
    return form.match(text).hasMatch();
}

const char* textOf(Kind kind)
{
    switch (kind) {
    case Kind::UnsupportedURL:
        return localizable("This link is not a quillfern guided project link.");
    case Kind::InvalidSlug:
        return localizable("This guided project link is invalid.");
    case Kind::InvalidLaunchID:
        return localizable("This guided project link has invalid attribution.");
    case Kind::Unavailable:
        return localizable("This guided project is not available.");
    case Kind::InvalidTemplate:
    case Kind::InvalidResponse:
        break;
    }
    return localizable("quillfern could not read this guided project.");
}

}

SessionInstructionTemplateImportError::SessionInstructionTemplateImportError(Kind kind)
    : SessionInstructionTemplateImportError(kind, localized(textOf(kind)))
{
}

SessionInstructionTemplateImportError::SessionInstructionTemplateImportError(
    Kind kind, const QString& text)
    : runtime_error(text.toStdString())
    , m_kind(kind)
{
}

ImportError SessionInstructionTemplateImportError::invalidTemplate(const char* text)
{
    return {Kind::InvalidTemplate, localized(text)};
}

SessionInstructionTemplate SessionInstructionTemplate::decode(
    const QByteArray& file, const QString& expectedSlug, qsizetype maximumInstructionsLength)
{
    SessionInstructionTemplate decoded;
    try {
        decoded = fromJson<SessionInstructionTemplate>(parseJson(file));
    } catch (const std::exception&) {
        throw ImportError(Kind::InvalidResponse);
    }
    return decoded.validated(expectedSlug, maximumInstructionsLength);
}

SessionInstructionTemplate SessionInstructionTemplate::validated(
    const QString& expectedSlug, qsizetype maximumInstructionsLength) const
{
    SessionInstructionTemplate result = *this;
    for (QString* text : {&result.slug, &result.name, &result.category, &result.summary,
             &result.updatedAt, &result.sessionInstructions})
        *text = text->trimmed();
    if (minimumQuillfernVersion) {
        result.minimumQuillfernVersion = minimumQuillfernVersion->trimmed();
        if (result.minimumQuillfernVersion->isEmpty()) result.minimumQuillfernVersion.reset();
    }

    const auto require = [](bool isMet, const char* text) {
        if (!isMet) throw ImportError::invalidTemplate(text);
    };
    require(schemaVersion == 1, localizable("This guided project uses an unsupported format."));
    require(result.slug == expectedSlug && isSlug(result.slug),
        localizable("This guided project does not match the opened link."));
    require(!result.name.isEmpty(), localizable("This guided project is missing a name."));
    require(!result.sessionInstructions.isEmpty(),
        localizable("This guided project has no session instructions."));
    require(characterCount(result.sessionInstructions) <= maximumInstructionsLength,
        localizable("This guided project is too long for quillfern session instructions."));
    return result;
}

QUrl SessionInstructionTemplate::remoteURL(
    const QString& slug, const std::optional<QString>& locale, const QUrl& websiteBaseURL)
{
    if (!isSlug(slug) || !websiteBaseURL.isValid()) throw ImportError(Kind::InvalidSlug);
    QUrl url = websiteBaseURL;
    url.setPath("/projects/" + slug + ".json");
    url.setQuery(locale == translatedLocale ? "locale=" + translatedLocale : QString());
    return url;
}

GuidedProjectLink parseGuidedProjectLink(const QUrl& link)
{
    if (!isProgramLink(link, "projects") || link.hasFragment())
        throw ImportError(Kind::UnsupportedURL);
    GuidedProjectLink result{.slug = pathOfProgramLink(link)};
    if (!isSlug(result.slug)) throw ImportError(Kind::InvalidSlug);

    for (const auto& [name, value] : QUrlQuery(link).queryItems(QUrl::FullyDecoded)) {
        const QString text = value.trimmed();
        if (name == "launch_id") {
            if (result.launchID || !isLaunchID(text)) throw ImportError(Kind::InvalidLaunchID);
            result.launchID = text;
        } else if (name == "locale" && !result.locale && text == translatedLocale) {
            result.locale = text;
        } else {
            throw ImportError(Kind::UnsupportedURL);
        }
    }
    return result;
}
