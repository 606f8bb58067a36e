// What the program itself suggests to say or click has to lead somewhere, for that is all that a
// newcomer knows of it.

#include "base/JsonText.h"
#include "live/session/LivePrompts.h"
#include "live/values/TodoPlan.h"
#include "panels/OnboardingStarterSessions.h"
#include "service/JsonMembers.h"
#include "service/live/SpeechRecognizer.h"
#include "support/RunTask.h"
#include "support/SpokenWords.h"
#include "support/Wordings.h"

#include <gmock/gmock.h>

#include <QDirIterator>

namespace {

using testing::HasSubstr, testing::Not;
using Chip = GeminiLiveAdaptiveBarQuickActionID;

QString textOfFile(const QString& path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QFile::ReadOnly)) << qPrintable(path);
    return QString::fromUtf8(file.readAll());
}

// A session whose bar shows what the model last put up.
class Session {
public:
    explicit Session(const QString& instructions = {})
    {
        m_model.prepare(instructions,
            {"update_live_todo_plan", "update_live_guide_overlay", "draft_or_update_plan",
                "init_challenge"});
    }

    std::string say(const QString& text)
    {
        const LiveTurn turn = m_model.answer(text).value();
        calls.clear();
        for (const LiveToolCall& call : turn.calls) {
            calls += call.name;
            if (call.name == "update_live_todo_plan")
                plan = GeminiLiveTodoPlanDirective::fromArguments(call.arguments)->plan.value();
            if (call.name == "update_live_guide_overlay") card = call.arguments;
        }
        return m_model.speechAfter(turn, {}).toStdString();
    }
    std::string openGuide(const QString& name)
    {
        return say(guideStartRequestText(name, "guide", {}));
    }
    std::string click(Chip chip)
    {
        return say(adaptiveBarQuickActionPrompt(
            chip, labelText(chip), {.plan = plan.summaryText(), .transcript = "None."}));
    }
    const GeminiLiveTodoTask& step() const
    {
        return *std::ranges::find(plan.tasks, *plan.activeTaskID, &GeminiLiveTodoTask::id);
    }

    QStringList calls;
    GeminiLiveTodoPlan plan;
    Json card;

private:
    LiveModel m_model;
};

Json guideNamed(const QString& file)
{
    return parseJson(textOfFile(":/website/projects/" + file).toUtf8());
}

// A model that has just ticked a step, added or removed one, opened a guide, or asked for a goal,
// perhaps once more after a greeting. Whoever has thanked had a step added.
LiveModel modelAfter(const QString& talk)
{
    static const std::map<QString, QString> guides{
        {"guide", "claude-code-mac-setup.json"}, {"choosing", "system-design-interview.json"}};
    LiveModel model = modelWithPlan();
    if (const auto file = guides.find(talk); file != guides.end()) {
        const Json guide = guideNamed(file->second);
        model = {};
        model.prepare(fromJson<QString>(guide["sessionInstructions"]),
            {"update_live_todo_plan", "update_live_guide_overlay", "draft_or_update_plan",
                "analyze_screen_in_detail"});
        model.answer(guideStartRequestText(fromJson<QString>(guide["name"]), "guide", {}));
    } else if (talk == "ticked") {
        model.answer("Done");
    } else if (talk == "added" || talk == "thanked") {
        model.answer("Add a step: call mum");
        model.answer("[quillfern delegated deep thinking result]\nPlan: Pie\n1. Choose a recipe\n"
                     "2. Buy flour\n3. Bake\n4. Call mum");
        if (talk == "thanked") model.answer("Thanks");
    } else if (talk == "removed") { // and the bar has room for a step that was done before
        model.answer("Remove the last step");
        model.answer("[quillfern delegated deep thinking result]\nPlan: Pie\n1. Ask mum\n"
                     "2. Choose a recipe\n3. Buy flour");
    } else {
        static const std::map<QString, QStringList> beginnings{{"opening", {"A plan"}},
            {"greeted", {"A plan", "Hello"}}, {"helped", {"A plan", "What can you do?"}},
            {"challenged", {"Start a challenge", "Hello"}}};
        model = {};
        model.prepare({}, {"draft_or_update_plan", "init_challenge"});
        for (const QString& said : beginnings.at(talk)) model.answer(said);
    }
    return model;
}

