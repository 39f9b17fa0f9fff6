// Interpolates one band of rows. It sweeps the band from left to right, and each column passes through stages
// that run a few columns apart, so that every stage finds its neighbours finished. Flat areas take the hue of
// a 10 x 10 window; textured ones get their green by pattern recognition and red and blue by colour ratios.
#pragma once

#include <vector>

#include "engine/rawprocessing/interpolation/gradient_window.h"
#include "engine/rawprocessing/interpolation/kernels/luma_chroma_stage.h"

class CBandDemosaic {
public:
    CBandDemosaic(const CKernelParams& params, std::int32_t start, std::int32_t end);
    void ProcessBand();

    // A pixel and what lies around it: S reads the balanced mosaic, Rgb what is interpolated so far.
    struct Neighborhood {
        std::int32_t S(std::int32_t dx, std::int32_t dy) const { return sample[dx * columnStep + dy]; }
        RgbSamples& Rgb(std::int32_t dx, std::int32_t dy) const { return columns[2 + dx][row + dy]; }
        std::int32_t G(std::int32_t dx, std::int32_t dy) const { return Rgb(dx, dy)[kGreenChannel]; }

        const std::uint16_t* sample;
        std::ptrdiff_t columnStep;
        RgbSamples* const* columns;
        std::int32_t row;
    };

private:
    static constexpr std::int32_t kRingColumns = 8;

    // Of one row of the window's columns, for even and odd columns.
    struct RowStatistics {
        std::uint32_t sums[2] = {};
        std::uint32_t squares[2] = {};
        // For how many more columns the row counts as saturated.
        std::int32_t saturationMark = 0;
    };

    void CopyBalanced();
    void CountColumn(std::int32_t column, bool enters);
    void InterpolateColumn(std::int32_t column);
    void InterpolateBorder(std::int32_t column, std::int32_t firstRow, std::int32_t endRow);
    void InterpolateWithWindow(std::int32_t column, std::int32_t firstRow, std::int32_t endRow);
    // Calls visit(neighbourhood, row, state) for the textured pixels of a column, or for its red and blue
    // ones.
    template <class Visit>
    void ForTextured(std::int32_t column, bool onlyColorSites, const Visit& visit);

    const std::uint16_t* Sample(std::int32_t column, std::int32_t row) const {
        return &m_samples[column * m_columnStep + (row - m_statisticsTop)];
    }
    // Both are indexed by row - m_ringTop.
    RgbSamples* RgbColumn(std::int32_t column) { return &m_rgb[(column & (kRingColumns - 1)) * m_ringRows]; }
    PixelState* StateColumn(std::int32_t column) {
        return &m_states[(column & (kRingColumns - 1)) * m_ringRows];
    }

    const CKernelParams& m_params;
    const std::int32_t m_width;
    const std::int32_t m_height;
    // From the widest range of rows to the narrowest: those read, those in the rings, those interpolated.
    const std::int32_t m_statisticsTop;
    const std::ptrdiff_t m_columnStep;
    const std::int32_t m_ringTop;
    const std::int32_t m_ringRows;
    const std::int32_t m_top;
    const std::int32_t m_bottom;

    // The balanced mosaic, stored column by column so that the sweep reads it in order.
    std::vector<std::uint16_t> m_samples;
    std::vector<RowStatistics> m_rows;
    std::vector<RgbSamples> m_rgb;
    std::vector<PixelState> m_states;
    CLumaChromaStage m_lumaChroma;
};
