#pragma once

#include "LiveNativeContext.h"
#include "LiveSessionCompanion.h"
#include "LiveSessionInputs.h"
#include "challenges/ChallengeMilestoneManager.h"

// All that the model of a new connection is told beyond its own instructions, and how it is to
// listen and answer.
class LiveSetupText {
public:
    LiveSetupText(const LiveSessionState& state, const LiveSessionSettings& settings,
        const LiveSessionInputs& inputs, const LiveSessionCompanion& companion,
        const ChallengeMilestoneManager& challenges, const LiveNativeContext& context,
        const LiveUsageTracker& usage, const Clock& clock)
        : m_state(state)
        , m_settings(settings)
        , m_inputs(inputs)
        , m_companion(companion)
        , m_challenges(challenges)
        , m_context(context)
        , m_usage(usage)
        , m_clock(clock)
    {
    }

    // Comes first in the next session, and only there.
    std::optional<QString> oneTimeOpeningPrefix;

    QuillfernLiveClientSetup forNextSession() const
    {
        return setup(textAfter(oneTimeOpeningPrefix));
    }
    // Uses the opening prefix up. It comes back when the start comes to nothing.
    QuillfernLiveClientSetup beginSession();
    void confirmSession() { m_prefixInUse = std::nullopt; }
    void returnPrefix();
    // Who resumes knows it all. A fresh connection learns of the session so far.
    enum class Replacement { Resumed, Fresh };
    QuillfernLiveClientSetup forReplacement(Replacement replacement) const;

private:
    QuillfernLiveClientSetup setup(const QString& text) const;
    // Empty when there is nothing to tell.
    QString textAfter(const std::optional<QString>& openingPrefix) const;

    const LiveSessionState& m_state;
    const LiveSessionSettings& m_settings;
    const LiveSessionInputs& m_inputs;
    const LiveSessionCompanion& m_companion;
    const ChallengeMilestoneManager& m_challenges;
    const LiveNativeContext& m_context;
    const LiveUsageTracker& m_usage;
    const Clock& m_clock;
    std::optional<QString> m_prefixInUse;
};