// In quotation marks in what it says
QStringList proposals()
{
    static const QRegularExpression joint("\"\\s*\n\\s*\"");
    static const QRegularExpression quoted("\\\\\"([A-Z][^\"\\\\]+)\\\\\"");
    QStringList texts;
    for (const char* folder : {"answers", "live"})
        for (QDirIterator files(SERVICE "/" + QString(folder), {"*.cpp"}); files.hasNext();)
            for (const auto& match : quoted.globalMatch(textOfFile(files.next()).remove(joint)))
                texts += match.captured(1);
    texts.removeDuplicates();
    EXPECT_GT(texts.size(), 5);
    return texts;
}

TEST(SuggestedWords, AreAllAmongTheKnownWordings)
{
    // Also in the table of its document
    static const QRegularExpression row(
        "^\\| (?!said)([^|]+) \\|", QRegularExpression::MultilineOption);
    static const QRegularExpression sentenceEnd("; |(?<=\\?) ");
    QStringList suggested = proposals();
    for (const auto& match : row.globalMatch(textOfFile(SERVICE "/../docs/local-service.md")))
        suggested += match.captured(1).split(sentenceEnd, Qt::SkipEmptyParts);
    EXPECT_GT(suggested.size(), 30);

    QStringList known;
    for (const SaidWording& wording : wordingsIn("known"))
        if (!wording.wantsNothing()) known += wording.text;
    for (const QString& text : suggested)
        EXPECT_TRUE(known.contains(text, Qt::CaseInsensitive)) << qPrintable(text);
}

TEST(SuggestedWords, AreUnderstoodWhenTheyAreSpoken)
{
    SpeechRecognizer recognizer(LiveModel::phrases());
    for (const QString& text : proposals()) {
        int understood = 0;
        QStringList heard;
        for (const char* voice : {"awb", "rms", "slt"}) {
            const auto utterance = recognizer.begin(16000);
            utterance.hear(spokenWords(text, 16000, voice));
            heard += runTask([&](std::stop_token stop) { return utterance.words(stop); });
            understood += deedAfter(heard.last()) == deedAfter(text);
        }
        EXPECT_GT(understood, 1) << qPrintable(text + " -> " + heard.join(", "));
    }
}

TEST(SuggestedWords, OfAStarterCardBeginItsSession)
{
    for (const OnboardingStarterSession& starter : onboardingStarterSessions()) {
        Session session;
        if (starter.slug) {
            const Json guide = guideNamed(*starter.slug + ".json");
            session = Session(fromJson<QString>(guide["sessionInstructions"]));
            session.openGuide(fromJson<QString>(guide["name"]));
            const std::string first = session.step().labelText.toStdString();
            EXPECT_THAT(session.say(starter.suggestedPhrase), HasSubstr("Next: " + first));
            EXPECT_TRUE(session.calls.isEmpty()) << "a second project";
        } else {
            EXPECT_EQ(session.say(starter.suggestedPhrase), Wish::askingForGoal.toStdString());
        }
    }
}

