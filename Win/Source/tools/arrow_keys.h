#pragma once

#include "platform/window/window.h"

// The keys that move the selected point or mark of a diagram.
inline bool IsArrowKey(WPARAM key) {
    return key == VK_LEFT || key == VK_RIGHT || key == VK_UP || key == VK_DOWN;
}
