#include "SteppedNetwork.h"
#include "StorageFixture.h"
#include "projects/ProjectPlan.h"

#include <random>

using namespace std::chrono_literals;

namespace {

enum class Place { Laptop, Desktop };

// What a person expects to find in the end: the last thing that they did counts, wherever they did
// it. Of what is not named here, either outcome is right.
struct Expected {
    struct Project {
        Place madeAt;
        bool isKept = true;
        bool isCertain = true;
        std::optional<QString> plan;
        std::optional<std::pair<QString, Place>> title;
    };
    std::map<QUuid, Project> projects;
    std::map<QUuid, bool> conversations; // whether it is kept
    std::map<QUuid, bool> questions;
    std::set<QUuid> ofDesktop; // conversations that the laptop can't send once more
    std::map<QString, QString> facts;
    bool wasCleared = false; // which wins over all that is done elsewhere until it arrives

    Project& workOn(QUuid id, Place place)
    {
        Project& project = projects.at(id);
        // A project is stored whole, with the title that the computer knows.
        if (project.title && project.title->second != place) project.title = std::nullopt;
        if (project.isKept) return project;
        // The desktop finds what the laptop could not delete yet. The laptop may not have heard
        // that it is gone.
        if (place == Place::Laptop) project.isCertain = false;
        project.isKept = true;
        project.plan = std::nullopt;
        project.title = std::nullopt;
        return project;
    }
};

// Somebody who does anything at any time, at a laptop that several people use, whose network comes
// and goes and whose program ends at any time. On some days they also work at a desktop, which is
// always online. A seed always gives the same day.
class RandomWork {
public:
    RandomWork(ServiceGate& gate, unsigned seed)
        : m_gate(gate)
        , m_network(gate.serviceAddress())
        , m_random(seed)
        , m_hasDesktop(seed % 3 != 0)
        , m_people{QString("ada%1@example.org").arg(seed), QString("bob%1@example.org").arg(seed)}
        , m_person(m_people[0])
    {
        startLaptop(QDateTime(QDate(2080, 3, 5), QTime(9, 0)).toUTC());
        workAtDesktop([this] {
            addProject();
            addProject();
        });
        m_network.state = SteppedNetwork::State::Up;
        pass(5s);
        flow(below(30));
    }

    const QStringList& people() const { return m_people; }
    CompanionStage& laptop() { return *m_laptop; }

    void step()
    {
        using W = RandomWork;
        static constexpr Step steps[] = {&W::addProject, &W::say, &W::say, &W::say, &W::changePlan,
            &W::changePlan, &W::changePlan, &W::rename, &W::deleteProject, &W::openSession,
            &W::talk, &W::talk, &W::goOnTalking, &W::goOnTalking, &W::deleteConversation,
            &W::clearHistory, &W::ask, &W::ask, &W::deleteQuestion, &W::clearQuestions, &W::learn,
            &W::learn, &W::goOnWithChallenge, &W::goOnWithChallenge, &W::clearEverything,
            &W::changeNetwork, &W::changeNetwork, &W::refuseRoute, &W::refuseRoute, &W::wait,
            &W::wait, &W::wait, &W::wait, &W::visitDesktop, &W::visitDesktop, &W::visitDesktop,
            &W::comeBack, &W::comeBack, &W::changeUser, &W::restart};
        (this->*steps[below(std::size(steps))])();
        if (below(3)) flow(below(8));
    }

    // The person signs in, and all that waits arrives.
    void calmDown(const QString& person)
    {
        if (m_running) talk();
        if (person != m_person) changeUserTo(person);
        m_network.refusedRoute.clear();
        m_network.state = SteppedNetwork::State::Up;
        m_network.awaitQuiet(program(), m_random);
        if (m_hasDesktop) storage().start(); // nobody tells the laptop what was done elsewhere
        m_network.awaitQuiet(program(), m_random);
        for (const auto& session : memory().projects.sessions())
            storage().loadProjectMessagesIfNeeded(session.id);
        m_network.awaitQuiet(program(), m_random);
    }

