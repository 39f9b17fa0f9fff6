/*
 * Interpolates pixels by following the pattern of the greens around them and then carrying colour
 * over by ratios. Rows must be begun from top to bottom and pixels taken from left to right,
 * because later pixels build on sites prepared by earlier ones. BeginRow smooths the greens some
 * rows ahead; each pixel then prepares the red and blue sites near it, checks its green against
 * neighbours of the same colour, and fills in what is missing. A ring of three rows keeps the
 * values from before that check.
 */
#include "engine/rawprocessing/interpolation/adaptive/edge_directed.h"

#include "engine/rawprocessing/interpolation/interpolate_cfa.h"
#include "engine/rawprocessing/interpolation/ratio_lines.h"

namespace {

// Pixels so near the sides of the pass area are interpolated bilinearly.
constexpr std::int32_t kLeadingBorder = 10;
// Wider than the leading border.
constexpr std::int32_t kTrailingBorder = 13;
// The estimate of the site two rows down reads greens two rows below that.
constexpr std::int32_t kRowsAhead = 4;

}  // namespace

CEdgeDirected::CEdgeDirected(const CInterpolationPass& pass) : m_pass(pass) {}

void CEdgeDirected::BeginRow(std::int32_t y, std::uint8_t* flags, const std::uint8_t* previousFlags) {
    m_y = y;
    m_flags = flags;
    m_previousFlags = previousFlags;
    // Reuses the slot of the row three above, so rows y - 1 and y - 2 stay available to the green
    // check.
    m_results[y % 3].assign(m_pass.m_nWidth, std::nullopt);
    // The counter carries on from row to row, so each row is smoothed once. The last row is left
    // out because the diagonal filter needs a row below.
    for (; m_rowsWithGreens <= std::min(y + kRowsAhead, m_pass.m_nHeight - 2); ++m_rowsWithGreens) {
        const std::int32_t row = m_rowsWithGreens;
        for (std::int32_t x = 1 + row % 2; x < m_pass.m_nWidth - 1; x += 2) {
            m_pass.m_Output.Pixel(x, row)[kGreenChannel] =
                m_pass.Balance(SmoothGreenDiagonal(m_pass.Raw(x, row), m_pass.m_nSourcePitch), kGreenChannel);
        }
    }
}

void CEdgeDirected::InterpolatePixelEdgeDirected(std::int32_t x, const WindowSums* window) {
    if (std::min(x, m_y) < kLeadingBorder || x >= m_pass.m_nWidth - kTrailingBorder ||
        m_y >= m_pass.m_nHeight - kTrailingBorder) {
        return m_pass.InterpolateBilinearAt(x, m_y);
    }
    PrepareColorSites(x);
    std::uint16_t* const pixel = m_pass.m_Output.Pixel(x, m_y);
    // Recorded before the check changes the green, so that a correction does not feed into the
    // checks of later pixels.
    m_results[m_y % 3][x] = Rgb{pixel[0], pixel[1], pixel[2]};
    if (!IsGreenSite(x, m_y)) CheckGreenByRatios(x);
    // The window's colour is final if it is taken; otherwise red and blue come from the
    // neighbours. Both need the checked green.
    if (window && (m_pass.m_nOptions & kWindowCheck) && TakeColorFromWindow(x, *window)) return;
    FillRedBlue(pixel, x, m_y, [&](std::int32_t dx, std::int32_t dy, int channel) {
        return TransferRatio(m_pass.m_Output.Pixel(x + dx, m_y + dy), pixel, channel);
    });
}

// Those of the pixel's 3 x 3 neighbourhood that are not finished yet.
void CEdgeDirected::PrepareColorSites(std::int32_t x) {
    for (std::int32_t column = x - 1; column <= x + 1; ++column) {
        if (m_flags[column] & kColorSitePrepared) continue;
        m_flags[column] |= kColorSitePrepared;
        // A green site on this row has a red or blue one directly below, so each column has one
        // such site in this row or the next.
        const std::int32_t row = m_y + IsGreenSite(column, m_y);
        // In this row, sites to the left are already done, and a set flag in the row above means
        // that it prepared this site as its lower neighbour.
        if (row == m_y && (column < x || (m_previousFlags[column] & kColorSitePrepared))) continue;
        m_pass.m_Output.Pixel(column, row)[OwnChannel(row)] =
            static_cast<std::uint16_t>(EstimateGreenAt(column, row).own);
    }
}

