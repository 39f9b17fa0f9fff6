// Overview pictures of the active area for the operator, one pixel for each block of 16 x 16, and the blocks
// that look dirty. The calibration owns it.
#pragma once

#include <vector>

#include "engine/spare/service/defects/pixel_bitmap.h"
#include "engine/spare/service/sensor_plane.h"

class CLightGrid;
class CSensorDefects;

class CCDBlockMap {
public:
    using Colour = std::array<std::uint8_t, 3>;
    static constexpr int kBlockSize = 16;
    // The planes before it show the white, red, green and blue frames.
    static constexpr int kDarkPlane = 4;

    explicit CCDBlockMap(const SensorRect& active);

    int GetColumns() const { return m_dirty.GetWidth(); }
    int GetRows() const { return m_dirty.GetHeight(); }
    const std::vector<Colour>& GetColourPlane(int plane) const { return m_colours[plane]; }
    const std::vector<std::uint8_t>& GetFlatPlane() const { return m_flat; }
    const CPixelBitmap& GetDefectBlocks() const { return m_defectBlocks; }
    const CPixelBitmap& GetDirtyBlocks() const { return m_dirty; }
    // For each block the rounds in which it was clean, with bit 7 set when the last was one.
    const std::vector<std::uint8_t>& GetCleanRounds() const { return m_cleanRounds; }

    void ClearDirtyBlocks() { m_dirty.Clear(); }
    void ClearCleanRounds() { std::ranges::fill(m_cleanRounds, 0); }
    // Marks the blocks that are darker than their surroundings. The means are those of all others, if any.
    void BlockPhaseMeans(const SensorPlane& image, const CSensorDefects& defects, PhaseMeans& means);
    // Ends a round, and returns its dirty blocks.
    int CountMarked();

    // Each shows the difference from a reference around mid grey.
    void DrawDarkShadingMap(const SensorPlane& dark, const CSensorDefects& defects);
    void DrawColorBlockMap(const SensorPlane& image, const PhaseMeans& reference, int plane, int scale);
    // The grid, which may be null, is shown in place of the gains.
    void DrawFlatBlockMap(const SensorPlane& flat, const CLightGrid* grid, const CSensorDefects& defects);
    // With `withNeighbours` a cluster is drawn larger.
    void DrawDefectBlockBitmap(const CSensorDefects& defects, bool withNeighbours);

private:
    int GetBlockCount() const { return GetColumns() * GetRows(); }
    SensorRect GetBlockRect(int block) const;

    SensorRect m_active;
    CPixelBitmap m_dirty;
    CPixelBitmap m_defectBlocks;
    std::vector<std::uint8_t> m_cleanRounds;
    std::vector<std::uint8_t> m_flat;
    std::array<std::vector<Colour>, 5> m_colours;
};
