#include "StorageFixture.h"

#include <random>

using namespace std::chrono_literals;

namespace {

// Somebody who does anything at any time, at a computer that several people use, whose network
// comes and goes and whose program ends at any time.
class RandomWork {
public:
    RandomWork(ServiceGate& gate, unsigned seed)
        : m_gate(gate)
        , m_random(seed)
        , m_people{QString("ada%1@example.org").arg(seed), QString("bob%1@example.org").arg(seed)}
    {
        signIn();
    }

    const QStringList& people() const { return m_people; }
    const QString& person() const { return m_person; }
    CompanionStage& computer() { return *m_computer; }
    // What was said and not deleted
    const std::set<QUuid>& conversations() { return m_conversations[m_person]; }

    void step()
    {
        static constexpr void (RandomWork::* steps[])() = {&RandomWork::addProject,
            &RandomWork::addProject, &RandomWork::say, &RandomWork::say, &RandomWork::say,
            &RandomWork::deleteProject, &RandomWork::talk, &RandomWork::talk,
            &RandomWork::goOnTalking, &RandomWork::goOnTalking, &RandomWork::deleteConversation,
            &RandomWork::ask, &RandomWork::ask, &RandomWork::deleteQuestion, &RandomWork::learn,
            &RandomWork::learn, &RandomWork::goOnWithChallenge, &RandomWork::goOnWithChallenge,
            &RandomWork::clearHistory, &RandomWork::clearEverything, &RandomWork::changeNetwork,
            &RandomWork::changeNetwork, &RandomWork::refuseRoute, &RandomWork::refuseRoute,
            &RandomWork::holdReplies, &RandomWork::holdReplies, &RandomWork::wait,
            &RandomWork::wait, &RandomWork::wait, &RandomWork::wait, &RandomWork::openSession,
            &RandomWork::changeUser, &RandomWork::restart};
        (this->*steps[below(std::size(steps))])();
    }

    void calmDown()
    {
        if (m_running) talk();
        m_gate.refusedRoutes.clear();
        m_gate.network = ServiceGate::Network::Up;
        m_gate.release();
        ASSERT_TRUE(waitUntil([this] {
            if (m_gate.openRequests == 0) m_computer->clock.advance(5s);
            if (m_computer->storage.bootstrap().isLoading()) return false;
            try {
                m_computer->loadAllMessages();
                return true;
            } catch (const std::exception&) {
                return false; // the projects wait for the network still
            }
        }));
        m_computer->finish();
    }

private:
    std::size_t below(std::size_t count) { return m_random() % count; }
    template <typename List>
    const auto& anyOf(const List& list)
    {
        return list[below(list.size())];
    }
    QString text() { return m_person + " " + QString::number(++m_count); }
    QDateTime now() const { return m_computer->clock.now(); }
    CompanionMemory& memory() { return m_computer->memory; }
    CompanionStorage& storage() { return m_computer->storage; }

    void addProject()
    {
        const auto selection = memory().projects.addProject({.title = text()}, now());
        storage().syncProjectCreation(selection);
    }
    void say()
    {
        const auto selection = memory().projects.ensureActiveSelection(text(), {}, now());
        const auto said = message(
            selection, text(), memory().projects.nextMessageSequence(selection.sessionID), now());
        memory().projects.addMessages({said});
        storage().syncProjectMessages(selection.projectID, selection.sessionID, {said});
    }
    void deleteProject()
    {
        if (memory().projects.projects().empty()) return;
        const QUuid id = anyOf(memory().projects.projects()).id;
        memory().projects.removeProject(id);
        storage().syncProjectDeletion(id);
    }
    void openSession()
    {
        if (memory().projects.sessions().empty()) return;
        const auto session = anyOf(memory().projects.sessions());
        memory().projects.selectProject(session.projectID, session.id);
        storage().syncProject(*memory().projects.project(session.projectID));
        storage().loadProjectMessagesIfNeeded(session.id);
    }
    void talk()
    {
        const auto entry = m_running.value_or(conversation(text(), now()));
        m_running = std::nullopt;
        memory().sessionHistory.add(entry);
        m_conversations[m_person].insert(entry.id);
        storage().syncSessionHistory(entry);
        saveDraft();
    }
    // A talk that is not over yet
    void goOnTalking()
    {
        if (!m_running) m_running = conversation(text(), now());
        m_running->transcriptEntries[0].text += " and so on";
        saveDraft();
    }
    void saveDraft()
    {
        storage().replaceDraft([this] {
            if (m_running) storage().syncSessionHistory(*m_running);
        });
    }
    void deleteConversation()
    {
        if (memory().sessionHistory.entries().empty()) return;
        const QUuid id = anyOf(memory().sessionHistory.entries())->id;
        memory().sessionHistory.remove(id);
        m_conversations[m_person].erase(id);
        storage().syncSessionHistoryDeletion(id);
    }
    void clearHistory()
    {
        memory().sessionHistory.clear();
        m_conversations[m_person].clear();
        storage().syncSessionHistoryClearing();
        saveDraft();
    }
    void ask()
    {
        const auto asked = question(text(), now());
        memory().screenQuestions.add(asked);
        storage().syncScreenQuestionHistory(asked);
    }
    void deleteQuestion()
    {
        if (memory().screenQuestions.entries().empty()) return;
        const QUuid id = anyOf(memory().screenQuestions.entries()).id;
        memory().screenQuestions.remove(id);
        storage().syncScreenQuestionDeletions({id});
    }
    void learn()
    {
        memory().workingContext.applyTurn(text(), text());
        memory().userProfile.mergeFacts({{.id = "fact-" + QString::number(below(5)),
            .key = "Fact",
            .value = text(),
            .updatedAt = now()}});
    }
    void goOnWithChallenge()
    {
        const auto& challenges = memory().challenges.allChallenges();
        if (challenges.size() < 3) {
            memory().challenges.startChallenge(ChallengeRecord::starting(text(), text(), 30,
                {{.milestoneNumber = 1, .title = "First", .dayStart = 1, .dayEnd = 30}}, now()));
        } else {
            const QString id = anyOf(challenges).challengeID;
            below(2) ? memory().challenges.pause(id) : memory().challenges.resume(id);
        }
    }
    void clearEverything()
    {
        if (below(3)) return;
        m_computer->workflowMemory.clear();
        storage().clearAllUserData();
        m_conversations[m_person].clear();
        saveDraft();
    }

