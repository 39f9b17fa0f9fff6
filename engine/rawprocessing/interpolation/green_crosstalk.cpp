/*
 * Estimates and removes the light that greens in blue rows gain from the reds above and below, and
 * rebuilds single columns of a mosaic. The estimate compares the two kinds of green at flat,
 * reddish colour sites, sums the result row by row and returns half of its mean; the correction
 * then works in place with that fraction. Rows alternate by parity: even ones hold red, odd ones
 * blue.
 */
#include "engine/rawprocessing/interpolation/green_crosstalk.h"

#include <initializer_list>
#include <vector>

#include "engine/rawprocessing/interpolation/pixel_operations.h"
#include "engine/rawprocessing/interpolation/rows.h"

namespace {

struct CrosstalkSum {
    double sum = 0;
    std::int64_t count = 0;
};

bool AreWithinAFifth(std::int32_t level, std::initializer_list<std::int32_t> samples) {
    return std::min(samples) >= 4 * level / 5 && std::max(samples) <= 6 * level / 5;
}

void MeasureSite(const std::uint16_t* p, std::ptrdiff_t pitch, bool isRedSite, CrosstalkSum& total) {
    const std::int32_t own = (*p + p[-2] + p[2] + p[-2 * pitch] + p[2 * pitch]) / 5;
    const std::int32_t other = (p[-pitch - 1] + p[-pitch + 1] + p[pitch - 1] + p[pitch + 1]) / 4;
    const std::int32_t red = isRedSite ? own : other;
    const std::int32_t blue = isRedSite ? other : own;
    if (3 * blue >= 2 * red || !AreWithinAFifth(*p, {p[-2], p[2], p[-2 * pitch], p[2 * pitch]}) ||
        !AreWithinAFifth(other, {p[-pitch - 1], p[-pitch + 1], p[pitch - 1], p[pitch + 1]})) {
        return;
    }
    // At a red site the vertical greens lie in blue rows, at a blue site the horizontal ones do,
    // hence the change of sign. With red 1000, vertical greens 440 and horizontal 400 the ratio is
    // 0.04; halved for the two red neighbours it becomes 0.02, and the correction takes off 0.02 *
    // 2000 = 40.
    const std::int32_t verticalExcess = (p[-pitch] + p[pitch]) / 2 - (p[-1] + p[1]) / 2;
    total.sum += double(isRedSite ? verticalExcess : -verticalExcess) / red;
    ++total.count;
}

}  // namespace

double EstimateGreenCrosstalk(const CInterpolationImage& image) {
    const CXRect& picture = image.m_PictureRect;
    std::vector<CrosstalkSum> rows(picture.Height());
    ForRows(picture.m_top + 2, picture.m_bottom - 2, [&](std::int32_t y) {
        for (std::int32_t x = FirstColorSite(picture.m_left + 2, y); x < picture.m_right - 2; x += 2) {
            MeasureSite(&image.Sample(x, y), image.m_nPitch, y % 2 == 0, rows[y - picture.m_top]);
        }
    });
    CrosstalkSum total;
    for (const CrosstalkSum& row : rows) {
        total.sum += row.sum;
        total.count += row.count;
    }
    if (total.count <= 100) return 0;
    const double coefficient = std::max(total.sum / total.count * 0.5, 0.0);
    // So much is a pattern in the picture, not the sensor.
    return coefficient > 0.05 ? 0.03 : coefficient;
}

void CorrectGreenCrosstalk(const CInterpolationImage& image, double coefficient) {
    ForRows(image.m_nTop + 1, image.m_nBottom - 1, [&](std::int32_t y) {
        if (y % 2 == 0) return;
        for (std::int32_t x = (image.m_nLeft + 2) & ~1; x < image.m_nRight - 1; x += 2) {
            std::uint16_t& green = image.Sample(x, y);
            const auto excess =
                static_cast<std::int32_t>(coefficient * (image.Sample(x, y - 1) + image.Sample(x, y + 1)));
            // The lower clamp keeps a dark green from wrapping round in 16 bits; a saturated one
            // stays as the mark of clipping.
            if (green != kSaturated)
                green = static_cast<std::uint16_t>(std::clamp(green - excess, 0, kSaturated - 1));
        }
    });
}

void RepairColumn(const CInterpolationImage& image, std::int32_t column) {
    const std::ptrdiff_t pitch = image.m_nPitch;
    for (std::int32_t y = image.m_nTop + 2; y < image.m_nBottom - 2; ++y) {
        std::uint16_t* const p = &image.Sample(column, y);
        const std::uint32_t median = Median4(p[-pitch - 1], p[-pitch + 1], p[pitch - 1], p[pitch + 1]);
        if (IsGreenSite(column, y)) {
            *p = static_cast<std::uint16_t>(median);
            continue;
        }
        // The brighter neighbour of the same colour is scaled by the other colour: 600 with 300
        // around it and a median of 200 gives 400. Nothing is read from the column itself, so the
        // order of rows has no effect.
        const std::uint16_t* const neighbor = p[-2] > p[2] ? p - 2 : p + 2;
        const std::uint32_t around =
            (neighbor[-pitch - 1] + neighbor[-pitch + 1] + neighbor[pitch - 1] + neighbor[pitch + 1]) / 4;
        if (around > 50) *p = ClampToSample(*neighbor * median / around);
    }
}
