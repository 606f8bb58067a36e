#include "LiveDevices.h"

Task<> LiveMicrophoneDevice::start(Setup setup, Listener& listener, std::stop_token stop)
{
    m_streamer.setTargetSampleRate(setup.sampleRate);
    m_streamer.setListeningMode(setup.listeningMode);
    return m_streamer.start(listener, stop);
}

Task<> LiveScreenDevice::start(Listener& listener, std::stop_token stop)
{
    m_streamer.onStoppedWithError = [&listener](const GeminiScreenShareStreamerError& error) {
        listener.onStoppedWithError(QString::fromUtf8(error.what()));
    };
    return m_streamer.start(
        [&listener](const QByteArray& jpeg) { listener.onJPEGFrame(jpeg); }, stop);
}
