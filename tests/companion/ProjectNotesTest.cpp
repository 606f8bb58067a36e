#include "WorkFixture.h"
#include "projects/ProjectContext.h"
#include "projects/ProjectTitles.h"

#include <gmock/gmock.h>

#include <random>
#include <ranges>

using testing::HasSubstr;

namespace {

constexpr auto noteTaking = ", remember that";

// What a project knows, at a service whose models do what they are told: the reader of screens puts
// what it is to remember in front of what stands there, and who sums up keeps what they read.
class ProjectNotesTest : public WorkFixture {
protected:
    ProjectNotesTest()
    {
        gate.answers["quillfern-api/context-turn"] = [](const Json& request) {
            GeminiContextTurnResult result{.screenAnalysisResult = {.answerText = "Very well."}};
            const QString words = textOf(request, "prompt");
            if (words.endsWith(noteTaking))
                result.contextPatch =
                    QuillfernWorkingContextPatch{.summaryText = words.section(noteTaking, 0, 0)
                            + ". " + textOf(request["working_context"], "summary_text")};
            return toJson(result);
        };
        gate.answers["quillfern-api/working-session-summary"] = [this](const Json&) {
            return toJson(summary);
        };
    }

    void write(const QString& words)
    {
        companion().askScreenQuestion(words);
        awaitAnswer(words);
    }
    void awaitAnswer(const QString& words)
    {
        ASSERT_TRUE(stage->runUntil([&] {
            const auto& entries = companion().memory().screenQuestions.entries();
            return !entries.empty() && entries.front().questionText == words;
        }));
        stage->run(1s);
    }
    void talk(const QStringList& lines)
    {
        for (const QString& line : lines) WorkFixture::talk(line);
    }
    void sumUp()
    {
        companion().session().endSessionWithSummary();
        stage->run(3s);
        ASSERT_TRUE(stage->runUntil(
            [&] { return stage->status() == GeminiLiveSessionStatus::Disconnected; }));
    }
    // Where a talk has ended with this summary
    QuillfernProjectSelection known(const QString& title, const QString& steps = {})
    {
        summary = {.blockers = {"No room yet"}, .nextSteps = {"Hire the band"}};
        const auto place = add(title, steps);
        resume(place);
        talk({"Thirty people come", "We want music", "And a cake"});
        sumUp();
        return place;
    }
    std::string told(const QuillfernProjectSelection& place)
    {
        return workingSummary(*stage->projects().project(place.projectID)).toStdString();
    }

