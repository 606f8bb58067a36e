#include "GeminiLiveMicrophoneStreamer.h"

#include "BargeInDetector.h"
#include "base/Localized.h"

#include <cmath>

namespace {
constexpr int tapBufferSize = 1024;
}

double audioPowerLevel(const AudioBuffer& buffer)
{
    const int frameCount = buffer.frameCount();
    if (frameCount == 0) return 0;
    float sumOfSquares = 0;
    for (int frame = 0; frame < frameCount; ++frame) {
        const float sample = buffer.samples[frame * buffer.format.channelCount];
        sumOfSquares += sample * sample;
    }
    return powerLevel(std::sqrt(sumOfSquares / frameCount));
}

GeminiLiveMicrophoneStreamerError GeminiLiveMicrophoneStreamerError::failedToStart(
    const std::exception& underlyingError)
{
    const QString format = localizable("Microphone input failed to start: %@");
    return GeminiLiveMicrophoneStreamerError(
        localizedFormat(format, {underlyingError.what()}).toStdString());
}

GeminiLiveMicrophoneStreamer::GeminiLiveMicrophoneStreamer(LiveAudioEngine& engine)
    : m_engine(engine)
{
}

GeminiLiveMicrophoneStreamer::~GeminiLiveMicrophoneStreamer() { stop(); }

Task<> GeminiLiveMicrophoneStreamer::start(Setup setup, Listener& listener, std::stop_token stop)
{
    setTargetSampleRate(setup.sampleRate);
    setListeningMode(setup.listeningMode);
    m_listener = &listener;
    const Promise<bool> started;
    m_audioQueue.add([this, started] { // opening a device may take seconds
        const auto onBuffer = [this, run = m_run](AudioBuffer buffer) {
            m_audioQueue.add([this, run, buffer = std::move(buffer)] {
                if (run == m_run) processCapturedBuffer(buffer);
            });
        };
        try {
            m_engine.teardown(VoiceProcessing::Keep);
            m_engine.installInputTap(tapBufferSize, onBuffer);
            later([started] { started.resolve(true); });
        } catch (const std::exception&) {
            later([started, error = std::current_exception()] { started.fail(error); });
        }
    });
    co_await started.result(stop);
}

void GeminiLiveMicrophoneStreamer::stop()
{
    const LiveAudioEngine::Hurry hurry(m_engine);
    m_audioQueue.runBlocking([this] { // behind a start and the earlier settings
        m_engine.removeInputTap();
        m_state = {};
        ++m_run;
    });
}

void GeminiLiveMicrophoneStreamer::setMicrophoneMuted(
    bool isMuted, std::function<void()> completion)
{
    m_audioQueue.add([this, isMuted, completion = std::move(completion)] {
        m_state.isMicrophoneMuted = isMuted;
        if (isMuted) {
            endTurn();
            if (completion) later(&m_mainThread, completion);
        } else if (m_state.listeningMode == GeminiLiveListeningMode::PushToTalk
            && !m_state.pushToTalkAudioGate.isPushToTalkActive) {
            m_state.pushToTalkAudioGate.beginPushToTalk();
        }
    });
}

void GeminiLiveMicrophoneStreamer::setListeningMode(GeminiLiveListeningMode mode)
{
    m_audioQueue.add([this, mode] {
        if (mode == m_state.listeningMode) return;
        endTurn();
        m_state.listeningMode = mode;
        if (mode == GeminiLiveListeningMode::PushToTalk && !m_state.isMicrophoneMuted)
            m_state.pushToTalkAudioGate.beginPushToTalk();
    });
}

void GeminiLiveMicrophoneStreamer::setTargetSampleRate(int sampleRate)
{
    const int usedRate = sampleRate == 24000 ? 24000 : 16000;
    m_audioQueue.add([this, usedRate] {
        if (m_converter.targetSampleRate() != usedRate)
            m_converter = QuillfernPCM16AudioConverter(usedRate);
    });
}

