#include "AdaptiveBarBindings.h"

#include "AdaptiveBarCards.h"
#include "AdaptiveBarSurfaces.h"
#include "base/Localized.h"
#include "projects/ProjectContext.h"

namespace {

using OptionalText = std::optional<QString>;

OptionalText nonEmpty(const OptionalText& text)
{
    const QString trimmed = text.value_or(QString()).trimmed();
    return trimmed.isEmpty() ? std::nullopt : OptionalText(trimmed);
}

void setProject(AdaptiveBarState& state, const std::optional<QuillfernProject>& project)
{
    AdaptiveBarLiveControlModel& live = state.liveControl;
    const auto instructions = project ? sessionInstructions(*project) : SessionInstructions();
    const auto& guide = instructions.guide;
    live.hasSessionInstructions = !instructions.text.trimmed().isEmpty();
    live.activeGuidedProjectName = guide ? OptionalText(guide->name) : std::nullopt;
    live.activeGuidedProjectSummary = guide ? guide->summary : std::nullopt;
    live.currentProjectTitle = project ? nonEmpty(project->title) : std::nullopt;
    live.currentProjectSummary = project ? nonEmpty(project->summary) : std::nullopt;
    live.currentProjectSourceType = project ? std::optional(project->sourceType) : std::nullopt;
}

// A field that takes over the published value as it is.
template <typename T>
auto into(T AdaptiveBarLiveControlModel::* field)
{
    return [field](AdaptiveBarState& state, const T& value) { state.liveControl.*field = value; };
}

}

AdaptiveBarBindings::AdaptiveBarBindings(
    const Sources& sources, std::function<void(const Edit&)> change)
    : m_sources(sources)
    , m_change(std::move(change))
{
    using Live = AdaptiveBarLiveControlModel;
    const LiveSessionState& session = m_sources.liveSession;
    mirror<GeminiLiveListeningMode>(session.listeningMode, into(&Live::liveListeningMode));
    mirror<bool>(session.hasMicrophone, into(&Live::hasMicrophone));
    mirror<bool>(session.isMicrophoneMuted, into(&Live::isLiveMicrophoneMuted));
    mirror<bool>(session.isLivePaused, into(&Live::isLivePaused));
    mirror<bool>(session.isVoiceHeard, into(&Live::isVoiceHeard));
    mirror<bool>(session.isConnectionLost, into(&Live::isConnectionLost));
    mirror<bool>(m_sources.companion.state().isSignInLost, into(&Live::isSignInLost));
    mirror<GeminiLiveHoldShortcut>(m_sources.holdShortcut, [](auto& state, const auto& shortcut) {
        state.liveControl.liveShortcutPrimaryDisplayText = shortcut.displayText();
    });
    mirror<std::optional<QuillfernProject>>(m_sources.atWork.project, setProject);
    // Who presents a plan at once has the newest one already.
    follow<std::optional<GeminiLiveTodoPlan>>(m_sources.atWork.plan,
        [this](auto& state, const auto&) { followPlan(state, m_sources.atWork.plan()); });
    mirror<std::optional<ChallengeProgressSnapshot>>(
        m_sources.challenges.activeChallenge, [](auto& state, const auto& challenge) {
            state.liveControl.activeChallengeTitle =
                challenge ? OptionalText(challenge->title) : std::nullopt;
            state.liveControl.activeChallengeDetailText = challengeProgressDetailText(challenge);
        });
    followLiveSession(session);
    followScreenQuestions();
}

template <typename T>
void AdaptiveBarBindings::follow(
    const Published<T>& source, std::function<void(AdaptiveBarState&, const T&)> apply)
{
    m_observations.push_back(source.observeLater([this, apply](const T& value) {
        m_change([&](AdaptiveBarState& state) { apply(state, value); });
    }));
}

template <typename T>
void AdaptiveBarBindings::mirror(
    const Published<T>& source, std::function<void(AdaptiveBarState&, const T&)> apply)
{
    m_change([&](AdaptiveBarState& state) { apply(state, source()); });
    follow<T>(source, std::move(apply));
}