    void checkExpectations()
    {
        const auto& store = memory().projects;
        for (const auto& [id, project] : expected().projects) {
            if (!project.isCertain) continue;
            const auto found = store.project(id);
            ASSERT_EQ(found.has_value(), project.isKept) << m_names[id].toStdString();
            if (!found) continue;
            if (project.title) EXPECT_EQ(found->title, project.title->first);
            QStringList steps;
            for (const auto& item : store.planItemsForProject(id)) steps += item.title;
            if (project.plan)
                EXPECT_EQ(steps.join(", ").toStdString(), project.plan->toStdString());
            EXPECT_EQ(steps.size(), 1) << "steps of two plans";
        }
        for (const auto& [id, isKept] : expected().conversations)
            EXPECT_EQ(std::ranges::count(
                          memory().sessionHistory.entries(), id, [](auto& e) { return e->id; }),
                isKept)
                << m_names[id].toStdString();
        for (const auto& [id, isKept] : expected().questions)
            EXPECT_EQ(std::ranges::count(
                          memory().screenQuestions.entries(), id, &ScreenQuestionHistoryEntry::id),
                isKept)
                << m_names[id].toStdString();
        std::map<QString, QString> facts;
        for (const auto& fact : memory().userProfile.snapshot().facts) facts[fact.id] = fact.value;
        EXPECT_EQ(facts, expected().facts);
    }

private:
    using Step = void (RandomWork::*)();

    std::size_t below(std::size_t count) { return m_random() % count; }
    // Ids are random, and so is the order of some lists.
    template <typename List, typename ID>
    std::optional<QUuid> anyOf(const List& list, ID idOf)
    {
        std::map<QString, QUuid> byName;
        for (const auto& each : list)
            byName[m_names.at(std::invoke(idOf, each))] = std::invoke(idOf, each);
        if (byName.empty()) return std::nullopt;
        return std::next(byName.begin(), std::ptrdiff_t(below(byName.size())))->second;
    }
    QString text() { return m_person + " " + QString::number(++m_count); }
    Place place() const { return m_desktop ? Place::Desktop : Place::Laptop; }
    CompanionStage& computer() { return m_desktop ? *m_desktop : *m_laptop; }
    QDateTime now() { return computer().clock.now(); }
    CompanionMemory& memory() { return computer().memory; }
    CompanionStorage& storage() { return computer().storage; }
    Expected& expected() { return m_expected[m_person]; }

    // Projects

    std::vector<QuillfernProjectPlanItem> planOf(const QString& step)
    {
        return {{.id = QUuid::createUuid(), .title = step, .createdAt = now(), .updatedAt = now()}};
    }
    std::optional<QuillfernProjectSelection> selectAnyProject()
    {
        const auto id = anyOf(memory().projects.projects(), &QuillfernProject::id);
        // One that was renamed after its deletion elsewhere has no session.
        const auto selection = id ? memory().projects.selectProject(*id) : std::nullopt;
        if (selection) expected().workOn(*id, place());
        return selection;
    }
    void addProject()
    {
        const QString title = text();
        const auto selection = memory().projects.addProject({.title = title}, now(), planOf(title));
        m_names[selection.projectID] = title;
        expected().projects[selection.projectID] = {
            .madeAt = place(), .plan = title, .title = {{title, place()}}};
        storage().syncProjectCreation(selection);
    }
    void sayIn(const QuillfernProjectSelection& selection)
    {
        const auto said = message(
            selection, text(), memory().projects.nextMessageSequence(selection.sessionID), now());
        memory().projects.addMessages({said});
        memory().projects.recordSessionActivity(selection.projectID, selection.sessionID, now());
        storage().syncProjectMessages(selection.projectID, selection.sessionID, {said});
    }
    void say()
    {
        if (const auto selection = selectAnyProject()) sayIn(*selection);
    }
    void changePlan()
    {
        const auto selection = selectAnyProject();
        if (!selection) return;
        const QUuid id = selection->projectID;
        const QString step = *(expected().projects.at(id).plan = text());
        const auto plan = replacePlanItems(memory().projects, planOf(step), id, now());
        sayIn(*selection);
        storage().startProjectPlanSync(id, plan);
    }
    void rename()
    {
        const auto selection = selectAnyProject();
        if (!selection) return;
        const QString title = text();
        expected().projects.at(selection->projectID).title = {title, place()};
        storage().syncProject(*memory().projects.renameProject(selection->projectID, title, now()));
    }
    void deleteProject()
    {
        const auto id = anyOf(memory().projects.projects(), &QuillfernProject::id);
        if (!id) return;
        auto& project = expected().projects.at(*id);
        project.isKept = false;
        // The laptop may never have heard that its project was stored, and make it again.
        if (place() == Place::Desktop && project.madeAt == Place::Laptop) project.isCertain = false;
        memory().projects.removeProject(*id);
        storage().syncProjectDeletion(*id);
    }
    void openSession()
    {
        const auto selection = selectAnyProject();
        if (!selection) return;
        storage().syncProject(*memory().projects.project(selection->projectID));
        storage().loadProjectMessagesIfNeeded(selection->sessionID);
    }

    // Histories

