#pragma once

#include <QProcessEnvironment>
#include <QSize>

// How the model gets to see the screen.
struct GeminiLiveScreenQualityConfiguration {
    QString mediaResolution = "MEDIA_RESOLUTION_HIGH";
    int maxFrameDimension = 1920; // pixels of a frame's longer side
    double jpegCompressionFactor = 0.82; // up to 1 for the least compression

    static GeminiLiveScreenQualityConfiguration fromEnvironment(
        const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());

    // The longer side always has the full length: a small display is enlarged.
    QSize framePixelSize(QSize display) const;

    bool operator==(const GeminiLiveScreenQualityConfiguration&) const = default;
};
