// What the correction stages of a bank back's image work on.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"

// Lower entries of a gain map mark defects.
constexpr std::uint16_t kLowestGain = 4096;

constexpr bool IsGain(std::uint16_t entry) {
    return entry >= kLowestGain;
}

// A Bayer image and its calibration tables, all with the same row length. It owns nothing; each table may be
// null. The active area keeps at least three samples from every edge.
struct CorrectionPlanes {
    std::uint16_t* image = nullptr;
    std::int32_t width = 0;
    std::int32_t height = 0;
    CXRect area;
    std::uint16_t* gainMap = nullptr;
    const std::uint16_t* darkTable = nullptr;
    const std::uint16_t* blackShot = nullptr;
    // Rows that the tables have, and the image has not, above the active area.
    std::int32_t tableGap = 0;

    std::uint16_t* Row(std::int32_t y) const { return image + std::ptrdiff_t{y} * width; }
    std::ptrdiff_t TableRowStart(std::int32_t y) const {
        return std::ptrdiff_t{y < area.m_top ? y : y + tableGap} * width;
    }
    std::uint16_t* GainRow(std::int32_t y) const { return gainMap + TableRowStart(y); }
    const std::int16_t* DarkRow(std::int32_t y) const {
        return reinterpret_cast<const std::int16_t*>(darkTable + TableRowStart(y));
    }
    bool IsActiveRow(std::int32_t y) const { return y >= area.m_top && y < area.m_bottom; }
    bool IsActive(std::int32_t x, std::int32_t y) const {
        return IsActiveRow(y) && x >= area.m_left && x < area.m_right;
    }
    bool IsGoodPixel(std::int32_t x, std::int32_t y) const { return IsActive(x, y) && IsGain(GainRow(y)[x]); }
};

// Lets a filter that goes down the image write in place, and still read the rows above as they were.
class CRowHistory {
public:
    static constexpr std::int32_t kReach = 4;

    // Before the filter changes that row; rows follow each other without gaps.
    void Keep(const CorrectionPlanes& planes, std::int32_t y) {
        if (m_rows.empty()) m_first = y;
        m_rows.resize(std::size_t(kReach + 1) * planes.width);
        std::copy_n(planes.Row(y), planes.width, &m_rows[Start(planes, y)]);
        m_last = y;
    }
    // At most kReach rows above the last one kept.
    const std::uint16_t* Row(const CorrectionPlanes& planes, std::int32_t y) const {
        return y >= m_first && y <= m_last ? &m_rows[Start(planes, y)] : planes.Row(y);
    }

private:
    static std::size_t Start(const CorrectionPlanes& planes, std::int32_t y) {
        return std::size_t(y % (kReach + 1)) * planes.width;
    }

    std::vector<std::uint16_t> m_rows;
    std::int32_t m_first = 0;
    std::int32_t m_last = -1;
};
