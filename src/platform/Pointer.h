#pragma once

// Also while a window manager or another program has the pointer.
bool isPointerButtonHeld();
