/*
 * Interpolates the pass area row by row and corrects each row once the one below it exists. For a
 * pixel, the guard has the first say, then the flat test, and the edge interpolation takes the
 * rest. Sliding sums and two rows of flags carry state from row to row, so rows must run in order
 * from the top. Corrections read luma, chroma and greens as they were before any correction; the
 * corrected rows therefore wait in a ring of three buffers before they replace the output.
 */
#include "engine/rawprocessing/interpolation/adaptive/window_pass.h"

#include "engine/rawprocessing/interpolation/interpolate_cfa.h"
#include "engine/rawprocessing/interpolation/rows.h"

namespace {

constexpr std::int32_t kHalf = WindowSums::kHalf;
constexpr std::int32_t kSize = WindowSums::kSize;

}  // namespace

CAdaptiveWindowPass::CAdaptiveWindowPass(const CInterpolationPass& pass)
    : m_pass(pass),
      m_window(pass, kSize),
      m_edges(pass),
      m_guard(pass),
      m_lumaChroma(std::size_t{3} * pass.m_nWidth) {
    std::ranges::fill(m_flags, std::vector<std::uint8_t>(pass.m_nWidth));
    std::ranges::fill(m_delayed, std::vector<std::uint16_t>(std::size_t{3} * pass.m_nWidth));
}

bool CAdaptiveWindowPass::Run(const ProgressStage& progress) {
    const std::int32_t height = m_pass.m_nHeight;
    // The sliding window needs at least its own size in both directions, so a smaller area is
    // bilinear throughout.
    if (std::min(m_pass.m_nWidth, height) < kSize) {
        return ForRows(0, height, [&](std::int32_t y) {
            for (std::int32_t x = 0; x < m_pass.m_nWidth; ++x) {
                m_pass.InterpolateBilinearAt(x, y);
            }
        });
    }
    // Row 0 has no previous row, so the other flag buffer stands in for it: -1 & 1 is 1. It takes
    // the marks of the rows that the first window covers.
    for (std::int32_t row = 0; row < kSize; ++row) {
        MarkSaturation(row, Flags(-1));
    }
    for (std::int32_t y = 0; y < height; ++y) {
        if (y % 100 == 0 && !progress.Report(y, height)) return false;
        BeginRow(y);
        InterpolateRow(y);
        ConvertRow(y);
        // Row y has just been converted, which puts row y - 1 in the middle of m_lumaChroma. Row 0
        // has nothing above it and stays uncorrected.
        if (y >= 2) CorrectWithDelay(y - 1);
        // Row y + kHalf enters the window with the next pixel row. Marked only after row y is
        // done, its count cannot disturb the pixels of row y.
        if (y >= kHalf && y + kHalf < height) MarkSaturation(y + kHalf, Flags(y));
    }
    return true;
}

// --- Interpolating ---

// This also drops the column's other marks.
void CAdaptiveWindowPass::MarkSaturation(std::int32_t row, std::uint8_t* flags) const {
    for (std::int32_t x = 0; x < m_pass.m_nWidth; ++x) {
        // One more than the window size, because the count drops before its first use. A sample of
        // row 10 is marked after row 5, counts 10 in row 6 and 1 in row 15, the last row whose
        // window starts at or above it.
        if (*m_pass.Raw(x, row) == kSaturated) flags[x] = kSize + 1;
    }
}

void CAdaptiveWindowPass::CountDownSaturation(std::int32_t column, std::int32_t y) {
    const std::int32_t countdown = Flags(y - 1)[column] & kSaturationCountdown;
    if (countdown <= 1) return;
    Flags(y)[column] = static_cast<std::uint8_t>(countdown - 1);
    // For a count in column 12, no pixel before column 22 is flat. Columns come in rising order,
    // so the end never moves back within the row.
    m_saturationEnd = column + kSize;
}

void CAdaptiveWindowPass::BeginRow(std::int32_t y) {
    std::ranges::fill(m_flags[y & 1], 0);
    m_saturationEnd = 0;
    // Takes the columns of the first window; BeginPixel adds one whenever the window moves.
    // Together they reach all columns, and one left out would lose its count for the rows below.
    for (std::int32_t column = 0; column < kSize; ++column) {
        CountDownSaturation(column, y);
    }
    m_window.MoveToRow(WindowStart(y, m_pass.m_nHeight));
    m_edges.BeginRow(y, Flags(y), Flags(y - 1));
    if (m_pass.m_nOptions & kGradientTest) m_guard.BeginRow(y);
}

