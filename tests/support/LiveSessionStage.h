#pragma once

#include "support/LiveSessionFakes.h"

// A live session among stand-ins, at a time that stands still.
struct LiveSessionStage {
    explicit LiveSessionStage(const char* listeningMode = "handsFree")
    {
        settings.set("geminiLiveListeningMode", listeningMode);
        session = std::make_unique<LiveSessionManager>(
            LiveSessionManager::Services{
                .makeClient =
                    [this](QuillfernLiveProvider, QuillfernLiveClientSetup setup) {
                        auto client =
                            std::make_unique<FakeLiveClient>(std::move(setup), openClients);
                        this->client = client.get();
                        clientCount++;
                        if (confirmsAtOnce) client->confirmation.resolve(true);
                        return client;
                    },
                .summarize =
                    [this](WorkingSessionSummaryRequest request, std::stop_token stop) {
                        summaryRequest = std::move(request);
                        return canonicalSummary.result(stop);
                    },
                .challenges = challenges,
                .clientContext = clientContext,
                .settings = settings,
                .clock = clock},
            LiveSessionInputs{.microphone = microphone,
                .playback = playback,
                .screen = screen,
                .sounds = sounds,
                .currentApplicationContextText =
                    [](const auto&) { return "Foreground app: Editor"; },
                .screenVisibilityNote = [] { return std::nullopt; },
                .preferredLanguages = [] { return QStringList{"en-GB"}; }},
            display, companion);
    }

    // Observers of the session and its companion hear of events only in here.
    void run(std::chrono::milliseconds time = {}) { clock.advance(time); }
    GeminiLiveSessionStatus status() const { return session->state().status(); }
    GeminiLiveInteractionPhase phase() const { return session->state().interactionPhase(); }

    QuillfernLiveClientListener& model() const { return client->events(); }
    void instruct(const QString& text)
    {
        const QString previous = session->settings().effectiveSessionContextText();
        companion.sessionInstructions = {.text = text};
        session->settings().instructionsChanged(previous);
    }
    void userSays(const QString& text) { model().onInputTranscript(text); }
    void modelSays(const QString& text, std::chrono::milliseconds length = std::chrono::seconds(1))
    {
        model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
        model().onAudioData(QByteArray(int(length.count()) * 48, 'x'));
        model().onOutputTranscript(text);
    }
    void loseConnection(const char* why = "Connection lost (code: 1006)")
    {
        model().onError(QuillfernLiveClientError(why));
    }

    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC)};
    Settings settings;
    QuillfernClientContext clientContext{settings};
    ChallengeMilestoneManager challenges{clock};
    int connectedSounds = 0;
    int endedSounds = 0;
    GeminiLiveSessionSounds sounds{settings, std::make_unique<FakeSound>(connectedSounds),
        std::make_unique<FakeSound>(endedSounds)};
    FakeMicrophone microphone;
    FakePlayback playback;
    FakeScreen screen;
    FakeDisplay display;
    FakeCompanion companion;

    bool confirmsAtOnce = true;
    int openClients = 0;
    int clientCount = 0;
    FakeLiveClient* client = nullptr; // the last one made
    WorkingSessionSummaryRequest summaryRequest;
    Promise<GeminiLiveSessionSummary> canonicalSummary;
    std::unique_ptr<LiveSessionManager> session;
};
