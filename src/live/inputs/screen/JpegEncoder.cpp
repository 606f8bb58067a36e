#include "JpegEncoder.h"

#include <turbojpeg.h>

JpegEncoder::JpegEncoder(double compressionFactor)
    : m_quality(qRound(compressionFactor * 100))
    , m_encoder(tjInitCompress(), tjDestroy)
{
}

QByteArray JpegEncoder::encode(const QImage& image)
{
    m_buffer.resize(qsizetype(tjBufSize(image.width(), image.height(), TJSAMP_420)));
    auto* bytes = reinterpret_cast<uchar*>(m_buffer.data());
    unsigned long size = 0;
    if (tjCompress2(m_encoder.get(), image.constBits(), image.width(), int(image.bytesPerLine()),
            image.height(), TJPF_BGRX, &bytes, &size, TJSAMP_420, m_quality,
            TJFLAG_NOREALLOC | TJFLAG_FASTDCT))
        return {};
    return m_buffer.left(qsizetype(size));
}
