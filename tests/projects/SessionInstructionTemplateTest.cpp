#include "projects/SessionInstructionTemplate.h"

#include <gtest/gtest.h>

namespace {

using Kind = SessionInstructionTemplateImportError::Kind;

TEST(GuidedProjectLink, AcceptsExactlyItsForm)
{
    const QString longest(80, 'a');
    struct Case {
        QString link;
        std::variant<GuidedProjectLink, Kind> result;
    };
    for (const Case& c :
        std::vector<Case>{{"quillfern://projects/weekly-video", GuidedProjectLink{"weekly-video"}},
            {"QUILLFERN-DEV://PROJECTS//a1/?", GuidedProjectLink{"a1"}},
            {"quillfern://projects/" + longest, GuidedProjectLink{longest}},
            {"quillfern://projects/a?locale=zh-Hant-TW&launch_id=%20X_1-%20",
                GuidedProjectLink{"a", "X_1-", "zh-Hant-TW"}},
            {"https://projects/a", Kind::UnsupportedURL}, {"projects/a", Kind::UnsupportedURL},
            {"", Kind::UnsupportedURL}, {"quillfern:projects/a", Kind::UnsupportedURL},
            {"quillfern://challenges/a", Kind::UnsupportedURL},
            {"quillfern://projects/a#top", Kind::UnsupportedURL},
            {"quillfern://projects/a#", Kind::UnsupportedURL},
            {"quillfern://projects/", Kind::InvalidSlug},
            {"quillfern://projects/A", Kind::InvalidSlug},
            {"quillfern://projects/a/b", Kind::InvalidSlug},
            {"quillfern://projects/a%2Fb", Kind::InvalidSlug},
            {"quillfern://projects/..%2Fa", Kind::InvalidSlug},
            {"quillfern://projects/abc%0A", Kind::InvalidSlug},
            {"quillfern://projects/" + longest + "a", Kind::InvalidSlug},
            {"quillfern://projects/a?launch_id", Kind::InvalidLaunchID},
            {"quillfern://projects/a?launch_id=a.b", Kind::InvalidLaunchID},
            {"quillfern://projects/a?launch_id=a%0Ab", Kind::InvalidLaunchID},
            {"quillfern://projects/a?launch_id=a&launch_id=a", Kind::InvalidLaunchID},
            {"quillfern://projects/a?locale=en", Kind::UnsupportedURL},
            {"quillfern://projects/a?locale=zh-Hant-TW&locale=zh-Hant-TW", Kind::UnsupportedURL},
            {"quillfern://projects/a?Launch_id=a", Kind::UnsupportedURL},
            {"quillfern://projects/a?utm_source=x", Kind::UnsupportedURL}}) {
        std::variant<GuidedProjectLink, Kind> result;
        try {
            result = parseGuidedProjectLink(QUrl(c.link));
        } catch (const SessionInstructionTemplateImportError& error) {
            result = error.kind();
        }
        EXPECT_EQ(result, c.result) << qPrintable(c.link);
    }
}

Json file(const Json& changes = Json::object())
{
    Json json = {{"schemaVersion", 1}, {"slug", " weekly-video "}, {"name", " Weekly\n"},
        {"category", ""}, {"summary", " One a week "}, {"updatedAt", "last\n"},
        {"minimumQuillfernVersion", " "}, {"workflowID", "weekly-product-video"},
        {"sessionInstructions", "\nFilm it. "}};
    json.update(changes);
    return json;
}

SessionInstructionTemplate decode(const Json& json)
{
    return SessionInstructionTemplate::decode(
        QByteArray::fromStdString(json.dump()), "weekly-video", 10);
}

TEST(SessionInstructionTemplate, IsTrimmed)
{
    EXPECT_EQ(decode(file()),
        (SessionInstructionTemplate{.slug = "weekly-video",
            .name = "Weekly",
            .summary = "One a week",
            .updatedAt = "last",
            .workflowID = GeminiLiveSessionWorkflowID::WeeklyProductVideo,
            .sessionInstructions = "Film it."}));
    EXPECT_EQ(decode(file({{"sessionInstructions", "ééééé ääää"}})).sessionInstructions.size(), 10);
}

TEST(SessionInstructionTemplate, TellsTheUserWhatIsWrong)
{
    const char* const unreadable = "quillfern could not read this guided project.";
    const char* const otherLink = "This guided project does not match the opened link.";
    for (const auto& [changes, text] : std::vector<std::pair<Json, const char*>>{
             {{{"schemaVersion", 2}}, "This guided project uses an unsupported format."},
             {{{"slug", "other"}}, otherLink},
             {{{"name", " "}}, "This guided project is missing a name."},
             {{{"sessionInstructions", "\n"}}, "This guided project has no session instructions."},
             {{{"sessionInstructions", "12345678901"}},
                 "This guided project is too long for quillfern session instructions."},
             {{{"category", nullptr}}, unreadable}, {{{"workflowID", "other"}}, unreadable}}) {
        try {
            decode(file(changes));
            ADD_FAILURE() << text;
        } catch (const SessionInstructionTemplateImportError& error) {
            EXPECT_EQ(error.text(), text);
        }
    }
    EXPECT_THROW(SessionInstructionTemplate::decode("{\"slug\":", "a", 10),
        SessionInstructionTemplateImportError);
    SessionInstructionTemplate own = decode(file());
    own.slug = "Not a slug";
    EXPECT_THROW(own.validated(own.slug, 10), SessionInstructionTemplateImportError);
}

TEST(SessionInstructionTemplate, HasItsAddressOnTheWebsite)
{
    const QUrl base("http://127.0.0.1:8787/site?x=1");
    const auto url = [&](const QString& slug, std::optional<QString> locale) {
        return SessionInstructionTemplate::remoteURL(slug, locale, base).toString();
    };
    EXPECT_EQ(url("a-1", {}), "http://127.0.0.1:8787/projects/a-1.json");
    EXPECT_EQ(url("a-1", "en"), "http://127.0.0.1:8787/projects/a-1.json");
    EXPECT_EQ(
        url("a-1", "zh-Hant-TW"), "http://127.0.0.1:8787/projects/a-1.json?locale=zh-Hant-TW");
    EXPECT_THROW(url("../a", {}), SessionInstructionTemplateImportError);
    EXPECT_THROW(url("a\n", {}), SessionInstructionTemplateImportError);
}

}
