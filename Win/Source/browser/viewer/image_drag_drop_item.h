#pragma once

#include <algorithm>
#include <vector>

#include "platform/base/string.h"

// The paths of the images that are dragged together.
class CImageDragDropItem {
public:
    explicit CImageDragDropItem(std::vector<CString> paths = {}) : m_paths(std::move(paths)) {}

    const std::vector<CString>& GetPaths() const { return m_paths; }
    // The first equal one; letter case counts.
    void RemovePath(const CString& path) {
        if (const auto found = std::ranges::find(m_paths, path); found != m_paths.end()) m_paths.erase(found);
    }
    void ClearPaths() { m_paths.clear(); }

private:
    std::vector<CString> m_paths;
};