bool CAdaptiveWindowPass::BeginPixel(std::int32_t x, std::int32_t y) {
    const std::int32_t left = WindowStart(x, m_pass.m_nWidth);
    const bool moved = m_window.MoveToColumn(left);
    if (moved) CountDownSaturation(left + kSize - 1, y);
    const WindowSums& window = m_window.Get();
    // Near the left and right borders the window stands still, and the result of the last pixel is
    // kept.
    if (moved || x == 0)
        m_isFlat =
            !window.IsTextured(0) && !window.IsTextured(1) && !window.IsTextured(2) && !window.IsTextured(3);
    return (m_pass.m_nOptions & kGradientTest) && m_guard.Judge(x, window, m_pass.m_Output.Pixel(x, y));
}

bool CAdaptiveWindowPass::IsFlat(std::int32_t x, std::int32_t y) {
    // A failure sticks until the window moves: if pixel 2 fails in the first window, the later
    // pixels of that window fail too. The mean of the pixel's own colour must reach 256 because
    // InterpolateFlat divides by it, and small integers make a coarse ratio.
    m_isFlat =
        m_isFlat && m_window.Get().sums[SiteAt(y, x)] / WindowSums::kCount >= 256 && x >= m_saturationEnd;
    return m_isFlat;
}

// Constant hue: the sample gives the brightness, the window, of `count` samples for each site, the colour.
void CAdaptiveWindowPass::InterpolateFlat(std::int32_t x, std::int32_t y, const WindowSums& window,
                                          std::uint32_t count) const {
    const int site = SiteAt(y, x);
    const std::uint32_t value = *m_pass.Raw(x, y);
    // A mean and a sample have 16 bits each, so their product fits 32 unsigned bits. The lower
    // limit of 1 avoids a division by zero.
    const auto scale = [&, own = std::max(window.sums[site] / count, 1u)](
                           std::uint32_t mean) -> std::int64_t { return mean * value / own; };
    std::uint16_t* const pixel = m_pass.m_Output.Pixel(x, y);
    pixel[kRedChannel] = m_pass.Balance(site == 0 ? value : scale(window.sums[0] / count), kRedChannel);
    // A green site averages its sample with what the other green predicts. For a sample of 1200,
    // an own mean of 1000 and another of 1010, that is (1212 + 1200 + 1) >> 1 = 1206.
    pixel[kGreenChannel] =
        m_pass.Balance(IsGreenSite(x, y) ? (scale(window.sums[3 - site] / count) + value + 1) >> 1
                                         : scale((window.GreenSum() / count + 1) >> 1),
                       kGreenChannel);
    pixel[kBlueChannel] = m_pass.Balance(site == 3 ? value : scale(window.sums[3] / count), kBlueChannel);
}

void CAdaptiveWindowPass::InterpolateEdge(std::int32_t x, std::int32_t y, const WindowSums* window) {
    // CorrectRow passes over a pixel that has neither this mark nor a zipper.
    Flags(y)[x] |= kEdgeDirected;
    m_edges.InterpolatePixelEdgeDirected(x, window);
}

void CAdaptiveWindowPass::InterpolateRow(std::int32_t y) {
    for (std::int32_t x = 0; x < m_pass.m_nWidth; ++x) {
        if (BeginPixel(x, y)) continue;
        if (IsFlat(x, y)) {
            InterpolateFlat(x, y, m_window.Get(), WindowSums::kCount);
        } else {
            InterpolateEdge(x, y, &m_window.Get());
        }
    }
}

// --- Correcting ---

void CAdaptiveWindowPass::ConvertRow(std::int32_t y) {
    std::shift_left(m_lumaChroma.begin(), m_lumaChroma.end(), m_pass.m_nWidth);
    for (std::int32_t x = 0; x < m_pass.m_nWidth; ++x) {
        m_lumaChroma[2 * m_pass.m_nWidth + x] = m_pass.ToLumaChromaPixel(m_pass.m_Output.Pixel(x, y));
    }
}

// What still waits when the pass ends is dropped.
void CAdaptiveWindowPass::CorrectWithDelay(std::int32_t y) {
    const std::int32_t width = m_pass.m_nWidth;
    const auto delayed = [&](std::int32_t row) {
        return RgbImage::Packed(m_delayed[row % 3].data(), width, 1);
    };
    // The output keeps the uncorrected row, since FindZipper reads greens up to two rows above its
    // own. Row y - 2 is out of reach once row y is done, and its buffer is the one that row y + 1
    // takes.
    CopyPixels(m_pass.m_Output.Part(0, y, width, 1), delayed(y));
    CorrectRow(y, delayed(y));
    if (y > 2) CopyPixels(delayed(y - 2), m_pass.m_Output.Part(0, y - 2, width, 1));
}

