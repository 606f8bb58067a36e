#pragma once

#include "bar/control/AdaptiveBarManager.h"
#include "support/LiveSessionStage.h"

// Starts and ends the session as the companion does, and writes down what else it is asked.
class FakeBarCompanion : public AdaptiveBarCompanion {
public:
    explicit FakeBarCompanion(LiveSessionManager& session) : m_session(session)
    {
        for (Published<bool>* permission : {&recording, &microphone, &content})
            permission->set(true);
    }

    bool isStarted() const override { return hasStarted; }
    const CompanionState& state() const override { return known; }
    bool canAskScreenQuestion() const override { return canAsk; }
    void askScreenQuestion(const QString& question) override
    {
        log << "ask " + question;
        if (bar) bar->change(presentScreenQuestionAnswer, {question, "Looking", true});
    }
    void startScreenQuestionThread() override { log << "new thread"; }

    void startLiveMode() override
    {
        log << "start";
        m_session.start();
    }
    void startQuickLiveMode() override
    {
        log << "start quick";
        m_session.start();
    }
    void stopSession() override
    {
        m_session.stop();
        if (bar) bar->change(resetToIdleMinimized);
    }
    void setListeningActive(bool isActive, const QString& source) override
    {
        log << QString(isActive ? "listen " : "pause ") + source;
    }
    void summarizeAndEndSession() override { m_session.endSessionWithSummary(); }
    bool canDiscardSessionWithoutSummary() const override
    {
        return canDiscard && m_session.state().isActive();
    }
    void discardSessionWithoutSummary() override
    {
        m_session.discardSession();
        if (bar) bar->change(resetToIdleMinimized);
    }
    void openProjectsWebPage() override { log << "web page"; }

    AdaptiveBarManager* bar = nullptr;
    bool hasStarted = true;
    bool canAsk = true;
    bool canDiscard = true;
    CompanionState known;
    Published<bool>& recording = known.hasScreenRecordingPermission;
    Published<bool>& microphone = known.hasMicrophonePermission;
    Published<bool>& content = known.hasScreenContentPermission;
    Published<std::optional<QUuid>>& thread = known.activeScreenQuestionThreadID;
    Published<std::vector<ScreenQuestionHistoryEntry>>& history =
        known.screenQuestionHistoryEntries;
    QStringList log;

private:
    LiveSessionManager& m_session;
};

// The bar over a live session among stand-ins.
struct AdaptiveBarStage : LiveSessionStage {
    AdaptiveBarStage()
    {
        companion.bar = &bar;
        run();
    }

    const AdaptiveBarState& shown() const { return bar.state(); }
    AdaptiveBarManager::Services services()
    {
        return {.companion = companion,
            .liveSession = *session,
            .holdShortcut = holdShortcut,
            .atWork = atWork,
            .challenges = challenges,
            .analytics = analytics,
            .notifications = notifications,
            .settings = settings,
            .clock = clock,
            .screens = [this] { return screens; }};
    }

    FakeBarCompanion companion{*session};
    QuillfernProjectStore projects;
    const ProjectAtWork atWork{projects, challenges};
    Published<GeminiLiveHoldShortcut> holdShortcut{GeminiLiveHoldShortcut::defaultShortcut()};
    HttpClient http;
    QuillfernAnalytics analytics{clientContext, http};
    Notifications notifications;
    AdaptiveBarScreens screens = {{.number = 1, .visibleFrame = QRectF(0, 0, 1920, 1080)}};
    AdaptiveBarManager bar{services()};
};
