#include "live/inputs/screen/GeminiLiveScreenQualityConfiguration.h"

#include <gtest/gtest.h>

namespace {

using Quality = GeminiLiveScreenQualityConfiguration;

TEST(GeminiLiveScreenQualityConfiguration, FollowsTheEnvironment)
{
    const Quality high = {"MEDIA_RESOLUTION_HIGH", 1920, 0.82};
    const auto sized = [](int dimension) { return Quality{.maxFrameDimension = dimension}; };
    const auto pressed = [](double factor) { return Quality{.jpegCompressionFactor = factor}; };
    const struct {
        const char* name;
        const char* value;
        Quality expected;
    } cases[] = {
        {"GEMINI_LIVE_SCREEN_QUALITY", "ultra", high},
        {"GEMINI_LIVE_SCREEN_QUALITY", " Economy\n", {"MEDIA_RESOLUTION_MEDIUM", 1280, 0.72}},
        {"GEMINI_LIVE_SCREEN_QUALITY", "balanced", {"MEDIA_RESOLUTION_MEDIUM", 1920, 0.82}},
        {"GEMINI_LIVE_SCREEN_QUALITY", "low", {"MEDIA_RESOLUTION_LOW", 960, 0.64}},
        {"GEMINI_LIVE_MEDIA_RESOLUTION", "media_resolution_low",
            {"MEDIA_RESOLUTION_LOW", 1920, 0.82}},
        {"GEMINI_LIVE_MEDIA_RESOLUTION", "LOW", high},
        {"GEMINI_LIVE_SCREEN_MAX_FRAME_DIMENSION", "300", sized(640)},
        {"GEMINI_LIVE_SCREEN_MAX_FRAME_DIMENSION", "4000", sized(2560)},
        {"GEMINI_LIVE_SCREEN_MAX_FRAME_DIMENSION", "+1500", sized(1500)},
        {"GEMINI_LIVE_SCREEN_MAX_FRAME_DIMENSION", "-9000000000", sized(640)},
        {"GEMINI_LIVE_SCREEN_MAX_FRAME_DIMENSION", "1500px", high},
        {"GEMINI_LIVE_SCREEN_MAX_FRAME_DIMENSION", "", high},
        {"GEMINI_LIVE_SCREEN_JPEG_QUALITY", "1", pressed(0.95)},
        {"GEMINI_LIVE_SCREEN_JPEG_QUALITY", "0.2", pressed(0.5)},
        {"GEMINI_LIVE_SCREEN_JPEG_QUALITY", "nan", pressed(0.5)},
        {"GEMINI_LIVE_SCREEN_JPEG_QUALITY", "0.7", pressed(0.7)},
        {"GEMINI_LIVE_SCREEN_JPEG_QUALITY", "high", high},
    };
    for (const auto& [name, value, expected] : cases) {
        QProcessEnvironment environment;
        environment.insert(name, value);
        EXPECT_EQ(Quality::fromEnvironment(environment), expected) << name << " " << value;
    }
}

TEST(GeminiLiveScreenQualityConfiguration, FramesKeepTheDisplaysForm)
{
    const struct {
        QSize display;
        int dimension;
        QSize frame;
    } cases[] = {{{1512, 982}, 1920, {1920, 1246}}, {{1080, 1920}, 1280, {720, 1280}},
        {{2560, 1440}, 960, {960, 540}}, {{1000, 1000}, 640, {640, 640}}};
    for (const auto& [display, dimension, frame] : cases)
        EXPECT_EQ(Quality{.maxFrameDimension = dimension}.framePixelSize(display), frame);
}

}