TEST(SuggestedWords, StayWithTheGuideToItsEnd)
{
    for (const QString& file : QDir(":/website/projects").entryList()) {
        const Json guide = guideNamed(file);
        Session session(fromJson<QString>(guide["sessionInstructions"]));
        session.openGuide(fromJson<QString>(guide["name"]));
        const qsizetype count = std::ssize(session.plan.tasks);
        EXPECT_GT(count, 6) << qPrintable(file);
        for (qsizetype done = 0; done < count; ++done) {
            const GeminiLiveTodoTask step = session.step();
            SCOPED_TRACE(qPrintable(file + ": " + step.labelText));
            EXPECT_EQ(&session.step(), &session.plan.tasks[std::size_t(done)]);
            ASSERT_TRUE(step.detailText);
            EXPECT_EQ(textOf(session.card, "titleText"), step.labelText);
            // The command stands behind the step.
            EXPECT_EQ(session.card.contains("copyableText"),
                textOf(guide, "sessionInstructions").contains(step.labelText + ": "));
            for (const Chip chip :
                {Chip::Explain, Chip::ExplainWhy, Chip::BestPractice, Chip::LearnMore})
                EXPECT_THAT(session.click(chip), HasSubstr(step.detailText->toStdString()));
            EXPECT_THAT(session.click(Chip::GiveOptions), HasSubstr("\"Skip this step\""));
            EXPECT_THAT(session.click(Chip::Summarize),
                HasSubstr(QString("%1 of %2 steps").arg(done).arg(count).toStdString()));
            EXPECT_THAT(done % 2 ? session.say("Done") : session.click(Chip::Next),
                HasSubstr(done + 1 == count ? "last step" : "Well done. Next: "));
        }
        EXPECT_THAT(textOf(session.card, "bodyText").toStdString(), HasSubstr("done"));
    }
}

TEST(SuggestedWords, ShowTheStepOfAGuideThatSomebodyNames)
{
    for (const QString& file : QDir(":/website/projects").entryList()) {
        const Json guide = guideNamed(file);
        Session session(fromJson<QString>(guide["sessionInstructions"]));
        session.openGuide(fromJson<QString>(guide["name"]));
        for (const GeminiLiveTodoTask& step : std::vector(session.plan.tasks))
            for (const char* question : {"How do I %1?", "I want to %1", "%1"}) {
                const QString text = QString(question).arg(step.labelText.toLower());
                EXPECT_THAT(session.say(text), testing::StartsWith(step.labelText.toStdString()))
                    << qPrintable(text);
                EXPECT_EQ(session.calls.join(','), "update_live_guide_overlay");
            }
    }
}

TEST(SuggestedWords, TakeBackTheStepThatEndedAPartOfAChallenge)
{
    LiveModel model;
    model.prepare(
        "Launch\n1. id=a [done] Draft\n2. id=b [active current] Send", {"update_live_todo_plan"});
    const LiveTurn last = model.answer("Done").value();
    const Json shown{{"current_plan", "Launch\n1. id=c [active current] Invite"}};
    EXPECT_EQ(model.speechAfter(last, {shown}), "Well done. Next: Invite.");
    const LiveTurn undone = model.answer("Undo").value();
    EXPECT_EQ(undone.speech, "I took that back. Next: Send.");
    ASSERT_EQ(undone.calls.size(), 1u);
    EXPECT_EQ(undone.calls[0].arguments["activeTaskID"], "b");
}

TEST(SuggestedWords, GoOnWithEarlierWorkWhereItIsNamed)
{
    for (const auto& [words, call] : {std::pair("Go on with the garden", "update_live_todo_plan"),
             {"I want to work on my garden", "update_live_todo_plan"},
             {"Let's go on", "update_live_todo_plan"},
             {"Let's go on with the weeds", "update_live_todo_plan"},
             {"Back to the garden please", "update_live_todo_plan"},
             {"Go on with it", "update_live_todo_plan"},
             {"Show me the plan", "update_live_todo_plan"}, {"Make me a checklist", ""},
             {"Let's go on with the party", "update_live_todo_plan"},
             {"I want to work on my thesis", "draft_or_update_plan"},
             {"Make a plan for a garden", "draft_or_update_plan"}}) {
        Session session(
            "This project is new.\n\nThey worked on \"Clear the weeds\", last on 2026-05-01. "
            "Working summary: None.\n\nGarden\n1. [active current] Dig\n2. [pending] Sow\n\n"
            "They worked on \"Party\", last on 2026-04-01. "
            "Working summary: None.\n\nParty\n1. [active current] Invite\n2. [pending] Cook");
        session.say(words);
        EXPECT_EQ(session.calls.join(','), call) << words;
        if (call == QString("update_live_todo_plan"))
            EXPECT_EQ(
                session.step().labelText, QString(words).contains("party") ? "Invite" : "Dig");
    }
}

