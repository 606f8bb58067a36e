#pragma once

#include <QDateTime>
#include <QRect>

#include <optional>

// The display that is being shared, for the debug view.
struct GeminiLiveSharedScreenDebugInfo {
    QString displayName;
    quint32 displayID = 0;
    QRect screenFrame;
    QRect visibleFrame; // without the desktop's own bars
    std::optional<QSize> capturePixelSize;
    std::optional<QDateTime> lastFrameDate;
    std::optional<qsizetype> lastFrameByteCount;

    bool operator==(const GeminiLiveSharedScreenDebugInfo&) const = default;
};
