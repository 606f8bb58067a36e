#include "GeminiLiveScreenQualityConfiguration.h"

#include "base/Environment.h"

#include <algorithm>
#include <map>
#include <set>

GeminiLiveScreenQualityConfiguration GeminiLiveScreenQualityConfiguration::fromEnvironment(
    const QProcessEnvironment& environment)
{
    static const std::map<QString, GeminiLiveScreenQualityConfiguration> presets = {
        {"balanced", {"MEDIA_RESOLUTION_MEDIUM", 1920, 0.82}},
        {"economy", {"MEDIA_RESOLUTION_MEDIUM", 1280, 0.72}},
        {"low", {"MEDIA_RESOLUTION_LOW", 960, 0.64}}};
    static const std::set<QString> resolutions = {"MEDIA_RESOLUTION_UNSPECIFIED",
        "MEDIA_RESOLUTION_LOW", "MEDIA_RESOLUTION_MEDIUM", "MEDIA_RESOLUTION_HIGH"};
    const auto text = [&](const char* name) {
        return environmentText(environment, name).value_or(QString());
    };

    GeminiLiveScreenQualityConfiguration configuration;
    if (const auto preset = presets.find(text("GEMINI_LIVE_SCREEN_QUALITY").toLower());
        preset != presets.end())
        configuration = preset->second;
    if (const QString resolution = text("GEMINI_LIVE_MEDIA_RESOLUTION").toUpper();
        resolutions.contains(resolution))
        configuration.mediaResolution = resolution;
    bool isNumber = false;
    if (const qint64 dimension =
            text("GEMINI_LIVE_SCREEN_MAX_FRAME_DIMENSION").toLongLong(&isNumber);
        isNumber)
        configuration.maxFrameDimension = int(std::clamp<qint64>(dimension, 640, 2560));
    if (const double factor = text("GEMINI_LIVE_SCREEN_JPEG_QUALITY").toDouble(&isNumber); isNumber)
        configuration.jpegCompressionFactor =
            factor >= 0.5 ? std::min(factor, 0.95) : 0.5; // "nan" is a number, too
    return configuration;
}

QSize GeminiLiveScreenQualityConfiguration::framePixelSize(QSize display) const
{
    const double aspect = double(display.width()) / display.height();
    return display.width() < display.height()
        ? QSize(int(maxFrameDimension * aspect), maxFrameDimension)
        : QSize(maxFrameDimension, int(maxFrameDimension / aspect));
}
