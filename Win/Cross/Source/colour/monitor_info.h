#pragma once

#include <vector>

#include "platform/base/string.h"
#include "platform/window/geometry.h"

// One monitor, with the file of its colour profile, which may be empty.
class CMonitorInfo {
public:
    CMonitorInfo() = default;
    CMonitorInfo(const CRect& rectangle, const CString& profile)
        : m_rectangle(rectangle), m_profile(profile) {}

    // In screen coordinates.
    const CRect& GetRectangle() const { return m_rectangle; }
    const CString& GetProfileName() const { return m_profile; }

private:
    CRect m_rectangle;
    CString m_profile;
};

// All monitors; the preview window keeps the list. For the main thread.
inline std::vector<CMonitorInfo> gMonitorList;
