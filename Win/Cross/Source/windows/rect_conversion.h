#pragma once

#include "engine/foundation/geometry/xrect.h"
#include "platform/window/geometry.h"

// The engine's rectangle and that of windows.
inline CRect ToCRect(const CXRect& rect) {
    return {rect.m_left, rect.m_top, rect.m_right, rect.m_bottom};
}
inline CXRect ToCXRect(const CRect& rect) {
    return {rect.left, rect.top, rect.right, rect.bottom};
}