TEST(SuggestedWords, StayInAProjectWithoutAPlanUnlessAnotherOneIsNamed)
{
    for (const auto& [words, isOther] : {std::pair("What's next?", false), {"Let's go on", false},
             {"Where was I?", false}, {"Show me the plan", false}, {"Go on with my plan", false},
             {"Let's go on with the party", true}}) {
        Session session("Current project: Car\n\nThe user has other plans, too.\n\nThey worked on "
                        "\"Party\", last on 2026-04-01.\n\nParty plan\n1. [active current] Invite");
        session.say(words);
        EXPECT_EQ(session.calls.join(','), isOther ? "update_live_todo_plan" : "") << words;
    }
}

TEST(SuggestedWords, StayWithThePlanAtWorkWhereTheyNameItAsMuchAsAnother)
{
    Session session("Trip to Rome\n1. [active current] Book the train\n\nThe user has other plans, "
                    "too.\n\nThey worked on \"Trip to Paris\", last on 2026-04-01.\n\nTrip to "
                    "Paris\n1. [active current] Book the bus");
    for (const auto& [words, next] : {std::pair("What's next?", "Next: Book the train."),
             {"Back to the Paris trip", "Next: Book the bus."}}) {
        session.say("Let's go on with the trip");
        EXPECT_TRUE(session.calls.isEmpty());
        EXPECT_EQ(session.say(words), next);
    }
    session =
        Session("Garden party\n1. [active current] Invite\n\nThey worked on \"Garden\", last on "
                "2026-04-01.\n\nGarden\n1. [active current] Dig");
    EXPECT_EQ(session.say("Back to the garden"), "Next: Dig.");

    const QString other = "\n\nThey worked on \"Vienna trip\", last on 2026-04-01.\n\nVienna trip\n"
                          "1. [active current] Book the bus";
    const QString longer = QString(other).replace("Vienna trip", "Trip to Vienna with Ann");
    for (const QString& plan : {"Trip to Vienna" + QString("\n1. [active current] Pack") + other,
             "Vienna trip" + QString("\n1. [active current] Pack") + longer}) {
        session = Session(plan);
        EXPECT_EQ(session.say("Let's go on with the trip to Vienna"), "Next: Pack.")
            << qPrintable(plan);
    }
    for (const char* finished : {"Trip to Rome", "Trip to Vienna"}) {
        session = Session(finished + QString("\n1. [done] Book the train") + other);
        EXPECT_EQ(session.say("Let's go on with the trip"), "Next: Book the bus.") << finished;
    }
}

TEST(SuggestedWords, BeginNoSecondPlanWhereTheyNameTheOneAtWork)
{
    for (const QString title : {"Bathroom", "Renovate the bathroom"})
        for (const auto& [words, isNew] :
            {std::pair("Let's work on the bathroom", false), {"Back to the bathroom now", false},
                {"Let's work on the plan", false}, {"I want to work on my bathroom project", false},
                {"I'm here, let's work on the bathroom", false},
                {"Let's work on the bathroom again, what's next?", false},
                {"Let's work on a plan for the bathroom", true},
                {"Make a plan to work on the bathroom", true}, {"Let's work on a bathroom", true},
                {"Let's work on the kitchen", true}}) {
            Session session(title + "\n1. [active current] Measure");
            EXPECT_EQ(session.say(words) == "Next: Measure.", !isNew) << words;
            EXPECT_EQ(session.calls.join(','), isNew ? "draft_or_update_plan" : "") << words;
        }
    Session session("Bathroom\n1. [active current] Measure");
    session.say("A plan");
    session.say("I want to work on the bathroom");
    EXPECT_EQ(session.calls.join(','), "draft_or_update_plan");
}