    GeminiLiveSessionHistoryEntry newConversation()
    {
        const auto entry = conversation(text(), now());
        m_names[entry.id] = entry.transcriptEntries[0].text;
        return entry;
    }
    void keep(const GeminiLiveSessionHistoryEntry& entry)
    {
        memory().sessionHistory.add(entry);
        expected().conversations[entry.id] = true;
        if (place() == Place::Desktop) expected().ofDesktop.insert(entry.id);
        storage().syncSessionHistory(entry);
    }
    void talk()
    {
        if (place() == Place::Desktop || !m_running) return keep(newConversation());
        m_running->endedAt = now();
        keep(*std::exchange(m_running, std::nullopt));
        saveDraft();
    }
    // A talk that is not over yet
    void goOnTalking()
    {
        if (!m_running) m_running = newConversation();
        auto& lines = m_running->transcriptEntries;
        lines.insert(lines.begin() + std::ptrdiff_t(below(lines.size() + 1)), {.text = text()});
        saveDraft();
    }
    void saveDraft()
    {
        if (place() == Place::Desktop) return;
        storage().replaceDraft([this] {
            if (m_running) storage().syncSessionHistory(*m_running);
        });
    }
    void expectGone(QUuid conversation)
    {
        if (place() == Place::Laptop || expected().ofDesktop.contains(conversation))
            expected().conversations[conversation] = false;
        else
            expected().conversations.erase(conversation);
    }
    void deleteConversation()
    {
        const auto id = anyOf(memory().sessionHistory.entries(), [](auto& e) { return e->id; });
        if (!id) return;
        memory().sessionHistory.remove(*id);
        expectGone(*id);
        storage().syncSessionHistoryDeletion(*id);
    }
    void clearHistory()
    {
        for (const auto& entry : memory().sessionHistory.entries()) expectGone(entry->id);
        if (place() == Place::Laptop)
            for (auto& [id, isKept] : expected().conversations) isKept = false;
        memory().sessionHistory.clear();
        storage().syncSessionHistoryClearing();
        saveDraft();
    }
    void ask()
    {
        const auto asked = question(text(), now());
        m_names[asked.id] = asked.questionText;
        memory().screenQuestions.add(asked);
        expected().questions[asked.id] = true;
        storage().syncScreenQuestionHistory(asked);
    }
    void deleteQuestion()
    {
        const auto id = anyOf(memory().screenQuestions.entries(), &ScreenQuestionHistoryEntry::id);
        if (!id) return;
        memory().screenQuestions.remove(*id);
        expected().questions[*id] = false;
        storage().syncScreenQuestionDeletions({*id});
    }
    void clearQuestions()
    {
        memory().screenQuestions.clear();
        for (auto& [id, isKept] : expected().questions) isKept = false;
        storage().syncScreenQuestionHistoryClearing();
    }

    // The rest of the data

    void learn()
    {
        if (place() == Place::Laptop) pass(1s); // facts are dated in whole seconds
        memory().workingContext.applyTurn(text(), text());
        const QString id = "fact-" + QString::number(below(5));
        memory().userProfile.mergeFacts({{.id = id,
            .key = "Fact",
            .value = expected().facts[id] = text(),
            .updatedAt = now()}});
    }
    void goOnWithChallenge()
    {
        QStringList ids;
        for (const auto& each : memory().challenges.allChallenges()) ids += each.challengeID;
        ids.sort();
        if (ids.size() < 3) {
            memory().challenges.startChallenge(ChallengeRecord::starting(text(), text(), 30,
                {{.milestoneNumber = 1, .title = "First", .dayStart = 1, .dayEnd = 30}}, now()));
        } else {
            const QString id = ids[qsizetype(below(ids.size()))];
            below(2) ? memory().challenges.pause(id) : memory().challenges.resume(id);
        }
    }
    void clearEverything()
    {
        if (below(5)) return;
        m_laptop->workflowMemory.clear();
        storage().clearAllUserData();
        for (auto& [id, project] : expected().projects) project.isKept = false;
        for (auto& [id, isKept] : expected().conversations) isKept = false;
        for (auto& [id, isKept] : expected().questions) isKept = false;
        expected().facts.clear();
        expected().wasCleared = true;
        saveDraft();
    }

    // The desktop

    void visitDesktop()
    {
        using W = RandomWork;
        static constexpr Step steps[] = {&W::addProject, &W::say, &W::changePlan, &W::changePlan,
            &W::rename, &W::deleteProject, &W::talk, &W::talk, &W::deleteConversation,
            &W::clearHistory, &W::ask, &W::learn, &W::goOnWithChallenge};
        if (!expected().wasCleared)
            workAtDesktop([this] {
                for (int count = 0; count < 4; ++count) (this->*steps[below(std::size(steps))])();
            });
    }
    void workAtDesktop(const std::function<void()>& work)
    {
        if (!m_hasDesktop) return;
        // The way there takes a while, which no request of the laptop outlasts.
        const auto state = std::exchange(m_network.state, SteppedNetwork::State::Down);
        pass(10s);
        m_network.flow(program(), m_random);
        m_network.state = state;

        m_desktop = std::make_unique<CompanionStage>(m_gate.serviceAddress());
        m_desktop->advanceTo(m_laptop->clock.now());
        m_desktop->signIn(m_gate.signIn(m_person));
        EXPECT_TRUE(m_desktop->waitUntilLoaded());
        work();
        m_desktop->finish();
        m_desktop = nullptr;
        pass(1s);
    }