void GeminiLiveMicrophoneStreamer::setAudioOutputSuppressionActive(bool isActive)
{
    m_audioQueue.add([this, isActive] {
        m_state.isAudioOutputSuppressionActive = isActive;
        if (isActive) return endHandsFreeStream();
        for (const QByteArray& audioData : m_state.withheldSpeech.take()) sendHandsFree(audioData);
    });
}

void GeminiLiveMicrophoneStreamer::processCapturedBuffer(const AudioBuffer& buffer)
{
    const double power = audioPowerLevel(buffer);
    tell(&Listener::onAudioPowerLevel, power);
    if (m_state.isMicrophoneMuted) return;
    const bool isHandsFree = m_state.listeningMode == GeminiLiveListeningMode::HandsFree;
    const QByteArray audioData = m_converter.convertToPCM16(buffer);
    if (isHandsFree) m_state.handsFreeSeconds += buffer.duration();
    if (isHandsFree && !buffer.missedSpeech.empty()) return passOnMissedSpeech(buffer);
    if (m_state.isAudioOutputSuppressionActive) {
        if (isHandsFree)
            m_state.withheldSpeech.keep(audioData, buffer.duration(), buffer.speechOverVoice > 0);
        tell(&Listener::onAudioSuppressed, powerLevel(buffer.speechOverVoice), buffer.duration());
        return;
    }
    if (audioData.isEmpty()) return;
    if (isHandsFree) {
        sendHandsFree(audioData);
    } else {
        // A quiet microphone reaches the gate's level only measured against its room.
        const double level = std::max(power, powerLevel(buffer.speechOverVoice));
        perform(m_state.pushToTalkAudioGate.process(audioData, level, buffer.duration()));
    }
}

// It stops the voice like any speech over it.
void GeminiLiveMicrophoneStreamer::passOnMissedSpeech(const AudioBuffer& buffer)
{
    AudioBuffer speech{buffer.format, buffer.missedSpeech};
    // Nothing that was said to a muted microphone
    const auto allowed = size_t(m_state.handsFreeSeconds * speech.format.sampleRate);
    if (speech.samples.size() > allowed)
        speech.samples.erase(speech.samples.begin(), speech.samples.end() - ptrdiff_t(allowed));
    const QByteArray audioData = m_converter.convertToPCM16(speech);
    if (!m_state.isAudioOutputSuppressionActive) return sendHandsFree(audioData);
    m_state.withheldSpeech.replace(audioData);
    tell(&Listener::onAudioSuppressed, 1.0, speech.duration());
}

void GeminiLiveMicrophoneStreamer::perform(
    const std::vector<GeminiLivePushToTalkAudioGate::Action>& actions)
{
    using Action = GeminiLivePushToTalkAudioGate::Action;
    for (const auto& action : actions) {
        switch (action.kind) {
        case Action::SendAudioData:
            tell(&Listener::onAudioData, action.audioData);
            break;
        case Action::SendActivityStart:
            tell(&Listener::onAudioActivityStart);
            break;
        case Action::SendActivityEnd:
            tell(&Listener::onAudioActivityEnd);
            break;
        }
    }
}

// Only one of the two modes has something to end.
void GeminiLiveMicrophoneStreamer::endTurn()
{
    perform(m_state.pushToTalkAudioGate.endPushToTalk());
    m_state.handsFreeSeconds = 0;
    endHandsFreeStream();
}

void GeminiLiveMicrophoneStreamer::sendHandsFree(const QByteArray& audioData)
{
    tell(&Listener::onAudioData, audioData);
    m_state.hasSentHandsFreeAudioSinceLastStreamEnd = true;
}

void GeminiLiveMicrophoneStreamer::endHandsFreeStream()
{
    m_state.withheldSpeech = {};
    if (std::exchange(m_state.hasSentHandsFreeAudioSinceLastStreamEnd, false))
        tell(&Listener::onAudioStreamEnd);
}

template <typename... Parameters, typename... Arguments>
void GeminiLiveMicrophoneStreamer::tell(
    void (Listener::*event)(Parameters...), Arguments... arguments)
{
    later(&m_mainThread, [this, run = m_run, event, arguments...] {
        if (run == m_run) (m_listener->*event)(arguments...);
    });
}
