#pragma once

#include "LiveAudioEngine.h"

#include <QByteArray>

#include <memory>
#include <optional>

struct SpeexResamplerState_;

// Turns captured buffers into one stream of mono 16-bit samples at a fixed rate. Only the first
// channel is heard.
class QuillfernPCM16AudioConverter {
public:
    explicit QuillfernPCM16AudioConverter(int targetSampleRate)
        : m_targetSampleRate(targetSampleRate)
    {
    }

    int targetSampleRate() const { return m_targetSampleRate; }
    // Empty when there is nothing to send.
    QByteArray convertToPCM16(const AudioBuffer& buffer);

private:
    struct DestroyResampler {
        void operator()(SpeexResamplerState_* resampler) const;
    };

    int m_targetSampleRate;
    std::optional<AudioFormat> m_inputFormat;
    // Keeps the end of each buffer for the next. None for a format that can't be converted.
    std::unique_ptr<SpeexResamplerState_, DestroyResampler> m_resampler;
};