TEST(SuggestedWords, TellWhoNoLongerNeedsAThingThatItsStepStays)
{
    const std::string stays = "All right, but the plan stays as it is.";
    for (const auto& [words, answer] :
        {std::pair("No, I don't need the red wine anymore, Tom has some",
             stays + " To change it, say \"Remove the step about red wine\"."),
            {"We no longer need the chairs", stays}, {"No", "All right."},
            {"I'm not done", "All right."}, {"I don't need a break", "All right."}}) {
        Session session("Party\n1. [active current] Buy red wine\n2. [pending] Cook");
        EXPECT_EQ(session.say(words), answer);
        EXPECT_EQ(Session().say(words), "All right.");
    }
}

TEST(SuggestedWords, TellWhoCorrectsThemThatEverythingStays)
{
    for (const char* words : {"No, I said Lisbon", "no the second one", "No, Lisbon",
             "Sorry, no, not that one", "No, I don't need the second one"}) {
        Session session("Trip\n1. [active current] Book the train");
        EXPECT_EQ(session.say(words), "All right, but everything stays as it is.") << words;
        EXPECT_TRUE(session.calls.isEmpty());
    }
    for (const char* words : {"No problem", "No, wait", "No, not yet", "No thanks"})
        EXPECT_EQ(Session().say(words), "All right.") << words;
}

TEST(SuggestedWords, AreSaidAgain)
{
    Session session("Trip\n1. [active current] Book the train");
    EXPECT_EQ(session.say("Say that again"), "All right.") << "nothing was said yet";
    session.say("What's next?");
    session.say("Wait a minute");
    for (const char* words : {"Say that again", "Could you say that again more slowly?",
             "I didn't catch that, can you repeat it?"})
        EXPECT_EQ(session.say(words), "Next: Book the train.") << words;
    session.say("A plan");
    EXPECT_EQ(session.say("Pardon?"), Wish::askingForGoal.toStdString());
}

TEST(SuggestedWords, UndoWhatWasDoneLast)
{
    const auto talk = [](std::initializer_list<const char*> words) {
        LiveModel model = modelAfter("added");
        QString answer;
        for (const char* each : words) answer = model.answer(each)->speech;
        return answer.section('.', 0, 0).toStdString();
    };
    EXPECT_EQ(talk({"What's next?", "Undo"}), "That stays as it is");
    EXPECT_EQ(talk({"Undo", "Undo"}), "That stays as it is");
    EXPECT_EQ(talk({"Done", "Thanks", "Undo"}), "I took that back");
    EXPECT_EQ(talk({"Done", "Undo", "Undo"}), "That stays as it is");
    EXPECT_EQ(talk({"Done", "Say that again", "Undo", "Undo"}), "That stays as it is");
    EXPECT_EQ(talk({"Done", "Undo", "Pardon?", "Done", "Undo"}), "I took that back");
    EXPECT_EQ(talk({"Done", "Done", "Undo", "Undo"}), "I took that back");
    EXPECT_EQ(talk({"Add a step: buy candles", "Undo"}), "That stays as it is") << "at work on it";
}

TEST(SuggestedWords, GoBackToThePlanBeforeAChecklistAndAChallenge)
{
    LiveModel model;
    model.prepare("Garden\n1. [active current] Dig\n2. [pending] Sow",
        {"update_live_todo_plan", "init_challenge"});
    model.answer("Show me the steps for a video");
    EXPECT_EQ(model.answer("Back to the garden")->speech, "Next: Dig.");
    const LiveTurn challenge = model.answer("Start a challenge to learn Spanish").value();
    for (int time = 0; time < 2; ++time) { // the second one is refused: it is under way
        model.speechAfter(challenge, {{{"result", "ok"}, {"challenge_id", "spanish"}}});
        EXPECT_EQ(model.answer("Back to the garden")->speech, "Next: Dig.");
    }
}

