/*
 * Sweeps one band of rows from left to right and turns the balanced mosaic into RGB. After the
 * band is copied column by column, a sliding window sorts the pixels of each new column into
 * border, gradient, flat or textured, and only textured ones go through the lagging green, zipper
 * and red-blue stages. Pixels and states live in rings of eight columns, so a column must reach
 * the luma and chroma stage before its slot is used again. An object serves for one ProcessBand
 * call, as its counts and rings are not reset.
 */
#include "engine/rawprocessing/interpolation/kernels/band_demosaic.h"

#include "engine/rawprocessing/interpolation/kernels/band_kernels.h"

namespace {

constexpr std::int32_t kHalf = WindowSums::kHalf;
// Rows beyond the band: interpolated ones, bilinear ones that only serve as their neighbours, and counted
// ones.
constexpr std::int32_t kBandBorder = 3;
// For rows 100 to 200 of a tall frame, 97 to 203 are interpolated, 95 to 205 kept in the rings and
// 92 to 208 read. The ring's two extra rows serve neighbours up to two away; the widest range
// feeds the window, which reaches five rows up and four down.
constexpr std::int32_t kRingBorder = kBandBorder + 2;
constexpr std::int32_t kStatisticsBorder = kBandBorder + kHalf;
// Columns at the sides that are interpolated bilinearly.
constexpr std::int32_t kBorderColumns = 7;

}  // namespace

CBandDemosaic::CBandDemosaic(const CKernelParams& params, std::int32_t start, std::int32_t end)
    : m_params(params),
      m_width(params.output.width),
      m_height(params.output.height),
      m_statisticsTop(std::max(start - kStatisticsBorder, 0)),
      m_columnStep(std::min(end + kStatisticsBorder, m_height) - m_statisticsTop),
      m_ringTop(std::max(start - kRingBorder, 0)),
      m_ringRows(std::min(end + kRingBorder, m_height) - m_ringTop),
      m_top(std::max(start - kBandBorder, 0)),
      m_bottom(std::min(end + kBandBorder, m_height)),
      m_samples(m_width * m_columnStep),
      m_rows(m_columnStep),
      m_rgb(kRingColumns * m_ringRows),
      m_states(kRingColumns * m_ringRows, PixelState::kBorder),
      m_lumaChroma(params, m_top, m_bottom, start, end) {}

template <class Visit>
void CBandDemosaic::ForTextured(std::int32_t column, bool onlyColorSites, const Visit& visit) {
    // Also turns away columns before 0 or past the end, which the lagging stages ask for while the
    // sweep starts and drains.
    if (column < kBorderColumns || column >= m_width - kBorderColumns) return;
    RgbSamples* const columns[] = {RgbColumn(column - 2), RgbColumn(column - 1), RgbColumn(column),
                                   RgbColumn(column + 1), RgbColumn(column + 2)};
    PixelState* const states = StateColumn(column);
    const std::int32_t step = onlyColorSites ? 2 : 1;
    // Colour sites have an even sum of row and column, so the two may change places in
    // FirstColorSite.
    for (std::int32_t row = onlyColorSites ? FirstColorSite(m_top, column) : m_top; row < m_bottom;
         row += step) {
        PixelState& state = states[row - m_ringTop];
        if (state < PixelState::kTextured) continue;
        visit(Neighborhood{Sample(column, row), m_columnStep, columns, row - m_ringTop}, row, state);
    }
}

void CBandDemosaic::ProcessBand() {
    CopyBalanced();
    for (std::int32_t column = 0; column < std::min(WindowSums::kSize, m_width); ++column) {
        CountColumn(column, true);
    }
    constexpr std::int32_t finishedLag = 4;
    // At column 20 green edges are done at 19, zippers at 17, red and blue at 16. Column 16 looks
    // at 14 to 18, so 14 to 20 must be present, seven of the ring's eight. For 19 the rightmost
    // pointer names column 21, whose slot still holds 13, so the green stage can rely on only one
    // column to its right.
    for (std::int32_t column = 0; column < m_width + finishedLag; ++column) {
        if (column < m_width) InterpolateColumn(column);
        ForTextured(column - 1, true, [](const Neighborhood& pixel, std::int32_t, PixelState& state) {
            if (!band_kernels::InterpolateGreenEdge(pixel)) state = PixelState::kUndecidedGreen;
        });
        ForTextured(column - 3, true, [](const Neighborhood& pixel, std::int32_t, PixelState& state) {
            if (state == PixelState::kUndecidedGreen) state = band_kernels::DetectZipper(pixel);
        });
        const std::int32_t finished = column - finishedLag;
        ForTextured(finished, false,
                    [finished](const Neighborhood& pixel, std::int32_t row, PixelState state) {
                        band_kernels::InterpolateRedBlue(pixel, finished, row, state);
                    });
        // The window moves after its use: at column 5 it covers 0 to 9, then 0 leaves and 10
        // enters for column 6.
        if (column >= kHalf && column + kHalf < m_width) {
            CountColumn(column - kHalf, false);
            CountColumn(column + kHalf, true);
        }
        if (finished < 0) continue;
        const std::int32_t first = m_top - m_ringTop;
        // The states come from one column further back. For column 0 that is slot 7, which still
        // has the border state from the constructor because column 7 is yet to come.
        m_lumaChroma.ConvertFilterSharpen(finished, RgbColumn(finished) + first,
                                          StateColumn(finished - 1) + first);
    }
    m_lumaChroma.Finish();
}

