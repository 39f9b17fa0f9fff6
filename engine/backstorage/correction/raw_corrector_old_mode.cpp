// The correction of the first bank backs, which takes the black level from reference values kept beside each
// row.
#include <cmath>

#include "engine/backstorage/correction/raw_corrector.h"
#include "engine/pipeline/statistics/median.h"

namespace {

// Columns right of the active area.
constexpr std::int32_t kLeftReference = 4;
// This column and the one before it lie just past the last column that CorrectPixels touches, so
// the references stay raw and later rows can still average them.
constexpr std::int32_t kRightReference = 5;
// So far the corrections reach beyond the active area.
constexpr std::int32_t kBorder = 4;
// RepairDefect reads two rows below its own. Row r + 2 has had its crosstalk corrected once row r
// + 3 has come in, so a lag below 3 would mix corrected and uncorrected samples.
constexpr std::int32_t kRepairLag = 4;

// Copies the whole width, so the reference columns beside the picture go along with the samples.
void CopyRow(const CorrectionPlanes& planes, std::int32_t from, std::int32_t to) {
    std::copy_n(planes.Row(from), planes.width, planes.Row(to));
}

// Row 1 gets each column's level in the masked rows; the rows just above the picture repeat its first ones.
void PrepareTopRows(const CorrectionPlanes& planes) {
    // The top margin must be more than two rows high, since the sum is divided by top - 2.
    const std::int32_t top = planes.area.m_top;
    for (std::int32_t x = 0; x < planes.area.m_right + kBorder; ++x) {
        std::int32_t sum = 0;
        // Medians of three neighbouring rows keep a single outlier from shifting the mean. Row 1
        // is overwritten after its column's sum is complete, so the medians see raw samples.
        for (std::int32_t y = 1; y <= top - 2; ++y)
            sum += MedianOf3(planes.Row(y - 1)[x], planes.Row(y)[x], planes.Row(y + 1)[x]);
        planes.Row(1)[x] = static_cast<std::uint16_t>(sum / (top - 2));
    }
    // Source and target are an even number of rows apart, which keeps the colour pattern: top - 4
    // and top - 2 repeat row top, top - 3 and top - 1 repeat row top + 1.
    for (std::int32_t y = top - kBorder; y < top; ++y)
        CopyRow(planes, top + (top - y) % 2, y);
}

// Averages the reference column over this row and up to nine above it, to calm its noise. The
// window is cut at the first prepared row: row top - 4 uses itself alone, row top + 5 the full
// ten.
std::int32_t GetRowBlackLevel(const CorrectionPlanes& planes, std::int32_t y) {
    const std::int32_t first = std::max(y - 9, planes.area.m_top - kBorder);
    std::int32_t sum = 0;
    for (std::int32_t row = first; row <= y; ++row)
        sum += planes.Row(row)[planes.area.m_right + kRightReference];
    return sum / (y - first + 1);
}

void CorrectPixels(const CorrectionPlanes& planes, std::int32_t y, std::int32_t gainShift) {
    const std::int32_t black = GetRowBlackLevel(planes, y);
    std::uint16_t* row = planes.Row(y);
    for (std::int32_t x = 0; x < planes.area.m_right + kBorder; ++x) {
        // A saturated sample keeps its value, so that it can still be recognised afterwards.
        if (row[x] == kSaturated) continue;
        // The factor is 1/80: an entry of 800 takes 10 from the sample.
        const std::int32_t dark = planes.darkTable ? planes.DarkRow(y)[x] * 125 / 10000 : 0;
        const std::int64_t gain = planes.gainMap ? planes.GainRow(y)[x] : kUnityGain;
        // The product of two 16-bit values can exceed 32 signed bits, hence the 64-bit gain. Each
        // step of gainShift doubles the result.
        row[x] = ClampToSample((row[x] - black - dark) * gain >> (15 - gainShift));
    }
}

// These kernels return the lost charge too, and keep a flat field as it is.
CrosstalkKernels MakeOldKernels(const Diffusion& diffusion, std::int32_t y, std::int32_t chargeLoss) {
    CrosstalkKernels kernels = MakeCrosstalkKernels(diffusion, y);
    for (CrosstalkKernel& kernel : kernels) {
        // The loss grows with the row number. With y = 2048 and chargeLoss = 3 the weight of the
        // row below falls by 6, and the centre, computed after it, rises by 6, so the sum stays
        // 16384.
        kernel.below -= static_cast<std::int32_t>(std::int64_t{y} * chargeLoss / 1024);
        kernel.centre = 16384 - kernel.above - kernel.below - kernel.left - kernel.right;
    }
    return kernels;
}

// At an edge across the row, takes its shape from the other colour. False where there is no such edge.
bool InterpolateEdgePixel(std::uint16_t* p) {
    const auto [low, high] = std::minmax<double>({1.0 * p[-2], 1.0 * p[2]});
    // An edge needs a step of more than 128 and a darker side below two thirds of the brighter:
    // 1000 beside 1500 is refused, 1000 beside 2000 accepted.
    if (high - low <= 128 || 3 * low >= 2 * high) return false;
    const CubicAlongLine cubic(p, 1);
    if (std::abs(cubic.after - cubic.before) <= 128) return false;
    // The place of the other colour's centre between its two sides is carried over to the step
    // between p[-2] and p[2].
    double value = p[-2] + (cubic.centre - cubic.before) / (cubic.after - cubic.before) * (p[2] - p[-2]);
    // Between ratios of 1.5 and 2.5 the estimate is blended with the pixel's own value, so the
    // change has no jump. 1000 beside 2000 gives a weight of 0.5. With low at 0 the condition is
    // false, so nothing is divided by it.
    if (high < 2.5 * low) value = std::lerp<double>(*p, value, high / low - 1.5);
    *p = ClampToSample(std::clamp(value, low, high));
    return true;
}

// Tries the edge along the row first, then the mean of good neighbours two pixels away, which have
// the same colour.
void RepairDefect(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y) {
    std::uint16_t* p = planes.Row(y) + x;
    const bool isInside = planes.IsActive(x - 3, y) && planes.IsActive(x + 3, y);
    if (isInside && planes.IsGoodPixel(x, y - 1) && planes.IsGoodPixel(x, y + 1) && InterpolateEdgePixel(p))
        return;
    using Offsets = std::array<std::array<std::int32_t, 2>, 4>;
    // The four straight neighbours come first; the diagonal ones serve if none of those is good.
    // If no neighbour in either set is good, the pixel stays as it is.
    for (const Offsets& offsets :
         {Offsets{{{0, -2}, {-2, 0}, {2, 0}, {0, 2}}}, Offsets{{{-2, -2}, {2, -2}, {-2, 2}, {2, 2}}}}) {
        std::int32_t sum = 0;
        std::int32_t count = 0;
        for (const auto [columns, rows] : offsets) {
            if (!planes.IsGoodPixel(x + columns, y + rows)) continue;
            sum += p[rows * planes.width + columns];
            ++count;
        }
        if (count == 0) continue;
        *p = static_cast<std::uint16_t>(sum / count);
        return;
    }
}

void RepairDefects(const CorrectionPlanes& planes, std::int32_t y) {
    if (!planes.gainMap || !planes.IsActiveRow(y)) return;
    for (std::int32_t x = planes.area.m_left; x < planes.area.m_right; ++x) {
        // The gain map doubles as the defect list: an entry that is no gain marks a pixel to
        // repair.
        if (!IsGain(planes.GainRow(y)[x])) RepairDefect(planes, x, y);
    }
}

}  // namespace

