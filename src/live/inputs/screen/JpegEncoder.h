#pragma once

#include <QImage>

#include <memory>

class JpegEncoder {
public:
    // Up to 1 for the least compression.
    explicit JpegEncoder(double compressionFactor);

    // Takes an image with 32 bits a pixel. Empty when it can't be encoded.
    QByteArray encode(const QImage& image);

private:
    int m_quality;
    std::unique_ptr<void, int (*)(void*)> m_encoder;
    QByteArray m_buffer;
};