    // The laptop's network and program

    SteppedNetwork::Program program()
    {
        return {m_laptop->http, m_laptop->clock, m_laptop->storage};
    }
    void flow(std::size_t moves) { m_network.flow(program(), m_random, moves); }
    void pass(std::chrono::seconds time)
    {
        m_network.settle(program());
        m_laptop->clock.advance(time);
        m_network.settle(program());
    }
    void wait()
    {
        pass(std::chrono::seconds(below(20)));
        flow(below(60));
    }
    void comeBack()
    {
        pass(6min);
        storage().refresh();
    }
    void changeNetwork()
    {
        using enum SteppedNetwork::State;
        static constexpr SteppedNetwork::State states[] = {
            Up, Up, Up, Down, LosesReplies, ShowsPage};
        m_network.state = states[below(std::size(states))];
    }
    // The service has trouble with one thing, and takes the others.
    void refuseRoute()
    {
        static const QString routes[] = {"projects/create", "projects/list", "projects/delete",
            "projects/update", "project-plan/update", "project-messages/append",
            "session-history/sync", "session-history/list", "session-history/delete",
            "screen-question-history/sync", "working-context/sync", "user-profile/load",
            "challenge/sync"};
        m_network.refusedRoute = below(3) ? routes[below(std::size(routes))] : QString();
    }
    void startLaptop(const QDateTime& time)
    {
        m_laptop = std::make_unique<CompanionStage>(
            m_network.address(), m_folder.filePath("unsent.sqlite"));
        m_laptop->advanceTo(time);
        m_laptop->signIn(m_gate.signIn(m_person));
    }
    void restart()
    {
        if (m_running) expected().conversations[m_running->id] = true;
        m_running = std::nullopt;
        const QDateTime end = now();
        m_laptop = nullptr;
        m_network.awaitHangUp();
        startLaptop(end);
    }
    void changeUser() { changeUserTo(m_people[qsizetype(below(2))]); }
    void changeUserTo(const QString& person)
    {
        if (m_running) talk();
        m_laptop->signOut();
        m_network.settle(program());
        m_person = person;
        m_laptop->signIn(m_gate.signIn(m_person));
    }

    ServiceGate& m_gate;
    SteppedNetwork m_network;
    std::mt19937 m_random;
    const bool m_hasDesktop;
    const QStringList m_people;
    QString m_person;
    int m_count = 0;
    std::map<QUuid, QString> m_names;
    std::optional<GeminiLiveSessionHistoryEntry> m_running;
    std::map<QString, Expected> m_expected;
    // In memory where that can be: each step waits for the disk.
    const QTemporaryDir m_folder{QFileInfo("/dev/shm").isWritable() ? "/dev/shm/quillfern-" : ""};
    std::unique_ptr<CompanionStage> m_laptop;
    std::unique_ptr<CompanionStage> m_desktop; // while the person is there
};

using RandomWorkTest = StorageTest;

}

// QUILLFERN_RANDOM_RUNS asks for another number of days, QUILLFERN_RANDOM_SEED for the first one.
TEST_F(RandomWorkTest, WhenAllIsQuietTheServiceHoldsWhatWasDoneLast)
{
    const int runs = qEnvironmentVariableIntValue("QUILLFERN_RANDOM_RUNS");
    const int first = qEnvironmentVariableIntValue("QUILLFERN_RANDOM_SEED");
    for (int seed = first; seed < first + (runs ? runs : first ? 1 : 18); ++seed) {
        SCOPED_TRACE(seed);
        RandomWork work(gate, unsigned(seed));
        for (int step = 0; step < 60; ++step) work.step();
        for (const QString& person : work.people()) {
            work.calmDown(person);
            const Shown all = stored(person, work.laptop().clock.now());
            EXPECT_EQ(difference(all, shownBy(work.laptop())), "");
            work.checkExpectations();
            for (const auto& [kind, records] : all)
                for (const auto& record : records)
                    for (const QString& other : work.people())
                        EXPECT_TRUE(
                            other == person || !QString::fromStdString(record).contains(other))
                            << person.toStdString() << " has " << record;
        }
        if (HasFailure()) break;
    }
}