void AdaptiveBarBindings::followLiveSession(const LiveSessionState& session)
{
    using Live = AdaptiveBarLiveControlModel;
    const CompanionState& companion = m_sources.companion.state();
    const auto refreshPrompt = [this](AdaptiveBarState& state, const auto&) {
        refreshTextPromptAvailability(state, screenQuestions());
    };
    follow<GeminiLiveInteractionPhase>(session.interactionPhase, applyInteractionPhase);
    follow<std::vector<GeminiLiveTranscriptEntry>>(
        session.conversationTranscriptEntries, updateLiveTranscriptEntries);
    follow<LiveSessionTranscript>(
        session.fullSessionTranscript, [this](auto& state, const auto& transcript) {
            state.content.sessionTranscript = cleaned(transcript);
            selectCurrentSurface(state);
        });
    follow<std::optional<qint64>>(session.inFlightTranscriptEntryID,
        [](auto& state, auto id) { state.content.inFlightTranscriptEntryID = id; });
    follow<std::optional<int>>(session.idleAutoEndWarningRemainingSeconds, setIdleAutoEndWarning);
    follow<std::optional<GeminiLiveSessionNotice>>(
        session.lastNotice, into(&Live::liveSessionNotice));
    follow<GeminiLiveSessionStatus>(session.status, [this](auto& state, const auto& status) {
        applyLiveStatus(state, status, screenQuestions());
    });
    follow<bool>(session.hasCurrentScreenAnalysisFrame, refreshPrompt);
    follow<GeminiScreenAnalysisState>(companion.screenAnalysisState, refreshPrompt);
    follow<GeminiLiveSessionSummaryState>(session.sessionSummaryState, applySummaryState);
    follow<std::optional<GeminiLiveSessionSummary>>(
        session.latestSessionSummary, applyLatestSummary);

    for (const auto* permission : {&companion.hasScreenRecordingPermission,
             &companion.hasMicrophonePermission, &companion.hasScreenContentPermission})
        follow<bool>(*permission, [this, &companion](AdaptiveBarState& state, bool) {
            state.liveControl.canStartLiveSession = companion.hasScreenRecordingPermission()
                && companion.hasMicrophonePermission() && companion.hasScreenContentPermission();
            refreshTextPromptAvailability(state, screenQuestions());
        });
}

// Read at once: an answer and its place in the thread arrive together.
void AdaptiveBarBindings::followScreenQuestions()
{
    const CompanionState& companion = m_sources.companion.state();
    const auto refresh = [this, &companion](const auto&) {
        std::vector<ScreenQuestionHistoryEntry> thread;
        for (const auto& entry : companion.screenQuestionHistoryEntries())
            if (entry.workThreadID == companion.activeScreenQuestionThreadID())
                thread.push_back(entry);
        std::ranges::stable_sort(thread, {}, &ScreenQuestionHistoryEntry::askedAt);
        m_change([&](AdaptiveBarState& state) { state.screenQuestionThread = std::move(thread); });
    };
    m_observations.push_back(companion.activeScreenQuestionThreadID.observe(refresh));
    m_observations.push_back(companion.screenQuestionHistoryEntries.observeChanges(refresh));
}

ScreenQuestionAvailability AdaptiveBarBindings::screenQuestions() const
{
    return {.canAsk = m_sources.companion.canAskScreenQuestion(),
        .isLoading = std::holds_alternative<GeminiScreenAnalysisLoading>(
            m_sources.companion.state().screenAnalysisState())};
}

AdaptiveBarSessionTranscript AdaptiveBarBindings::cleaned(const LiveSessionTranscript& transcript)
{
    const auto& spoken = transcript.earlierEntries;
    if (spoken != m_spoken) {
        // The old entries are a start, unless late words have come between them.
        const bool hasGrown =
            m_spoken && std::ranges::mismatch(*m_spoken, *spoken).in1 == m_spoken->end();
        auto entries = hasGrown ? *m_cleaned : AdaptiveBarSessionTranscript::Entries();
        const auto added = spoken->begin() + (hasGrown ? std::ssize(*m_spoken) : 0);
        std::ranges::move(cleanTranscriptText({added, spoken->end()}), std::back_inserter(entries));
        m_spoken = spoken;
        m_cleaned = std::make_shared<AdaptiveBarSessionTranscript::Entries>(std::move(entries));
    }
    AdaptiveBarSessionTranscript result{.earlierEntries = m_cleaned};
    if (transcript.lastEntry)
        if (const auto last = cleanTranscriptText({*transcript.lastEntry}); !last.empty())
            result.lastEntry = last.front();
    return result;
}

OptionalText challengeProgressDetailText(const std::optional<ChallengeProgressSnapshot>& challenge)
{
    if (!challenge) return std::nullopt;
    if (challenge->status == ChallengeStatus::Paused) return localized("Paused");
    QString text = QString("Day %1 / %2").arg(challenge->currentDay).arg(challenge->totalDays);
    if (const ChallengeMilestone* milestone = challenge->activeMilestone())
        text += QString(" · Week %1 · ").arg(milestone->milestoneNumber) + milestone->title;
    return text;
}