int CAdaptiveWindowPass::FindZipper(std::int32_t x, std::int32_t y) const {
    const auto green = GreensAround(m_pass.m_Output, m_pass.m_Output.Pixel(x, y));
    // The row two below is not there yet, and counts as going on with the zigzag.
    const bool vertical = y >= 2 && IsZigzag(green(0, -2), green(0, -1), green(0, 0), green(0, 1),
                                             green(0, -1) < green(0, 0) ? INT32_MAX : -1);
    const bool horizontal = x > 1 && x < m_pass.m_nWidth - 2 &&
                            IsZigzag(green(-2, 0), green(-1, 0), green(0, 0), green(1, 0), green(2, 0));
    return vertical * kVerticalZipper + horizontal * kHorizontalZipper;
}

std::int32_t CAdaptiveWindowPass::Around::SmoothLuma(int zipper) const {
    // Weights of 1, 2 and 1: lumas of 100, 140 and 100 give 120, which levels a zigzag. With both
    // directions the centre still counts for half.
    const std::int32_t vertical = pixel[-rowStep].luma + 2 * pixel->luma + pixel[rowStep].luma;
    const std::int32_t horizontal = pixel[-1].luma + 2 * pixel->luma + pixel[1].luma;
    switch (zipper) {
        case kVerticalZipper:
            return vertical >> 2;
        case kHorizontalZipper:
            return horizontal >> 2;
        case kVerticalZipper | kHorizontalZipper:
            return (vertical + horizontal) >> 3;
        default:
            return pixel->luma;
    }
}

namespace {

// Looks for a line of false colour across the direction (dx, dy): one colour difference is a peak against
// both sides in all three pixels of the line, or in all but one comparison at its ends. Odd lines can have a
// peak of blue, even ones of red, and an edge either. Then both differences are taken from the pixels beside
// it.
template <class Around>
bool RemoveChromaPeak(const Around& at, std::int32_t dx, std::int32_t dy, bool isOdd, LumaChroma& color) {
    const auto sumLumas = [&](std::int32_t side) {
        return at(side * dx - dy, side * dy - dx).luma + at(side * dx, side * dy).luma +
               at(side * dx + dy, side * dy + dx).luma;
    };
    const bool isEdge = sumLumas(1) > 2 * sumLumas(-1) || sumLumas(-1) > 2 * sumLumas(1);
    const auto countHigher = [&](int k, std::int32_t along) {
        const std::int32_t x = along * dy;
        const std::int32_t y = along * dx;
        return (at(x, y).chroma[k] > at(x + dx, y + dy).chroma[k]) +
               (at(x, y).chroma[k] > at(x - dx, y - dy).chroma[k]);
    };
    for (int k = 0; k < 2; ++k) {
        // The centre pixel must exceed both sides, and the two ends must win three of their four
        // comparisons, so a lone coloured pixel does not count as a line.
        if (!(isEdge || isOdd == (k == 0)) || countHigher(k, 0) < 2 ||
            countHigher(k, -1) + countHigher(k, 1) < 3)
            continue;
        // The higher side is the smallest change that removes the peak. Sides of 10 and 14 around
        // a peak of 40 give 14, while the other difference takes its lower side.
        color.chroma[k] = std::max(at(-dx, -dy).chroma[k], at(dx, dy).chroma[k]);
        color.chroma[1 - k] = std::min(at(-dx, -dy).chroma[1 - k], at(dx, dy).chroma[1 - k]);
        return true;
    }
    return false;
}

}  // namespace

void CAdaptiveWindowPass::CorrectRow(std::int32_t y, const RgbImage& corrected) {
    // The first and last columns lack a neighbour for the 3 x 3 surroundings and keep their
    // values.
    for (std::int32_t x = 1; x < m_pass.m_nWidth - 1; ++x) {
        const int zipper = FindZipper(x, y);
        if (zipper == 0 && !(Flags(y)[x] & kEdgeDirected)) continue;
        const Around at = GetAround(x);
        LumaChroma color{at.SmoothLuma(zipper), at(0, 0).chroma};
        if (m_pass.m_nOptions & kGradientTest) {
            for (int k = 0; k < 2; ++k) {
                const auto [lowest, highest] = std::ranges::minmax(at.DirectChroma(k));
                // Limits the colour to the range of the four direct neighbours: with 10, 12, 15
                // and 20 around it, 40 becomes 20.
                color.chroma[k] = std::clamp(color.chroma[k], lowest, highest);
            }
        } else if (!RemoveChromaPeak(at, 1, 0, x & 1, color)) {
            // Only one line is removed from a pixel: rows are searched only if no column was
            // found.
            RemoveChromaPeak(at, 0, 1, y & 1, color);
        }
        m_pass.FromLumaChroma(color, corrected.Pixel(x, 0));
    }
}
