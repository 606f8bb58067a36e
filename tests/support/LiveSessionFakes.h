#pragma once

#include "live/session/LiveSessionManager.h"

// Stand-ins for everything that a live session uses. Each writes down what it is told.

class FakeLiveClient : public QuillfernLiveClient {
public:
    FakeLiveClient(QuillfernLiveClientSetup setup, int& openCount)
        : setup(std::move(setup))
        , m_openCount(openCount)
    {
    }
    ~FakeLiveClient() override { disconnect(); }

    bool isWebSearchAvailable() const override { return true; }
    Json setupPayload() const override { return nullptr; }
    Task<> connect(std::optional<QString> sessionResumptionHandle, std::stop_token stop) override
    {
        handle = sessionResumptionHandle;
        setOpen(true);
        const std::stop_callback onStop(stop, [this] { disconnect(); });
        co_await confirmation.result(stop);
    }
    void disconnect() override
    {
        setOpen(false);
        confirmation.fail(std::make_exception_ptr(Cancelled{}));
    }
    void sendAudio(const QByteArray& pcm16) override
    {
        log << "audio";
        sound += pcm16;
    }
    void setTalkKeyHeld(bool) override { }
    void sendActivityStart() override
    {
        log << "start";
        textsBeforeSpeech = texts;
    }
    void sendActivityEnd() override { log << "end"; }
    void sendAudioStreamEnd() override { log << "stream end"; }
    void sendVoiceStopped(std::chrono::milliseconds unheard) override { unheardVoice = unheard; }
    bool isReadyForVideoFrame() const override { return isLineFree; }
    void sendVideoFrame(const QByteArray& jpeg) override
    {
        log << "frame";
        frames << jpeg;
        listener().onVideoFrameSent();
    }
    void forgetScreen() override { log << "no frame"; }
    void sendText(const QString& text) override { texts << text; }

    QuillfernLiveClientListener& events() const { return listener(); }
    QString lastText() const { return texts.isEmpty() ? QString() : texts.last(); }

    const QuillfernLiveClientSetup setup;
    Promise<bool> confirmation;
    std::optional<QString> handle;
    bool isLineFree = true;
    QStringList log;
    QByteArray sound;
    QByteArrayList frames;
    QStringList texts;
    QStringList textsBeforeSpeech;
    std::chrono::milliseconds unheardVoice{};

private:
    void setOpen(bool isOpen)
    {
        if (std::exchange(m_isOpen, isOpen) != isOpen) m_openCount += isOpen ? 1 : -1;
    }
    int& m_openCount;
    bool m_isOpen = false;
};

class FakeMicrophone : public LiveMicrophone {
public:
    Task<> start(Setup withSetup, Listener& newListener, std::stop_token stop) override
    {
        setup = withSetup;
        listener = &newListener;
        if (std::exchange(failures, std::max(0, failures - 1)) > 0)
            throw std::runtime_error("no device");
        isOn = true;
        if (isSlow) co_await opened.result(stop);
    }
    void stop() override
    {
        isOn = false;
        listener = nullptr;
    }
    void setMicrophoneMuted(bool muted) override { isMuted = muted; }
    void setAudioOutputSuppressionActive(bool isActive) override { isSuppressed = isActive; }

    Setup setup;
    Listener* listener = nullptr;
    Promise<bool> opened;
    int failures = 0;
    bool isSlow = false;
    bool isOn = false;
    bool isMuted = true;
    bool isSuppressed = false;
};

class FakePlayback : public LivePlayback {
public:
    void setListener(Listener* newListener) override { listener = newListener; }
    void enqueueAudio(const QByteArray& pcm16) override { queued += pcm16.size(); }
    void stopPlayback() override { queued = 0; }
    void shutDown() override { queued = 0; }

    Listener* listener = nullptr;
    qsizetype queued = 0;
};

