#pragma once

#include "base/Failure.h"
#include "support/RunTask.h"
#include "support/ScriptedProvider.h"

#include <gtest/gtest.h>

// Writes down what it hears, an event a line.
class RecordingListener : public QuillfernLiveClientListener {
public:
    void onAudioData(const QByteArray& pcm16) override { note("audio " + pcm16); }
    void onInputTranscript(const QString& piece) override { note("user: " + piece); }
    void onOutputTranscript(const QString& piece) override { note("model: " + piece); }
    void onInterrupted() override { note("interrupted"); }
    void onError(const QuillfernLiveClientError& error) override
    {
        note("error: " + failureText(error));
    }
    void onAnswerFailed(const QString& reason) override { note("no answer: " + reason); }
    void onGoAway(std::optional<double> seconds) override
    {
        note("go away " + (seconds ? QString::number(*seconds) : "soon"));
    }
    void onSessionResumptionHandle(const QString& handle) override { note("handle " + handle); }
    Json onToolCall(const LiveToolRequest& request) override
    {
        return std::visit([this](const auto& asked) { return take(asked); }, request);
    }
    void onModelProgress(GeminiLiveModelProgressKind kind) override
    {
        note(kind == GeminiLiveModelProgressKind::ModelTurn ? "progress" : "searching");
    }
    void onModelTurnComplete() override { note("turn complete"); }
    void onModelTurnEmpty() override { note("empty"); }
    void onModelWorkGoesOn() override { note("goes on"); }
    void onUsageSnapshot(const GeminiLiveUsageSnapshot& snapshot) override
    {
        note("tokens " + QString::number(snapshot.totalTokenCount));
    }
    void onLatencyMetric(const QuillfernLiveLatencyMetric& metric) override
    {
        note(QString("%1 %2 ms %3")
                .arg(metric.metricName)
                .arg(metric.elapsedMilliseconds)
                .arg(metric.detail.value_or(QString()))
                .trimmed());
    }

    std::function<void(const QString&)> onEvent = [](const QString&) { };
    std::vector<std::string> takeEvents() { return std::exchange(events, {}); }
    std::vector<std::string> events;
    Json cardAnswer;

private:
    Json take(const LiveDirective& directive)
    {
        if (const auto* guide = std::get_if<GeminiQuillfernDirective>(&directive)) {
            note("guide " + guide->bodyText.value_or("hidden"));
            return cardAnswer;
        }
        if (const auto* todo = std::get_if<GeminiLiveTodoPlanDirective>(&directive))
            note("plan " + (todo->plan ? todo->plan->titleText : "hidden"));
        else if (const auto* chips =
                     std::get_if<GeminiLiveAdaptiveBarQuickActionsDirective>(&directive))
            note("actions " + QString::number(chips->actions.size()));
        return {};
    }
    Json take(const ChallengeMilestoneDirective& directive)
    {
        const auto* challenge = std::get_if<ChallengeRecord>(&directive);
        note(challenge ? "challenge " + challenge->title : "challenge progress");
        return {};
    }
    Json take(const GeminiLiveSessionContextSupplement&)
    {
        note("supplement");
        return {};
    }
    Json take(const GeminiLiveDeepScreenAnalysisRequest& request)
    {
        note("analyze " + request.questionText);
        return {{"result", "ok"}, {"status", "analysis_started"}};
    }
    Json take(const GeminiLiveDeepThinkingRequest& request)
    {
        note("think " + nameOf(request.intent) + " " + request.questionText);
        return {{"result", "ok"}, {"status", "thinking_started"}};
    }
    void note(const QString& event)
    {
        events.push_back(event.toStdString());
        onEvent(event);
    }
};

class ProviderTest : public testing::Test {
protected:
    // What connect() comes to.
    struct Connecting {
        std::string outcome;
        TaskSlot job;
    };

    std::unique_ptr<Connecting> startConnecting(std::optional<QString> handle = {})
    {
        auto connecting = std::make_unique<Connecting>();
        connecting->job.start(
            [this, handle, &outcome = connecting->outcome](std::stop_token stop) -> Task<> {
                try {
                    co_await client->connect(handle, stop);
                    outcome += "connected";
                } catch (const Cancelled&) {
                    outcome += "cancelled";
                } catch (const std::exception& error) {
                    outcome += failureText(error).toStdString();
                }
            });
        return connecting;
    }

    // Gives the client's first message.
    Json connect(QuillfernLiveProvider provider, QuillfernLiveClientSetup setup,
        std::optional<QString> handle = {})
    {
        client = peer.providers.makeClient(provider, std::move(setup));
        client->setListener(listener);
        const auto connecting = startConnecting(handle);
        EXPECT_TRUE(waitUntil([this] { return !peer.received.empty(); }));
        peer.confirmSetup();
        EXPECT_TRUE(waitUntil([&] { return !connecting->outcome.empty(); }));
        EXPECT_EQ(connecting->outcome, "connected");
        return std::exchange(peer.received, {}).front();
    }

    // What each setup of a connection asks for whose first ones are refused, and what came of it.
    std::vector<std::string> connectRefused(int refusals, const std::function<void()>& refuse,
        const std::function<std::string(const Json& setup)>& askedFor)
    {
        client->setListener(listener);
        const auto connecting = startConnecting();
        std::vector<std::string> asked;
        for (int refused = 0; connecting->outcome.empty(); ++refused) {
            if (!waitUntil([&] { return !peer.received.empty() || !connecting->outcome.empty(); }))
                break;
            if (peer.received.empty()) break;
            asked.push_back(askedFor(std::exchange(peer.received, {}).front()));
            if (refused < refusals)
                refuse();
            else
                peer.confirmSetup();
        }
        asked.push_back(connecting->outcome);
        return asked;
    }

    // Until both sides have read what the other has sent.
    void settle()
    {
        bool isThrough = false;
        const auto pong = QObject::connect(
            peer.sockets.back().get(), &QWebSocket::pong, [&isThrough] { isThrough = true; });
        peer.sockets.back()->ping();
        EXPECT_TRUE(waitUntil([&] { return isThrough; }));
        QObject::disconnect(pong);
    }

    // What the client has sent up to now.
    std::vector<Json> takeSent()
    {
        settle();
        return std::exchange(peer.received, {});
    }

    // Sends a message to the client, and gives what the listener hears of it.
    std::vector<std::string> hear(const Json& message)
    {
        listener.takeEvents();
        peer.say(message);
        settle();
        return listener.takeEvents();
    }

    ScriptedProvider peer;
    RecordingListener listener;
    std::unique_ptr<QuillfernLiveClient> client;
};