    void changeNetwork()
    {
        using enum ServiceGate::Network;
        static constexpr ServiceGate::Network states[] = {Up, Up, Down, LosesReplies};
        m_gate.network = states[below(4)];
    }
    // The service has trouble with one thing, and takes the others.
    void refuseRoute()
    {
        static const QString routes[] = {"projects/create", "projects/list", "projects/delete",
            "project-messages/append", "session-history/sync", "session-history/list",
            "session-history/delete", "screen-question-history/sync", "working-context/sync",
            "user-profile/load", "challenge/sync"};
        m_gate.refusedRoutes.clear();
        if (below(3)) m_gate.refusedRoutes[routes[below(std::size(routes))]] = 500;
    }
    void holdReplies()
    {
        if (m_gate.heldRoute)
            m_gate.release();
        else
            m_gate.heldRoute = "";
    }
    void wait()
    {
        m_computer->clock.advance(std::chrono::seconds(below(20)));
        for (std::size_t turns = below(60); turns > 0; --turns) QCoreApplication::processEvents();
    }

    void signIn()
    {
        m_person = anyOf(m_people);
        m_computer->signIn(m_gate.signIn(m_person));
    }
    void restart()
    {
        if (m_running) m_conversations[m_person].insert(m_running->id);
        m_running = std::nullopt;
        const QDateTime end = now();
        m_computer = nullptr;
        m_computer = makeComputer();
        m_computer->advanceTo(end);
        m_computer->signIn(m_gate.signIn(m_person));
    }
    std::unique_ptr<CompanionStage> makeComputer()
    {
        return std::make_unique<CompanionStage>(
            m_gate.address(), m_folder.filePath("unsent.sqlite"));
    }
    void changeUser()
    {
        if (m_running) talk();
        m_computer->signOut();
        signIn();
    }

    ServiceGate& m_gate;
    std::mt19937 m_random;
    const QStringList m_people;
    QString m_person;
    int m_count = 0;
    std::optional<GeminiLiveSessionHistoryEntry> m_running;
    std::map<QString, std::set<QUuid>> m_conversations;
    const QTemporaryDir m_folder;
    std::unique_ptr<CompanionStage> m_computer = makeComputer();
};

using RandomWorkTest = StorageTest;

}

// QUILLFERN_RANDOM_RUNS asks for more than the usual few, QUILLFERN_RANDOM_SEED for a certain one.
TEST_F(RandomWorkTest, WhenAllIsQuietTheServiceHoldsWhatTheProgramShows)
{
    const int runs = std::max(1, qEnvironmentVariableIntValue("QUILLFERN_RANDOM_RUNS"));
    const int first = qEnvironmentVariableIntValue("QUILLFERN_RANDOM_SEED");
    for (int seed = first; seed < first + std::max(runs, first ? 1 : 30); ++seed) {
        SCOPED_TRACE(seed);
        RandomWork work(gate, unsigned(seed));
        for (int step = 0; step < 60; ++step) work.step();
        ASSERT_NO_FATAL_FAILURE(work.calmDown());
        ASSERT_EQ(difference(
                      stored(work.person(), work.computer().clock.now()), shownBy(work.computer())),
            "");
        for (const QUuid& id : work.conversations())
            ASSERT_TRUE(std::ranges::count(work.computer().memory.sessionHistory.entries(), id,
                [](auto& e) { return e->id; }));
        for (const QString& person : work.people())
            for (const auto& [kind, records] : stored(person))
                for (const auto& record : records)
                    for (const QString& other : work.people())
                        ASSERT_TRUE(
                            other == person || !QString::fromStdString(record).contains(other))
                            << person.toStdString() << " has " << record;
    }
}