class FakeScreen : public LiveScreen {
public:
    void preferScreen(std::optional<quint32> screenNumber) override { preferred = screenNumber; }
    Task<> start(Listener& newListener, std::stop_token stop) override
    {
        if (isFailing) throw std::runtime_error("no display");
        isOn = true;
        number = preferred.value_or(underPointer);
        listener = &newListener;
        if (isSlow) co_await opened.result(stop);
    }
    void stop() override
    {
        isOn = false;
        listener = nullptr;
    }
    void requestFrame() override
    {
        if (listener) listener->onJPEGFrame(picture);
    }
    std::optional<SharedScreen> selectedScreen() const override
    {
        return isOn ? std::optional(SharedScreen{.number = number, .name = "Built-in"})
                    : std::nullopt;
    }
    std::optional<QSize> selectedCapturePixelSize() const override { return QSize(1920, 1080); }

    Listener* listener = nullptr;
    QByteArray picture = "jpeg"; // what is to be seen
    std::optional<quint32> preferred;
    quint32 underPointer = 1;
    quint32 number = 1;
    Promise<bool> opened;
    bool isSlow = false;
    bool isFailing = false;
    bool isOn = false;
};

class FakeDisplay : public LiveSessionDisplay {
public:
    void show(const LiveDirective& directive) override
    {
        if (const auto* guide = std::get_if<GeminiQuillfernDirective>(&directive))
            card = guide->titleText;
        else if (const auto* todo = std::get_if<GeminiLiveTodoPlanDirective>(&directive))
            plan = todo->plan;
        else
            chips = std::get<GeminiLiveAdaptiveBarQuickActionsDirective>(directive).actions;
    }
    std::optional<QString> applyProgress(const GeminiLiveTodoPlan& plan) override
    {
        progress = plan;
        return std::nullopt;
    }
    std::optional<QString> cardText() const override { return card; }
    std::optional<QString> planText() const override
    {
        return plan ? std::optional(plan->summaryText()) : std::nullopt;
    }

    std::optional<QString> card;
    std::optional<GeminiLiveTodoPlan> plan;
    std::optional<GeminiLiveTodoPlan> progress;
    std::vector<GeminiLiveAdaptiveBarQuickAction> chips;
};

class FakeCompanion : public LiveSessionCompanion {
public:
    Task<> lookForNews(std::stop_token) override
    {
        if (onLookForNews) onLookForNews();
        co_return;
    }
    std::optional<QString> userProfileText() const override
    {
        if (onAnything) onAnything();
        return userProfile;
    }
    std::optional<QString> workingContextText() const override { return workingContext; }
    SessionInstructions instructions() const override { return sessionInstructions; }
    bool begin(const GeminiLiveDeepScreenAnalysisRequest&) override { return begin(); }
    bool begin(const GeminiLiveDeepThinkingRequest&) override { return begin(); }
    void onUsageEvent(const QString& name, const Json& properties) override
    {
        usage << name;
        lastUsage = properties;
        if (onAnything) onAnything();
    }
    void onLatencyMetric(const QuillfernLiveLatencyMetric&) override { }
    void onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry) override
    {
        history.push_back(entry);
        if (onAnything) onAnything();
    }
    void onWorkflowMemoryEntriesChanged(
        const std::vector<GeminiLiveWorkflowMemoryEntry>& entries) override
    {
        workflowMemory = entries;
        if (onAnything) onAnything();
    }
    void onUserProfileFacts(
        const std::vector<UserProfileFact>& learned, UserProfileProvenance) override
    {
        facts = learned;
    }

    std::function<void()> onAnything; // may command the session
    std::function<void()> onLookForNews;
    std::optional<QString> userProfile;
    std::optional<QString> workingContext;
    SessionInstructions sessionInstructions;
    bool takesWork = false;
    int workBegun = 0;
    QStringList usage;
    Json lastUsage;
    std::vector<GeminiLiveSessionHistoryEntry> history;
    std::vector<GeminiLiveWorkflowMemoryEntry> workflowMemory;
    std::vector<UserProfileFact> facts;

private:
    bool begin()
    {
        workBegun += takesWork;
        if (onAnything) onAnything();
        return takesWork;
    }
};

class FakeSound : public ShortSound {
public:
    explicit FakeSound(int& count) : m_count(count) { }
    void play() override { ++m_count; }

private:
    int& m_count;
};
