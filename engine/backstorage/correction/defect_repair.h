// Replaces the pixels that a gain map marks as defects.
#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "engine/backstorage/correction/correction_planes.h"

// The bits of a defect code: the neighbours of the same colour from which the pixel may be interpolated.
enum DefectNeighbour : std::uint16_t {
    kFarUpLeft = 0x001,
    kFarUp = 0x002,
    kFarUpRight = 0x004,
    kNearUpLeft = 0x008,
    kNearUpRight = 0x010,
    kFarLeft = 0x020,
    kFarRight = 0x040,
    kNearDownLeft = 0x080,
    kNearDownRight = 0x100,
    kFarDownLeft = 0x200,
    kFarDown = 0x400,
    kFarDownRight = 0x800,
};

// The code of a defect in the active area: those bits of its entry whose neighbours are good, and the good
// direct neighbours, or else the good diagonal ones. The gain map is left alone, since others look for its
// zeros.
std::uint16_t ComputeDefectFlags(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y);

// The cubic through the samples at -3, -1, 1 and 3 steps, evaluated at -2, 0 and 2 steps.
struct CubicAlongLine {
    CubicAlongLine(const std::uint16_t* pixel, std::ptrdiff_t step);
    double before;
    double centre;
    double after;
};

// Works down one image, in place.
class CDefectRepair {
public:
    // The advanced mode follows slanted edges through bad columns.
    explicit CDefectRepair(bool advanced) : m_advanced(advanced) {}

    // Reads three rows above and below.
    void RepairRow(const CorrectionPlanes& planes, std::int32_t y);

private:
    std::uint16_t RepairPixel(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y);
    std::uint16_t RepairInColumn(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y);
    double FollowGreen(const std::uint16_t* pixel, std::int32_t width, std::int32_t x, std::int32_t y,
                       double estimate);

    bool m_advanced;
    // By row parity: the column and the estimate of green defects, before these were clamped.
    std::array<std::vector<std::pair<std::int32_t, std::uint16_t>>, 2> m_greenEstimates;
};

// Replaces the pixels of a row whose entry in the dark table is beyond the limit.
void RepairDarkOutliers(const CorrectionPlanes& planes, std::int32_t y, std::int32_t limit);
// That limit, for an integration time in milliseconds.
std::int32_t GetDarkLimit(std::int32_t integrationTime);
// Takes what is left of a bad column's offset out of a pixel, unless it differs by `tolerance` or more.
void RepairBadColumn(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y, double tolerance);
