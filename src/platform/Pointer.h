#pragma once

#include <cstdint>

// Also while a window manager or another program has the pointer.
bool isPointerButtonHeld();

// Over that window of whatever program, or its frame, where nothing else covers it.
bool isPointerOver(std::uint32_t window);
