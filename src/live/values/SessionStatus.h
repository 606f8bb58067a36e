#pragma once

#include "base/JsonRecord.h"

// Where the live session stands. A failed one carries the text for the user.
struct GeminiLiveSessionStatus {
    enum Kind { Failed, Disconnected, Connecting, Connected, Stopping };

    GeminiLiveSessionStatus(Kind initialKind = Disconnected) : kind(initialKind) { }
    static GeminiLiveSessionStatus failed(QString message)
    {
        GeminiLiveSessionStatus status(Failed);
        status.message = std::move(message);
        return status;
    }

    QString titleText() const;

    bool operator==(const GeminiLiveSessionStatus&) const = default;

    Kind kind;
    QString message;
};

template <>
inline constexpr auto namesOf<GeminiLiveSessionStatus::Kind> =
    std::to_array<Name<GeminiLiveSessionStatus::Kind>>({{GeminiLiveSessionStatus::Failed, "failed"},
        {GeminiLiveSessionStatus::Disconnected, "disconnected"},
        {GeminiLiveSessionStatus::Connecting, "connecting"},
        {GeminiLiveSessionStatus::Connected, "connected"},
        {GeminiLiveSessionStatus::Stopping, "stopping"}});

// What a running session is doing just now.
enum class GeminiLiveInteractionPhase {
    Idle,
    Connecting,
    Listening,
    Thinking,
    Searching,
    Speaking
};

template <>
inline constexpr auto namesOf<GeminiLiveInteractionPhase> =
    std::to_array<Name<GeminiLiveInteractionPhase>>({{GeminiLiveInteractionPhase::Idle, "idle"},
        {GeminiLiveInteractionPhase::Connecting, "connecting"},
        {GeminiLiveInteractionPhase::Listening, "listening"},
        {GeminiLiveInteractionPhase::Thinking, "thinking"},
        {GeminiLiveInteractionPhase::Searching, "searching"},
        {GeminiLiveInteractionPhase::Speaking, "speaking"}});

QString titleText(GeminiLiveInteractionPhase phase);

enum class GeminiLiveListeningMode { PushToTalk, HandsFree };

template <>
inline constexpr auto namesOf<GeminiLiveListeningMode> =
    std::to_array<Name<GeminiLiveListeningMode>>(
        {{GeminiLiveListeningMode::PushToTalk, "pushToTalk"},
            {GeminiLiveListeningMode::HandsFree, "handsFree"}});

// What the model works on before its answer; searching includes running code.
enum class GeminiLiveModelProgressKind { ModelTurn, SearchGrounding };

// How far the answer to a quick action is. The rest of an earlier answer is held back first.
enum class AdaptiveBarQuickActionResponseState {
    SuppressingPreviousOutput,
    AwaitingResponse,
    ReceivingResponse
};