// In tiles, so that both the rows that are read and the columns that are written stay in the cache.
void CBandDemosaic::CopyBalanced() {
    constexpr std::int32_t tileColumns = 32;
    for (std::int32_t left = 0; left < m_width; left += tileColumns) {
        const std::int32_t right = std::min(left + tileColumns, m_width);
        for (std::int32_t i = 0; i < m_columnStep; ++i) {
            const std::int32_t row = m_statisticsTop + i;
            const std::uint16_t* const input = m_params.input + row * m_params.inputStride;
            const double gains[] = {m_params.gains[ChannelAt(row, 0)], m_params.gains[ChannelAt(row, 1)]};
            for (std::int32_t column = left; column < right; ++column) {
                m_samples[column * m_columnStep + i] = ClampToSample(input[column] * gains[column & 1]);
            }
        }
    }
}

void CBandDemosaic::CountColumn(std::int32_t column, bool enters) {
    const std::uint16_t* samples = Sample(column, m_statisticsTop);
    // Multiplying by UINT32_MAX subtracts modulo 2^32, so a leaving sample cancels exactly what it
    // added.
    const std::uint32_t sign = enters ? 1 : UINT32_MAX;
    for (RowStatistics& row : m_rows) {
        const std::uint32_t sample = *samples++;
        row.sums[column & 1] += sign * sample;
        row.squares[column & 1] += sign * WindowSums::Square(sample);
        // A sample that enters after column 5 is in the window for columns 6 to 15, ten in all;
        // InterpolateWithWindow counts the mark down by one in each.
        if (enters && sample == kSaturated) row.saturationMark = WindowSums::kSize;
    }
}

void CBandDemosaic::InterpolateColumn(std::int32_t column) {
    const std::int32_t first = std::max(m_top, kHalf);
    const std::int32_t end = std::min(m_bottom, m_height - kHalf);
    if (column < kBorderColumns || column >= m_width - kBorderColumns || first >= end) {
        return InterpolateBorder(column, m_ringTop, m_ringTop + m_ringRows);
    }
    InterpolateBorder(column, m_ringTop, first);
    InterpolateWithWindow(column, first, end);
    InterpolateBorder(column, end, m_ringTop + m_ringRows);
}

void CBandDemosaic::InterpolateBorder(std::int32_t column, std::int32_t firstRow, std::int32_t endRow) {
    const auto sample = [this](std::int32_t x, std::int32_t y) { return *Sample(x, y); };
    // The test is against the frame, not the band; the copied rows beyond the ring supply the
    // neighbours at its ends.
    const auto exists = [this](std::int32_t x, std::int32_t y) { return m_params.output.Holds(x, y); };
    for (std::int32_t row = firstRow; row < endRow; ++row) {
        std::ranges::copy(InterpolateBilinearPixel(column, row, sample, exists),
                          RgbColumn(column)[row - m_ringTop].begin());
        StateColumn(column)[row - m_ringTop] = PixelState::kBorder;
    }
}

void CBandDemosaic::InterpolateWithWindow(std::int32_t column, std::int32_t firstRow, std::int32_t endRow) {
    WindowSums window;
    std::int32_t lastSaturatedRow = -1;
    const auto count = [&](std::int32_t row, std::uint32_t sign) {
        RowStatistics& statistics = m_rows[row - m_statisticsTop];
        for (std::int32_t parity = 0; parity < 2; ++parity) {
            window.sums[SiteAt(row, parity)] += sign * statistics.sums[parity];
            window.squares[SiteAt(row, parity)] += sign * statistics.squares[parity];
        }
        // A row is counted in once per column, hence the countdown here. A saturated row 50 enters
        // at row 46 and bars the flat case up to row 60, though the window drops it at 56.
        if (sign != 1 || statistics.saturationMark == 0) return;
        --statistics.saturationMark;
        lastSaturatedRow = row + WindowSums::kSize;
    };
    for (std::int32_t row = firstRow - kHalf; row < firstRow + kHalf; ++row) {
        count(row, 1);
    }
    // Each row tests its own two sites and goes by the previous row's result for the others.
    bool textured[] = {window.IsTextured(0), window.IsTextured(1), window.IsTextured(2),
                       window.IsTextured(3)};
    CGradientWindow gradients;
    if (m_params.gradientTest) {
        gradients.Begin(Sample(column - kHalf, firstRow - kHalf), 1, m_columnStep, firstRow - kHalf,
                        column - kHalf);
    }

    // Only this column is at hand, so the kernels called here must use Rgb with dx 0.
    RgbSamples* const columns[] = {nullptr, nullptr, RgbColumn(column)};
    for (std::int32_t row = firstRow; row < endRow; ++row) {
        if (row > firstRow) {
            count(row - kHalf - 1, UINT32_MAX);
            count(row + kHalf - 1, 1);
            if (m_params.gradientTest) gradients.Advance();
        }
        const int site = SiteAt(row, column);
        textured[site] = window.IsTextured(site);
        textured[site ^ 1] = window.IsTextured(site ^ 1);
        const Neighborhood pixel{Sample(column, row), m_columnStep, columns, row - m_ringTop};
        PixelState& state = StateColumn(column)[row - m_ringTop];
        if (m_params.gradientTest && band_kernels::IsGradientArea(window, gradients)) {
            state = PixelState::kGradient;
            band_kernels::InterpolateGradient(pixel, site, window);
        } else if (row > lastSaturatedRow && !(textured[0] | textured[1] | textured[2] | textured[3])) {
            state = PixelState::kFlat;
            band_kernels::InterpolateFlat(pixel, site, window);
        } else {
            state = PixelState::kTextured;
            // A site whose own samples show no texture takes the mosaic value unchanged. The state
            // kTextured is what lets ForTextured bring the pixel to the later stages.
            band_kernels::WriteTextured(
                pixel, site,
                textured[site] ? band_kernels::SuppressOutlier(pixel, site, window, textured[3 - site])
                               : pixel.S(0, 0));
        }
    }
}
