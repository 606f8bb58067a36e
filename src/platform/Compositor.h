#pragma once

#include "base/Published.h"

#include <QAbstractNativeEventFilter>

#include <cstdint>

// Whether something blends windows with what is behind them. Where nothing does, the transparent
// parts of a window are black.
class Compositor : QAbstractNativeEventFilter {
public:
    Compositor();

    // Desktops start their compositor late, and let the user switch it off.
    PublishedBy<Compositor, bool> isRunning{true};

private:
    bool nativeEventFilter(const QByteArray& type, void* event, qintptr*) override;

    std::uint32_t m_selection = 0;
    std::uint8_t m_ownerChange = 0;
};