TEST(SuggestedWords, GoFromOnePlanToAnotherWhereThatIsNamed)
{
    Session session("Current plan:\nParty\n1. [active current] Invite\n2. [pending] Cook\n\n"
                    "The user has other plans, too.\n\nThey worked on \"Clear the weeds\", last on "
                    "2026-05-01.\n\nGarden\n1. [active current] Dig\n2. [pending] Sow\n\n"
                    "Active challenge progress:\nNone.");
    session.say("[quillfern delegated deep thinking result]\nPlan: Move\n1. Pack\n2. Drive");
    for (const auto& [words, next] :
        {std::pair("What's next?", "Next: Pack."), {"Let's go on with the party", "Next: Invite."},
            {"Done", "Well done. Next: Cook."}, {"Back to the garden", "Next: Dig."},
            {"What's next?", "Next: Dig."}, {"Let's continue with the party", "Next: Cook."},
            {"Let's go on with the move", "Next: Pack."},
            {"Let's go on with the plan for the party", "Next: Cook."},
            {"Back to the garden now", "Next: Dig."},
            {"I'm back, let's work on the party again today", "Next: Cook."}})
        EXPECT_EQ(session.say(words), next) << words;

    // The latest of two that are called the same
    session.say("[quillfern delegated deep thinking result]\nPlan: Garden\n1. Water");
    session.say("[quillfern delegated deep thinking result]\nPlan: Meal plan\n1. Shop");
    EXPECT_EQ(session.say("Back to the garden"), "Next: Water.");
    for (const char* words : {"Back to the plan", "Continue the plan", "Resume my plan"})
        EXPECT_THAT(session.say(words), Not(HasSubstr("Shop"))) << "a plan called Meal plan";
}

TEST(SuggestedWords, LeadFromTheQuestionForAGoalToAPlan)
{
    for (const char* question : {"A plan", "I want to choose my own project",
             "I'd like to start something new", "I'd like a plan for that too",
             "Let's sit down and make a plan for it", "What's next?", "done"})
        for (const auto& [answer, goal] :
            {std::pair("My thesis", "thesis"), {"It's a party for my mum", "a party for my mum"},
                {"Learning Spanish", "Spanish"}, {"build my personal website", "personal website"},
                {"I'd like to start a bakery", "bakery"}, {"Hmm", ""}, {"I don't know", ""},
                {"The soup is cold", ""}}) {
            Session session;
            EXPECT_THAT(session.say(question), HasSubstr(Wish::askingForGoal.toStdString()));
            session.say(answer);
            EXPECT_EQ(session.calls.join(','), *goal ? "draft_or_update_plan" : "") << answer;
        }
}

TEST(SuggestedWords, LeadFromTheQuestionForAChallengeToOne)
{
    for (const auto& [answer, call] :
        {std::pair("Learn Spanish", "init_challenge"), {"I want to lose weight", "init_challenge"},
            {"Make a plan for a blog", "draft_or_update_plan"}, {"Never mind", ""}}) {
        Session session;
        EXPECT_EQ(session.say("Start a challenge"), Wish::askingForChallenge.toStdString());
        session.say(answer);
        EXPECT_EQ(session.calls.join(','), call) << answer;
    }
}

// Of most answers only what was said before them tells what they mean.
TEST(Answers, DoWhatTheyMean)
{
    const auto answers = wordingsIn("answers");
    ASSERT_FALSE(answers.empty());
    for (const SaidWording& answer : answers) {
        const QString talk = answer.deed.section(' ', 0, 0), deed = answer.deed.section(' ', 1);
        const LiveTurn turn = modelAfter(talk).answer(answer.text).value();
        EXPECT_EQ(deedIn(turn).toStdString(), deed.toStdString())
            << qPrintable(talk + ": " + answer.text + " -> " + turn.speech);
    }
}

}
