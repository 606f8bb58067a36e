#pragma once

#include "SharedScreen.h"
#include "base/Task.h"

#include <QSize>

// What a live session sees. All calls and events are on the main thread.
class LiveScreen {
public:
    class Listener {
    public:
        virtual ~Listener() = default;
        // At most one a second.
        virtual void onJPEGFrame(const QByteArray& jpeg) = 0;
        // The user has changed what may be seen, and earlier frames may show more.
        virtual void onVisibilityChanged() { }
        // A running capture ended by itself. Stop it before a new start.
        virtual void onStoppedWithError(const QString& message) = 0;
    };
    virtual ~LiveScreen() = default;

    // What the next captures show, by its number. Without it: the display under the pointer.
    virtual void preferScreen(std::optional<quint32> number) = 0;
    // Returns once the capture runs. Throws the text for the user, or Cancelled when stop() came
    // first.
    virtual Task<> start(Listener& listener, std::stop_token stop) = 0;
    // No event comes afterwards.
    virtual void stop() = 0;
    // A screen that stands still gives no frames by itself.
    virtual void requestFrame() = 0;
    // Absent while nothing is captured.
    virtual std::optional<SharedScreen> selectedScreen() const = 0;
    virtual std::optional<QSize> selectedCapturePixelSize() const = 0;
};
