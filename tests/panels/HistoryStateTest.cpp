#include "panels/HistoryState.h"

#include "base/JsonText.h"
#include "panels/DisplayTexts.h"
#include "panels/SavedSessionsText.h"

#include <gmock/gmock.h>

namespace {

const QDateTime morning = QDateTime(QDate(2026, 12, 24), QTime(9, 41));
const QString morningText = "24 Dec 2026, 09:41";

QuillfernProjectMessage message(
    QuillfernProjectMessageKind kind, const char* text, std::map<QString, QString> metadata = {})
{
    return {.id = QUuid::createUuid(),
        .role = QuillfernProjectMessageRole::Assistant,
        .kind = kind,
        .text = text,
        .metadata = std::move(metadata),
        .createdAt = morning};
}

SessionHistoryEntries::value_type savedSession(const char* words)
{
    GeminiLiveSessionHistoryEntry entry{
        .id = QUuid::createUuid(), .startedAt = morning, .durationSeconds = 2352};
    entry.transcriptEntries = {
        {.id = 1, .speaker = GeminiLiveTranscriptSpeaker::User, .text = words},
        {.id = 2, .speaker = GeminiLiveTranscriptSpeaker::Gemini, .text = "\"Yes\""}};
    return std::make_shared<const GeminiLiveSessionHistoryEntry>(entry);
}

}

TEST(DisplayTexts, ReadAsPeopleWriteThem)
{
    EXPECT_EQ(dateText(morning), morningText);
    const QLocale taiwan("zh_TW");
    const QDateTime afternoon(QDate(2026, 12, 24), QTime(14, 5));
    EXPECT_THAT(taiwan.toString(afternoon, dateTimeFormat(taiwan)),
        testing::AnyOf("2026年12月24日 14:05", "2026年12月24日 下午2:05")); // since Qt 6.8
    struct {
        double seconds;
        const char* text;
    } const cases[] = {{-5, "0s"}, {0.9, "0s"}, {59, "59s"}, {60, "1m"}, {2352, "39m 12s"},
        {3599, "59m 59s"}, {3600, "1h"}, {3629, "1h"}, {3630, "1h 1m"}, {7199, "2h"},
        {90061, "25h 1m"}};
    for (const auto& [seconds, text] : cases) EXPECT_EQ(durationText(seconds), text) << seconds;
}

TEST(HistoryState, ProjectsWithTheirPlansSessionsAndMessages)
{
    QuillfernProjectStore store;
    const auto nothing = [](QUuid) { return false; };
    EXPECT_EQ(projectsSection(store, std::nullopt, false, nothing),
        Json::parse(R"({"statusText": "No projects yet", "entries": [], "canClear": false})"));

    const auto first = store.addProject({.title = "Blog"}, morning,
        {{.id = QUuid::createUuid(),
            .kind = QuillfernProjectPlanItemKind::Milestone,
            .title = "Buy a domain",
            .status = QuillfernProjectPlanItemStatus::Blocked}});
    using Kind = QuillfernProjectMessageKind;
    std::vector<QuillfernProjectMessage> messages = {message(Kind::UserText, "Hello"),
        message(Kind::ScreenAnswer, "Short", {{"detail", " Long\n"}, {"model", "gemini"}}),
        message(Kind::ScreenAnswer, "So short", {{"detail", " short "}, {"model", ""}}),
        message(Kind::ScreenAnswer, "Bare", {{"detail", "  "}}),
        message(Kind::PlanUpdate, "Plan\n- [done] Dig\n- [active] Plant\n- [pending] Water",
            {{"detail", "Nothing"}})};
    for (auto& each : messages) {
        each.projectID = first.projectID;
        each.sessionID = first.sessionID;
        each.sequence = &each - messages.data();
    }
    std::ranges::reverse(messages);
    store.addMessages(messages);
    store.createSession(first.projectID, {}, morning);

    const QuillfernProjectSelection atWork{first.projectID, *store.selectedSessionID()};
    store.addProject({.title = "Selected"}, morning.addSecs(-1));
    const Json section = projectsSection(store, atWork, true, nothing);
    EXPECT_EQ(section["statusText"], "2 projects - 3 sessions");
    EXPECT_EQ(section["canClear"], true);
    const Json& project = section["entries"][0];
    EXPECT_EQ(project["id"], toJson(first.projectID));
    EXPECT_EQ(project["summaryText"], Json());
    EXPECT_EQ(project["metadataText"], toJson("Updated " + morningText));
    EXPECT_EQ(project["isCurrent"], true);
    EXPECT_EQ(project["planProgressText"], "0 of 1 plan items complete");
    EXPECT_EQ(project["sortKey"], morning.toSecsSinceEpoch());
    Json item = project["planItems"][0];
    item.erase("id");
    EXPECT_EQ(item, Json::parse(R"({"titleText": "Buy a domain", "detailText": null,
        "status": "blocked", "kind": "milestone"})"));

    ASSERT_EQ(project["sessions"].size(), 2);
    for (const Json& session : project["sessions"]) {
        const bool isOld = session["id"] == toJson(first.sessionID);
        EXPECT_EQ(session["isCurrent"], !isOld);
        EXPECT_EQ(session["metadataText"],
            toJson("Updated " + morningText + (isOld ? " - 5 messages" : " - 0 messages")));
        if (!isOld) continue;
        const char* texts[] = {"Hello", "Short\n\nLong", "So short", "Bare",
            "Plan\n- Done: Dig\n- Now: Plant\n- Water"};
        for (int index = 0; index < 5; ++index) {
            EXPECT_EQ(session["messages"][index]["text"], texts[index]);
            EXPECT_EQ(session["messages"][index]["copyableText"], texts[index]);
        }
        EXPECT_EQ(session["messages"][1]["metadataText"], toJson(morningText));
        EXPECT_EQ(session["messages"][2]["metadataText"], toJson(morningText));
        EXPECT_EQ(session["messages"][4]["kindText"], "Plan update");
        EXPECT_EQ(session["messages"][4]["roleText"], "Quillfern");
    }
}

