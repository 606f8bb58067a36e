#include "GeminiLivePushToTalkAudioGate.h"

void GeminiLivePushToTalkAudioGate::beginPushToTalk()
{
    reset();
    isPushToTalkActive = true;
}

std::vector<GeminiLivePushToTalkAudioGate::Action> GeminiLivePushToTalkAudioGate::process(
    const QByteArray& audioData, double power, double duration)
{
    if (!isPushToTalkActive) return {};
    if (hasStartedGeminiActivity) return {{Action::SendAudioData, audioData}};

    const double seconds = duration > 0 ? duration : 0; // not a number counts as none too
    appendBufferedChunk(audioData, seconds);
    consecutiveSpeechDuration =
        power >= speechPowerThreshold ? consecutiveSpeechDuration + seconds : 0;
    if (consecutiveSpeechDuration < requiredSpeechDuration) return {};

    hasStartedGeminiActivity = true;
    std::vector<Action> actions{{Action::SendActivityStart, {}}};
    for (const auto& chunk : bufferedAudioChunks)
        actions.push_back({Action::SendAudioData, chunk.audioData});
    bufferedAudioChunks.clear();
    bufferedAudioDuration = 0;
    return actions;
}

std::vector<GeminiLivePushToTalkAudioGate::Action> GeminiLivePushToTalkAudioGate::endPushToTalk()
{
    const bool hadStarted = hasStartedGeminiActivity;
    reset();
    if (!hadStarted) return {};
    return {{Action::SendActivityEnd, {}}};
}

void GeminiLivePushToTalkAudioGate::appendBufferedChunk(
    const QByteArray& audioData, double duration)
{
    bufferedAudioChunks.push_back({audioData, duration});
    bufferedAudioDuration += duration;
    while (bufferedAudioDuration > maximumBufferedAudioDuration && !bufferedAudioChunks.empty()) {
        bufferedAudioDuration -= bufferedAudioChunks.front().duration;
        bufferedAudioChunks.pop_front();
    }
}
