// The active area cut into cells. Frames of a series are stored cell after cell, so that all frames of a few
// cells fit into memory at once.
#pragma once

#include <vector>

#include "engine/spare/service/sensor_plane.h"

class CCellGrid {
public:
    // The cells' sides are rounded up to even numbers.
    CCellGrid(const SensorRect& active, int cellWidth, int cellHeight);

    int GetCellCount() const { return m_columns * m_rows; }
    std::size_t GetCellSize() const { return std::size_t(m_cellWidth) * m_cellHeight; }

    // Each sample is multiplied by the gain of its phase.
    std::vector<std::uint16_t> CopyCellsOut(const SensorPlane& image,
                                            const std::array<double, 4>& gains) const;
    void CopyCellIn(std::span<const std::uint16_t> samples, const SensorPlane& image, int cell) const;

private:
    // Clipped to the frame's width and the active rows.
    SensorRect GetCellRect(int cell, const SensorPlane& image) const;

    SensorRect m_active;
    int m_cellWidth;
    int m_cellHeight;
    int m_columns;
    int m_rows;
};

// Dust that moved between the frames only ever darkens, so each sample becomes the mean of its brighter half.
void AverageBrightFrames(std::span<const std::uint16_t* const> frames, std::span<std::uint16_t> result);