void CY58RawCorrector::PlaceOldModeRow(std::span<const std::uint16_t> line, std::uint16_t* row) const {
    const std::int32_t left = m_record.crop.m_left;
    const std::int32_t right = m_record.crop.m_right;
    // An index past the end gives the last value of the line, so a short line still yields
    // references. The line must not be empty.
    const auto sample = [&](std::size_t index) {
        std::uint16_t value = 0;
        CopySamples(line.subspan(std::min(index, line.size() - 1), 1), &value);
        return value;
    };
    CopySamples(line.subspan(m_readout.leadingValues, kImageWidth), row);
    // Two columns are copied together on either side, so that the borders continue the alternation
    // of colours.
    std::copy_n(row + left, 2, row + left - 2);
    std::copy_n(row + right - 2, 2, row + right);
    row[right + kLeftReference] = static_cast<std::uint16_t>((sample(6) + sample(7) + 1) / 2);
    // Seven overlapping medians of three cover nine values, so a single outlier hardly moves the
    // mean. Adding 3 before dividing by 7 rounds to the nearest value.
    const std::size_t first = m_readout.leadingValues + right + 9;
    std::int32_t sum = 0;
    for (std::size_t i = first; i < first + 7; ++i)
        sum += MedianOf3(sample(i), sample(i + 1), sample(i + 2));
    row[right + kRightReference] = static_cast<std::uint16_t>((sum + 3) / 7);
}

void CY58RawCorrector::FinishOldMode() {
    const CorrectionPlanes& planes = m_state.planes;
    const CXRect& area = planes.area;
    PrepareTopRows(planes);
    CRowHistory history;
    for (std::int32_t y = area.m_top - kBorder; y < planes.height; ++y) {
        if (y >= area.m_bottom) CopyRow(planes, y - 2, y);
        if (y >= area.m_bottom - kBorder) continue;
        CorrectPixels(planes, y, m_gainShift);
        // Crosstalk runs one row behind, because it needs the row below already corrected. The
        // first prepared row is left out, having no corrected row above it.
        if (y - 1 > area.m_top - kBorder) {
            CorrectCrosstalk(planes, history, y - 1, 1, area.m_right + 3,
                             MakeOldKernels(m_diffusion, y - 1, m_chargeLoss), false);
        }
        RepairDefects(planes, y - kRepairLag);
        AddToPreview(y - kRepairLag);
    }
    m_state.rowsFinished = planes.height;
}
