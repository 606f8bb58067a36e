#include "QuillfernPCM16AudioConverter.h"

#include <speex/speex_resampler.h>

#include <algorithm>
#include <cmath>

void QuillfernPCM16AudioConverter::DestroyResampler::operator()(
    SpeexResamplerState* resampler) const
{
    speex_resampler_destroy(resampler);
}

QByteArray QuillfernPCM16AudioConverter::convertToPCM16(const AudioBuffer& buffer)
{
    if (m_inputFormat != buffer.format) {
        m_inputFormat = buffer.format;
        m_resampler.reset(speex_resampler_init(1, buffer.format.sampleRate, m_targetSampleRate,
            SPEEX_RESAMPLER_QUALITY_DESKTOP, nullptr));
        if (m_resampler)
            speex_resampler_set_input_stride(m_resampler.get(), buffer.format.channelCount);
    }
    if (!m_resampler) return {};

    spx_uint32_t inputFrames = buffer.frameCount();
    const double ratio = double(m_targetSampleRate) / buffer.format.sampleRate;
    std::vector<float> output(size_t(std::ceil(inputFrames * ratio)) + 32);
    spx_uint32_t outputFrames = output.size();
    if (speex_resampler_process_float(
            m_resampler.get(), 0, buffer.samples.data(), &inputFrames, output.data(), &outputFrames)
        != RESAMPLER_ERR_SUCCESS)
        return {};

    QByteArray bytes(qsizetype(outputFrames * sizeof(qint16)), Qt::Uninitialized);
    std::transform(output.begin(), output.begin() + outputFrames,
        reinterpret_cast<qint16*>(bytes.data()), [](float sample) {
            return qint16(std::lrint(std::clamp(sample * 32768.0f, -32768.0f, 32767.0f)));
        });
    return bytes;
}