    GeminiLiveSessionSummary summary;
};

TEST_F(ProjectNotesTest, OutliveALongTalkWithoutASummaryAndWhatIsTypedThen)
{
    const auto party = known("Party");
    write(QString("Tom brings drums") + noteTaking);
    resume(party);
    for (int line = 0; line < 20; ++line)
        talk({QString("About the garland number %1, which is to hang in the old tree").arg(line)});
    companion().stopSession();
    const QStringList notes{"The butcher gives 20 %", "Mia bakes", "The tent is blue"};
    for (const QString& note : notes) write(note + noteTaking);
    for (const QString& note : notes) EXPECT_THAT(told(party), HasSubstr(note.toStdString()));
    for (const char* note : {"Hire the band", "No room yet", "Tom brings drums", "number 19"})
        EXPECT_THAT(told(party), HasSubstr(note));
    EXPECT_EQ(QString::fromStdString(told(party)).count("number 19"), 1);
}

TEST_F(ProjectNotesTest, OutliveATalkThatOnlyTouchesThem)
{
    const auto party = known("Party", "Wine Cook");
    write(QString("Tom brings drums") + noteTaking);
    const struct {
        const char* name;
        std::function<void()> talk;
        bool isNoted = false;
    } talks[] = {
        {"a tick on the way",
            [&] {
                resume(add("Website", "Draft Publish"));
                talk({"Is it blue?", "And the menu?", "And the picture?", "The wine is there"});
                show("Party", "Wine* Cook");
            }},
        {"a greeting",
            [&] {
                resume(party);
                talk({"Hello", "Let us go on with the party"});
            },
            true},
    };
    for (const auto& each : talks) {
        SCOPED_TRACE(each.name);
        each.talk();
        summary = {.summaryText = "You talked.", .nextSteps = {"Publish the website"}};
        sumUp();
        for (const char* note : {"Hire the band", "No room yet", "Tom brings drums"})
            EXPECT_THAT(told(party), HasSubstr(note));
        EXPECT_EQ(told(party).find("Publish the website") != std::string::npos, each.isNoted);
    }
}

TEST_F(ProjectNotesTest, BeginWithWhatWasAgreedLastInAShortTalk)
{
    const auto party = known("Party");
    for (const char* step : {"Order the cake", "Pay the baker"}) {
        stage->run(24h);
        resume(party);
        talk({"The band is hired"});
        summary = {.decisions = {QString(step) + " ourselves"}, .nextSteps = {step}};
        gate.requests.clear();
        sumUp();
        for (const auto& request : gate.requests)
            EXPECT_FALSE(
                request.route.endsWith("session-summary") && request.body.contains("Hire the band"))
                << "who was told that would say it again";
    }
    EXPECT_THAT(told(party),
        testing::ContainsRegex("^As of.*Pay the baker.*Order the cake.*Hire the band"));
    EXPECT_THAT(told(party), Not(HasSubstr("Decided before"))) << "but in these summaries";
}

TEST_F(ProjectNotesTest, AreAllToldToWhoeverSumsUpALongTalk)
{
    const auto party = known("Party", "Wine Cook");
    resume(known("Website", "Draft Publish"));
    talk({"Is it blue?"});
    show("Party", "Wine Cook");
    talk({"Who sings?", "And who cooks?", "Thanks"});
    std::string asked;
    gate.answers["quillfern-api/working-session-summary"] = [&](const Json& request) {
        asked = textOf(request, "currentWorkflowMemoryText").toStdString();
        return toJson(summary);
    };
    summary = {.nextSteps = {"Ask Ann"}};
    sumUp();
    EXPECT_THAT(asked, AllOf(HasSubstr("Party: As of"), HasSubstr("Hire the band")));
    EXPECT_THAT(asked, Not(HasSubstr("Website: "))) << "which isn't summed up";
    EXPECT_THAT(told(party), Not(HasSubstr("Hire the band")));
}

TEST_F(ProjectNotesTest, HaveOneNoteOfThePlannersWhoReadTheLastOne)
{
    const auto party = known("Party", "Wine Cook");
    resume(party);
    const auto change = [&](const QString& question, const QString& background = {}) {
        havePlanned(Json{{"question", toJson(question)}, {"background", toJson(background)},
                        {"planAction", "modify"}},
            newPlan("Party", "Wine Cook"));
        letAnswerIn();
        stage->run(3s);
    };
    change("It is on Thursday. We sing");
    resume(known("Website", "Draft Publish"));
    change("It is blue");
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    startProgram();
    resume(party);
    change("It is on Friday. We dance");
    for (const char* note : {"Friday. We dance", "Hire the band", "No room yet"})
        EXPECT_THAT(told(party), HasSubstr(note));
    for (const char* note : {"Thursday", "We sing"}) EXPECT_THAT(told(party), Not(HasSubstr(note)));
    change("Ann comes", QString("We sing at nine. ").repeated(80));
    EXPECT_THAT(told(party), HasSubstr("Friday. We dance")) << "which this one wasn't told";

    talk({"Ann comes?"});
    summary = {.summaryText = "You asked: After Ann comes?"};
    sumUp();
    resume(party);
    change("Ann is ill");
    EXPECT_THAT(told(party),
        AllOf(HasSubstr("You asked: After Ann comes?"), Not(HasSubstr("After Ann comes —"))));
}

TEST_F(ProjectNotesTest, HaveAllThatWasSaidForWhoeverSumsUpNext)
{
    const auto party = add("Party", "Wine Cook");
    resume(party);
    talk({"At most three hundred euros"});
    for (int line = 0; line < 9; ++line) talk({QString("And the garland ").repeated(30)});
    companion().stopSession();
    EXPECT_LE(told(party).size(), 2000);
    runTask([&](std::stop_token stop) { return companion().finish(stop); });
    startProgram();
    resume(party);
    talk({"Hello"});
    sumUp();
    const auto asked = std::ranges::find(
        gate.requests, "quillfern-api/working-session-summary", &ServiceGate::Request::route);
    ASSERT_NE(asked, gate.requests.end());
    EXPECT_TRUE(asked->body.contains("three hundred euros"));
}

TEST_F(ProjectNotesTest, OfADeletedProjectAreNotKept)
{
    resume(add("Website", "Draft Publish"));
    const auto party = add("Party", "Wine Cook");
    talk({"Is it blue?", "Now the party"});
    show("Party", "Wine Cook");
    talk({"Back to the website"});
    show("Website", "Draft Publish");
    companion().projects().deleteProject(party.projectID);
    summary = {.nextSteps = {"Publish it"}};
    sumUp();
    for (const auto& message : stage->projects().messages())
        EXPECT_FALSE(message.id.isNull()) << message.text.toStdString();
}

TEST_F(ProjectNotesTest, OutliveAPlanThatIsDrawnUpThere)
{
    const auto party = known("Party");
    resume(party);
    havePlanned("Plan it", newPlan("Party", "Wine Cook"), PlanPurpose::New);
    letAnswerIn();
    EXPECT_TRUE(companion().memory().atWork.is(party.projectID));
    for (const char* note : {"Hire the band", "No room yet", "After Plan it"})
        EXPECT_THAT(told(party), HasSubstr(note));
}

TEST_F(ProjectNotesTest, OfWhatWasWantedFromTheBeginningOutliveAllDecisions)
{
    companion().planning().applyProjectPlanResult(
        ProjectPlanWorkingPlan{.planPatch = newPlan("Party", "Wine Cook")}, "A party",
        companion().memory().atWork.place(), {"No nuts, Tom is allergic"});
    const auto party = *companion().memory().atWork.selection();
    for (int number = 0; number < 3; ++number) {
        resume(party);
        talk({"What now?", "And then?", "Yes"});
        summary = {.decisions = {}};
        for (const char letter : {'a', 'b', 'c', 'd'})
            summary.decisions += QString::number(number) + QString(200, letter);
        sumUp();
        EXPECT_THAT(
            told(party), testing::StartsWith("Wanted from the beginning, unless changed since: "));
        EXPECT_THAT(told(party), HasSubstr("No nuts"));
    }
}

TEST_F(ProjectNotesTest, HaveWhatIsSaidOfAPlanOnTheWay)
{
    const auto party = known("Party", "Wine Cook");
    resume(add("Website", "Draft Publish"));
    talk({"Is it blue?", "The party: the butcher gives 20 %"});
    show("Party", "Wine Cook");
    talk({"Back to the website"});
    show("Website", "Draft Publish");
    talk({"And the menu?"});
    sumUp();
    stage->projects().selectProject(party.projectID, party.sessionID);
    for (int number = 0; number < 7; ++number) write("Question " + QString::number(number));
    EXPECT_THAT(told(party), HasSubstr("the butcher gives 20 %"));
}

TEST_F(ProjectNotesTest, OfANewPlanComeFromTheTalkInWhichItWasDrawnUp)
{
    const auto garden = known("Garden", "Dig Plant");
    resume(garden);
    talk({"Plan a trip to Norway"});
    havePlanned("A trip", newPlan("Norway", "Book Fly"), PlanPurpose::New);
    talk({"The beds are built"});
    letAnswerIn();
    const auto norway = *companion().memory().atWork.selection();
    ASSERT_EQ(titleAtWork(), "Norway");
    talk({"In June"});
    summary = {.nextSteps = {"Book a cabin"}};
    sumUp();
    EXPECT_THAT(told(norway), HasSubstr("Book a cabin"));
    for (const char* note : {"The beds are built", "Hire the band"})
        EXPECT_THAT(told(garden), HasSubstr(note));
}

TEST_F(ProjectNotesTest, BeginWithAPlanThatHasNoNameYet)
{
    for (const bool hasPlan : {true, false}) {
        resume(add(defaultProjectTitle()));
        if (hasPlan) show("", "Wine Cook");
        talk({"We are thirty"});
        companion().stopSession();
        const auto place = *companion().memory().atWork.selection();
        ASSERT_EQ(titleAtWork(), defaultProjectTitle());
        EXPECT_EQ(told(place).find("We are thirty") != std::string::npos, hasPlan);
    }
}

// Weeks of short and long talks, here and there, and of typed notes between them. Who sums up keeps
// all that they read, so only the next steps of a talk make room for those of the next one.
class RandomNotesTest : public ProjectNotesTest {
protected:
    RandomNotesTest()
    {
        gate.answers["quillfern-api/working-session-summary"] = [this](const Json& request) {
            const QString read = textOf(request, "fullSessionTranscriptText")
                + textOf(request, "currentWorkflowMemoryText");
            static const QRegularExpression thing("T\\d+");
            std::set<QString> things;
            for (const auto& match : thing.globalMatch(read)) things.insert(match.captured());
            QStringList decisions;
            for (const QString& each : things) {
                if (decisions.isEmpty() || decisions.last().size() > 200) decisions += QString();
                decisions.last() += each + ' ';
            }
            summary = {.summaryText = "You talked.",
                .decisions = decisions,
                .nextSteps = {m_next = newThing("N")}};
            return toJson(summary);
        };
    }
    void begin(unsigned seed)
    {
        m_random.seed(seed);
        companion().projects().deleteAllProjects();
        m_known.clear();
        m_askedOfPlanners.clear();
        m_count = 0;
        m_places.clear();
        for (const char* title : {"Party", "Website", "Garden"})
            m_places.push_back(add(title, QString("%1-begin %1-end").arg(title)));
    }
    void deed()
    {
        using Deed = void (RandomNotesTest::*)();
        static constexpr std::pair<const char*, Deed> deeds[] = {
            {"talkSomewhere", &RandomNotesTest::talkSomewhere},
            {"talkSomewhere", &RandomNotesTest::talkSomewhere},
            {"talkSomewhere", &RandomNotesTest::talkSomewhere}, {"note", &RandomNotesTest::note},
            {"note", &RandomNotesTest::note}};
        const auto& [name, act] = deeds[below(std::size(deeds))];
        SCOPED_TRACE(name);
        (this->*act)();
        for (const auto& [id, things] : m_known)
            for (const QString& thing : things)
                EXPECT_TRUE(isKnown(id, thing))
                    << thing.toStdString() << " in "
                    << testing::PrintToString(stage->projects().project(id)->context);
    }

private:
    std::size_t below(std::size_t count) { return m_random() % count; }
    QString newThing(const char* kind = "T") { return kind + QString::number(++m_count); }
    bool isKnown(QUuid id, const QString& thing)
    {
        const auto context = stage->projects().project(id)->context;
        return std::ranges::any_of(context | std::views::values, [&](const QString& value) {
            return value.contains(QRegularExpression(thing + "\\b"));
        });
    }
    // Something new about the project at work
    QString sentence()
    {
        const QString thing = newThing();
        m_known[companion().memory().atWork.project()->id].insert(thing);
        return "We have to think of " + thing;
    }