TEST(HistoryState, SaysNothingOfMessagesThatAreStillToCome)
{
    QuillfernProjectStore store;
    const auto place = store.addProject({.title = "Blog"}, morning);
    for (const bool isUnloaded : {true, false}) {
        const auto isMissing = [&](QUuid id) { return isUnloaded && id == place.sessionID; };
        const Json session =
            projectsSection(store, place, true, isMissing)["entries"][0]["sessions"][0];
        EXPECT_EQ(session["isUnloaded"], isUnloaded);
        EXPECT_EQ(session["metadataText"],
            toJson("Updated " + morningText + (isUnloaded ? "" : " - 0 messages")));
    }
}

TEST(HistoryState, QuestionsByThread)
{
    EXPECT_EQ(screenQuestionsSection({}, {}, false)["statusText"], "No saved tasks yet");
    const QUuid thread = QUuid::createUuid();
    const auto question = [&](int minute, const char* text, const char* model) {
        return ScreenQuestionHistoryEntry{.id = QUuid::createUuid(),
            .workThreadID = thread,
            .workThreadTitle = "Export",
            .askedAt = morning.addSecs(60 * minute),
            .questionText = text,
            .answerText = "Yes",
            .detailText = "Yes",
            .confidence = GeminiScreenAnalysisConfidence::High,
            .model = model};
    };
    const Json section =
        screenQuestionsSection({question(1, "Now?", ""), question(0, "Why?", "m")}, thread, false);
    EXPECT_EQ(section["statusText"], "1 task - 2 questions");
    const Json& group = section["threads"][0];
    EXPECT_EQ(group["metadataText"], "2 questions - Updated 24 Dec 2026, 09:42");
    EXPECT_EQ(group["latestQuestionText"], "Now?");
    EXPECT_EQ(group["latestAnswerText"], "Yes");
    EXPECT_EQ(group["questionCount"], 2);
    EXPECT_EQ(group["isCurrent"], true);
    EXPECT_EQ(group["entries"][0]["metadataText"], "24 Dec 2026, 09:42 - High confidence");
    EXPECT_EQ(group["entries"][1]["metadataText"], toJson(morningText + " - High confidence"));
    EXPECT_EQ(group["entries"][1]["hasDetailBeyondAnswer"], false);
}

TEST(SavedSessionsText, TakesOverWhatWasWrittenBefore)
{
    const auto jsonOf = [](const SavedSessionsText& text) { return parseJson(text.json()); };
    EXPECT_EQ(jsonOf({{}, false, {}}),
        Json::parse(
            R"({"statusText": "No saved sessions yet", "canClear": false, "entries": []})"));

    EXPECT_EQ(jsonOf({{}, false, {}, true})["statusText"], "Still loading");

    const auto old = savedSession("Old?"), other = savedSession("Other?");
    const SavedSessionsText first({old, other}, false, {});
    const Json entry = jsonOf(first)["entries"][0];
    EXPECT_EQ(jsonOf(first)["statusText"], "2 saved sessions on this computer");
    EXPECT_EQ(entry["titleText"], "Working session");
    EXPECT_EQ(entry["metadataText"], toJson(morningText + " - 39m 12s"));
    EXPECT_EQ(entry["summary"], Json());
    EXPECT_EQ(entry["transcriptText"], "You: Old?\nQuillfern: \"Yes\"");
    EXPECT_EQ(entry["transcriptText"], toJson(transcriptText(old->transcriptEntries)));
    EXPECT_EQ(entry["transcriptEntries"][0],
        Json::parse(R"({"id": 1, "speaker": "You", "text": "Old?"})"));

    GeminiLiveSessionHistoryEntry withSummary = *savedSession("New?");
    withSummary.summary = GeminiLiveSessionSummary{
        .titleText = "Export", .summaryText = "It works.", .nextSteps = {"Rest"}};
    withSummary.summary->memoryUpdate = GeminiLiveWorkflowMemoryUpdate{.nextStepText = "Render"};
    const SavedSessionsText second(
        {std::make_shared<const GeminiLiveSessionHistoryEntry>(withSummary), old}, true, first);
    const Json both = jsonOf(second);
    ASSERT_EQ(both["entries"].size(), 2);
    EXPECT_EQ(both["canClear"], true);
    EXPECT_EQ(both["entries"][1], entry);
    const Json& summary = both["entries"][0]["summary"];
    EXPECT_EQ(both["entries"][0]["titleText"], "Export");
    EXPECT_EQ(summary["nextSteps"], Json::array({"Rest"}));
    EXPECT_EQ(summary["memoryItems"].size(), 1);
    EXPECT_EQ(summary["copyableText"], toJson(withSummary.summary->displayText()));

    EXPECT_EQ(jsonOf({{old}, true, second})["entries"], Json::array({entry}));
}