// Also stores the green in the output, despite being const; the own colour is only returned, and
// the caller decides whether to store it.
ColorSite CEdgeDirected::EstimateGreenAt(std::int32_t x, std::int32_t y) const {
    std::uint16_t* const pixel = m_pass.m_Output.Pixel(x, y);
    pixel[kGreenChannel] =
        static_cast<std::uint16_t>(EstimateGreenByPattern(GreensAround(m_pass.m_Output, pixel)));
    return {m_pass.Balance(*m_pass.Raw(x, y), OwnChannel(y)), pixel[kGreenChannel]};
}

// Falls back to the output where nothing was recorded, as for pixels done bilinearly. Valid for
// the current row and the two above.
const std::uint16_t* CEdgeDirected::Unchecked(std::int32_t x, std::int32_t y) const {
    const std::optional<Rgb>& result = m_results[y % 3][x];
    return result ? result->data() : m_pass.m_Output.Pixel(x, y);
}

void CEdgeDirected::CheckGreenByRatios(std::int32_t x) {
    const std::int32_t y = m_y;
    const auto siteAt = [&](std::int32_t column, std::int32_t row) {
        return ColorSite{Unchecked(column, row)[OwnChannel(y)], Unchecked(column, row)[kGreenChannel]};
    };
    const RgbImage& output = m_pass.m_Output;
    const int other = OtherChannel(y);
    // The diagonal neighbours hold the other colour as their own sample. The lower two were
    // prepared just before, and adding 2 rounds the mean.
    const std::uint32_t otherMean =
        (Unchecked(x - 1, y - 1)[other] + Unchecked(x + 1, y - 1)[other] + output.Pixel(x - 1, y + 1)[other] +
         output.Pixel(x + 1, y + 1)[other] + 2) >>
        2;
    ColorSite site = siteAt(x, y);
    // The vertical pair goes first, and the horizontal pair then refines its result.
    site.green = BlendGreenByRatio(siteAt(x, y - 2), site, EstimateGreenAt(x, y + 2), otherMean);
    site.green = BlendGreenByRatio(siteAt(x - 2, y), site, EstimateGreenAt(x + 2, y), otherMean);
    output.Pixel(x, y)[kGreenChannel] = static_cast<std::uint16_t>(site.green);
}

// A pixel brighter than its window, among greens that vary, takes the window's colour.
bool CEdgeDirected::TakeColorFromWindow(std::int32_t x, const WindowSums& window) const {
    std::uint16_t* const pixel = m_pass.m_Output.Pixel(x, m_y);
    const auto green = GreensAround(m_pass.m_Output, pixel);
    std::uint32_t sum = 0;
    std::uint32_t squares = 0;
    for (std::int32_t i = 0; i < 9; ++i) {
        // Dropping four bits keeps the square of the sum within 32 bits: 9 * 4095 squared is about
        // 1.36 billion.
        const std::uint32_t level = green(i % 3 - 1, i / 3 - 1) >> 4;
        sum += level;
        squares += level * level;
    }
    const std::uint32_t flatSquares = sum * sum / 9;
    const std::int64_t mean = window.GreenSum() / (2 * WindowSums::kCount);
    const std::int32_t gain = m_pass.m_nGains[kGreenChannel];
    // The greens vary if their squares exceed those of a flat area by about 12/256. Eight levels
    // of 100 and one of 200 give 120000 against a limit of 116319 and pass; with one of 150,
    // 102500 stays below 104969.
    if (squares <= flatSquares + (flatSquares >> 8) * 12 || mean == 0 || gain == 0) return false;
    // Takes the green gain out again, 4096 being a gain of 1, so that the level compares with the
    // window's mean. Balance puts each channel's own gain back below.
    const std::int64_t level = green(0, 0) * 4096 / gain;
    if (level <= mean) return false;
    pixel[kRedChannel] = m_pass.Balance(window.sums[0] / WindowSums::kCount * level / mean, kRedChannel);
    pixel[kBlueChannel] = m_pass.Balance(window.sums[3] / WindowSums::kCount * level / mean, kBlueChannel);
    return true;
}
