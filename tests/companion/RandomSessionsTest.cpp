#include "SteppedNetwork.h"
#include "StorageFixture.h"
#include "backend/GeminiContextTurnClient.h"
#include "support/LiveCompanionStage.h"

#include <random>

using namespace std::chrono_literals;

namespace {

// Somebody who clicks anything at any time, while the model and the network do what they like. A
// seed always gives the same day.
class RandomSessions {
public:
    RandomSessions(ServiceGate& gate, unsigned seed)
        : m_gate(gate)
        , m_network(gate.serviceAddress())
        , m_random(seed)
        , m_people{QString("ada%1@example.org").arg(seed), QString("bob%1@example.org").arg(seed)}
        , m_stage(gate.signIn(m_people[0]), m_network.address())
    {
        // Reading a screen takes the service most of a second.
        m_network.answeredRoutes["quillfern-api/context-turn"] =
            ServiceReply::json(toJson(GeminiContextTurnResult{
                .screenAnalysisResult = {.answerText = "Blank", .detailText = "A blank page."}}));
        m_network.settle(program());
        m_stage.run(std::chrono::milliseconds(1000 - m_stage.clock.now().time().msec()));
    }

    const QString& person() const { return m_people[m_person]; }
    Shown shown() const
    {
        return shownBy(m_stage.companion->memory(),
            m_stage.companion->session().state().workflowMemoryEntries());
    }

    void step()
    {
        static constexpr void (RandomSessions::* steps[])() = {&RandomSessions::startOrStop,
            &RandomSessions::startOrStop, &RandomSessions::startOrStop, &RandomSessions::sumUp,
            &RandomSessions::talk, &RandomSessions::talk, &RandomSessions::talk,
            &RandomSessions::loseConnection, &RandomSessions::ask, &RandomSessions::ask,
            &RandomSessions::haveScreenRead, &RandomSessions::think, &RandomSessions::showPlan,
            &RandomSessions::changeProject, &RandomSessions::changeNetwork,
            &RandomSessions::changeNetwork, &RandomSessions::changeUser, &RandomSessions::wait,
            &RandomSessions::wait, &RandomSessions::wait};
        (this->*steps[below(std::size(steps))])();
        m_network.flow(program(), m_random, below(6));
        EXPECT_LE(m_stage.openClients, 1);
    }

    // Ends the session, and lets everything arrive.
    void calmDown()
    {
        companion().stopSession();
        EXPECT_EQ(m_stage.status(), GeminiLiveSessionStatus::Disconnected);
        m_network.state = SteppedNetwork::State::Up;
        m_network.awaitQuiet(program(), m_random);
        for (const auto& session : m_stage.projects().sessions())
            companion().storage().loadProjectMessagesIfNeeded(session.id);
        m_network.awaitQuiet(program(), m_random);
        companion().stop();
        m_network.awaitQuiet(program(), m_random);
        EXPECT_FALSE(m_stage.shown().position.isVisible);
        EXPECT_FALSE(m_stage.shown().content.deepThinkingProgress);
        EXPECT_EQ(m_stage.openClients, 0);
    }

private:
    std::size_t below(std::size_t count) { return m_random() % count; }
    QString text() { return person() + " " + QString::number(++m_count); }
    CompanionManager& companion() { return *m_stage.companion; }
    bool isConnected() const { return m_stage.companion->session().state().isConnected(); }

    SteppedNetwork::Program program()
    {
        return {m_stage.http, m_stage.clock, companion().storage()};
    }

    void startOrStop()
    {
        switch (below(4)) {
        case 0:
            return companion().startLiveMode();
        case 1:
            return companion().startQuickLiveMode();
        case 2:
            return companion().stopSession();
        default:
            return resume();
        }
    }
    void resume()
    {
        const auto projects = m_stage.projects().projects();
        if (projects.empty()) return;
        const auto place = m_stage.projects().selectProject(projects[below(projects.size())].id);
        if (place) companion().liveMode().startLiveMode(LiveMode::WhenRunning::Restart, place);
    }
    void sumUp() { companion().bar().summarizeAndEndLiveSession(); }
    void talk()
    {
        if (!isConnected()) return;
        m_stage.model().onInterrupted(); // the last answer
        m_stage.model().onInputTranscript(text());
        m_stage.model().onOutputTranscript("Very well.");
        m_stage.model().onModelTurnComplete();
    }
    void loseConnection()
    {
        if (isConnected()) m_stage.model().onError(QuillfernLiveClientError("lost"));
    }
    void ask()
    {
        if (below(4)) return companion().askScreenQuestion(text());
        companion().startScreenQuestionThread();
    }
    void haveScreenRead()
    {
        if (!isConnected()) return;
        m_stage.screen.listener->onJPEGFrame(m_stage.picture);
        m_stage.model().onToolCall(
            GeminiLiveDeepScreenAnalysisRequest{.id = QUuid::createUuid(), .questionText = text()});
    }
    void think()
    {
        if (isConnected())
            m_stage.model().onToolCall(GeminiLiveDeepThinkingRequest{.id = QUuid::createUuid(),
                .questionText = text(),
                .intent = below(2) ? GeminiLiveDeepThinkingIntent::Plan
                                   : GeminiLiveDeepThinkingIntent::Answer});
    }
    void showPlan()
    {
        if (!isConnected()) return;
        const GeminiLiveTodoPlan plan{
            .titleText = text(), .tasks = {{.id = "1", .labelText = text()}}};
        m_stage.model().onToolCall(GeminiLiveTodoPlanDirective{.plan = plan});
    }
    void changeProject()
    {
        const auto projects = m_stage.projects().projects();
        if (projects.empty()) return;
        const QUuid id = projects[below(projects.size())].id;
        if (below(2))
            m_stage.projects().selectProject(id);
        else
            companion().projects().deleteProject(id);
    }
    void changeNetwork()
    {
        using enum SteppedNetwork::State;
        static constexpr SteppedNetwork::State states[] = {Up, Up, Down, LosesReplies};
        m_network.state = states[below(4)];
    }
    void changeUser()
    {
        // Nothing more is sent for who signs out without a network.
        if (m_network.state != SteppedNetwork::State::Up) return;
        companion().signOut();
        m_network.flow(program(), m_random);
        m_person = 1 - m_person;
        m_stage.signIn(m_gate.signIn(person()));
    }
    void wait()
    {
        m_network.flow(program(), m_random, below(30));
        m_stage.run(std::chrono::milliseconds(below(8000)));
    }

    ServiceGate& m_gate;
    SteppedNetwork m_network;
    std::mt19937 m_random;
    const QStringList m_people;
    int m_person = 0;
    int m_count = 0;
    LiveCompanionStage m_stage;
};

using RandomSessionsTest = StorageTest;

TEST_F(RandomSessionsTest, WhatIsShownInTheEndIsStored)
{
    const int sequences = qEnvironmentVariableIntValue("SEQUENCES");
    const unsigned first = qEnvironmentVariableIntValue("FIRST_SEQUENCE");
    for (unsigned seed = first; seed < first + (sequences ? sequences : 8); ++seed) {
        SCOPED_TRACE(seed);
        RandomSessions sessions(gate, seed);
        for (int step = 0; step < 60; ++step) sessions.step();
        sessions.calmDown();
        EXPECT_EQ(difference(stored(sessions.person()), sessions.shown()), "");
        if (HasFailure()) break;
    }
}

}