    void note() { write(sentence() + noteTaking); }
    void havePlanLookedAt()
    {
        const auto& plan = companion().memory().atWork.plan();
        // Each keeps what it was told of the last one.
        m_askedOfPlanners = (sentence() + ". " + m_askedOfPlanners).trimmed();
        havePlanned(m_askedOfPlanners, {.titleText = plan->titleText, .steps = plan->tasks},
            PlanPurpose::Change);
        letAnswerIn();
        stage->run(3s); // or the next one comes too soon
    }
    // Which comes in while somebody sums up
    void noteAtTheEnd()
    {
        const QString words = sentence() + noteTaking;
        gate.heldRoute = "";
        companion().askScreenQuestion(words);
        companion().session().endSessionWithSummary();
        stage->run(4s);
        ASSERT_TRUE(waitUntil([&] { return gate.heldReplies > 1; }));
        gate.release();
        awaitAnswer(words);
    }
    void talkSomewhere()
    {
        resume(m_places[below(3)]);
        std::map<QUuid, int> said;
        for (std::size_t visits = 1 + below(3); visits > 0; --visits) {
            const QUuid here = companion().memory().atWork.project()->id;
            for (std::size_t lines = below(5); lines > 0; --lines) {
                WorkFixture::talk(sentence());
                ++said[here];
                if (below(8) == 0) note();
                if (below(12) == 0) havePlanLookedAt();
            }
            if (visits == 1) break;
            const auto& next = m_places[below(3)];
            if (next.projectID == here) continue;
            const QString thing = newThing();
            m_known[next.projectID].insert(thing);
            const QString title = stage->projects().project(next.projectID)->title;
            WorkFixture::talk("Now the " + title + ": there is " + thing);
            ++said[here];
            show(title, QString("%1-begin %1-end").arg(title));
            ASSERT_TRUE(companion().memory().atWork.is(next.projectID));
        }
        switch (below(5)) {
        case 0:
            return companion().stopSession();
        case 1:
            gate.refusedRoutes["quillfern-api/working-session-summary"] = 500;
            sumUp();
            return gate.refusedRoutes.clear();
        case 2:
            noteAtTheEnd();
            [[fallthrough]];
        default:
            sumUp();
        }
        for (const auto& [id, count] : said) {
            if (count > 2) // they were told the former ones
                std::erase_if(
                    m_known[id], [](const QString& thing) { return thing.startsWith("N"); });
            if (isKnown(id, m_next)) m_known[id].insert(m_next);
        }
    }

    std::mt19937 m_random;
    int m_count = 0;
    QString m_next;
    QString m_askedOfPlanners;
    std::vector<QuillfernProjectSelection> m_places;
    std::map<QUuid, std::set<QString>> m_known;
};

TEST_F(RandomNotesTest, NothingIsLostThatWasNotLeftOut)
{
    const int sequences = std::max(3, qEnvironmentVariableIntValue("SEQUENCES"));
    const int first = qEnvironmentVariableIntValue("FIRST_SEQUENCE");
    for (int seed = first; seed < first + sequences && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        begin(unsigned(seed));
        for (int step = 0; step < 10 && !HasFailure(); ++step) {
            SCOPED_TRACE(step);
            deed();
        }
    }
}

}
