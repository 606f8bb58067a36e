#pragma once

#include "LiveSessionCompanion.h"
#include "base/Task.h"

// The companion as the session sees it. It may answer whatever it hears with a command, so it hears
// of it when the session is at rest: in a later turn, or at the end of a command.
class LiveSessionReporter : public LiveSessionCompanion {
public:
    explicit LiveSessionReporter(LiveSessionCompanion& companion) : m_companion(companion) { }
    ~LiveSessionReporter() override { m_reports->clear(); }

    // Tells everything now. This may destroy the session.
    void deliver() { deliver(m_reports); }

    Task<> lookForNews(std::stop_token stop) override { return m_companion.lookForNews(stop); }
    std::optional<QString> userProfileText() const override
    {
        return m_companion.userProfileText();
    }
    std::optional<QString> workingContextText() const override
    {
        return m_companion.workingContextText();
    }
    SessionInstructions instructions() const override { return m_companion.instructions(); }
    QString projectNotes() const override { return m_companion.projectNotes(); }
    std::optional<QString> objectionTo(const GeminiLiveDeepThinkingRequest& request) const override
    {
        return m_companion.objectionTo(request);
    }
    bool begin(const GeminiLiveDeepScreenAnalysisRequest& request) override
    {
        return m_companion.begin(request);
    }
    bool begin(const GeminiLiveDeepThinkingRequest& request) override
    {
        return m_companion.begin(request);
    }

    void onUsageEvent(const QString& name, const Json& properties) override
    {
        add([=, this] { m_companion.onUsageEvent(name, properties); });
    }
    void onLatencyMetric(const QuillfernLiveLatencyMetric& metric) override
    {
        add([=, this] { m_companion.onLatencyMetric(metric); });
    }
    void onSessionHistoryEntry(const GeminiLiveSessionHistoryEntry& entry) override
    {
        add([=, this] { m_companion.onSessionHistoryEntry(entry); });
    }
    void onWorkflowMemoryEntriesChanged(
        const std::vector<GeminiLiveWorkflowMemoryEntry>& entries) override
    {
        add([=, this] { m_companion.onWorkflowMemoryEntriesChanged(entries); });
    }
    void onUserProfileFacts(
        const std::vector<UserProfileFact>& facts, UserProfileProvenance provenance) override
    {
        add([=, this] { m_companion.onUserProfileFacts(facts, provenance); });
    }

private:
    using Reports = std::deque<std::function<void()>>;

    void add(std::function<void()> report)
    {
        if (m_reports->empty()) later([reports = m_reports] { deliver(reports); });
        m_reports->push_back(std::move(report));
    }
    static void deliver(std::shared_ptr<Reports> reports)
    {
        while (!reports->empty()) {
            const auto report = std::move(reports->front());
            reports->pop_front();
            report();
        }
    }

    LiveSessionCompanion& m_companion;
    const std::shared_ptr<Reports> m_reports = std::make_shared<Reports>();
};
