/*
 * Fills the green channel of the output rectangle in two passes. CopyRow first puts every sample,
 * with its gain, into its own channel, smoothing greens over their diagonals. The second pass then
 * estimates green at the red and blue sites, by pattern inside and by EstimateBorderGreen near the
 * sides. It reads greens from rows below, so the first pass must have finished.
 */
#include "engine/rawprocessing/interpolation/classic/classic_chain.h"
#include "engine/rawprocessing/interpolation/green_crosstalk.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"
#include "engine/rawprocessing/interpolation/rows.h"

namespace {

std::int32_t SmoothGreenDiagonalBordered(const CInterpolationImage& image, std::int32_t x, std::int32_t y,
                                         bool hasAbove, bool hasBelow) {
    // A side of the rectangle is a border only where the frame ends too; elsewhere the samples
    // beyond it are read.
    const bool hasLeft = x > image.m_nLeft || !image.m_bLeftEdge;
    const bool hasRight = x + 1 < image.m_nRight || !image.m_bRightEdge;
    const auto sumRow = [&](std::int32_t row) {
        return (hasLeft ? image.Sample(x - 1, row) : 0) + (hasRight ? image.Sample(x + 1, row) : 0);
    };
    // The last argument is the number of diagonals summed: 4 inside, 2 along one border, 1 in a
    // corner.
    return SmoothGreenDiagonal(image.Sample(x, y),
                               (hasAbove ? sumRow(y - 1) : 0) + (hasBelow ? sumRow(y + 1) : 0),
                               (hasAbove + hasBelow) * (hasLeft + hasRight));
}

void CopyRow(const CInterpolationImage& image, std::int32_t y, double crosstalk) {
    const bool isFirstTwo = y < image.m_nTop + 2;
    const bool hasAbove = !isFirstTwo || !image.m_bTopEdge;
    const bool hasBelow =
        isFirstTwo ? y + 2 < image.m_nBottom || !image.m_bBottomEdge : y + 1 < image.m_nBottom;
    // The correction reads the rows above and below, so both must be there. It applies to greens
    // in odd rows, before the gain: a crosstalk of 0.02 with 1000 above and 1000 below takes off
    // 40.
    const bool hasCrosstalk = crosstalk > kNegligibleCrosstalk && !isFirstTwo && hasBelow && y % 2 != 0;
    for (std::int32_t x = image.m_nLeft; x < image.m_nRight; ++x) {
        std::int32_t value = image.Sample(x, y);
        if (IsGreenSite(x, y)) {
            value = SmoothGreenDiagonalBordered(image, x, y, hasAbove, hasBelow);
            if (hasCrosstalk && x > image.m_nLeft) {
                value -=
                    static_cast<std::int32_t>(crosstalk * (image.Sample(x, y - 1) + image.Sample(x, y + 1)));
            }
        }
        image.OutputPixel(x, y)[ChannelAt(y, x)] = ApplyChannelGain(value, ChannelAt(y, x), image.m_Gains);
    }
}

// Within two pixels of the rectangle's sides.
std::int32_t EstimateBorderGreen(const CInterpolationImage& image, std::int32_t x, std::int32_t y) {
    const auto copy = [&](std::int32_t dx, std::int32_t dy) {
        return ApplyChannelGain(image.Sample(x + dx, y + dy), kGreenChannel, image.m_Gains);
    };
    const bool isTop = y == image.m_nTop;
    const bool isBottom = y == image.m_nBottom - 1;
    // At the frame's edge the nearest green inwards is copied from the samples. The order settles
    // the corners: the top left one takes the green to its right.
    if (x == image.m_nLeft && image.m_bLeftEdge) return copy(1, 0);
    if (isTop && image.m_bTopEdge) return copy(0, 1);
    if (isBottom && image.m_bBottomEdge) return copy(0, -1);
    if (x == image.m_nRight - 1 && image.m_bRightEdge) return copy(-1, 0);

    const auto green = GreensAround(image.m_Output, image.OutputPixel(x, y));
    // The output holds nothing outside the rectangle, so a missing side is replaced by the mean of
    // the other direction. In the left column, 100 above and 200 below give 150 for the left. In
    // the top row the green below counts twice in the vertical mean.
    const std::int32_t vertical = (green(0, isTop ? 1 : -1) + green(0, isBottom ? -1 : 1)) >> 1;
    const std::int32_t left = x > image.m_nLeft ? green(-1, 0) : vertical;
    const std::int32_t right = x < image.m_nRight - 1 ? green(1, 0) : vertical;
    const std::int32_t horizontal = (left + right) >> 1;
    return Median4(isTop ? horizontal : green(0, -1), isBottom ? horizontal : green(0, 1), left, right);
}

}  // namespace

void InterpolateGreenPatterns(double crosstalk, const CInterpolationImage& image) {
    ForRows(image.m_nTop, image.m_nBottom, [&](std::int32_t y) { CopyRow(image, y, crosstalk); });
    ForRows(image.m_nTop, image.m_nBottom, [&](std::int32_t y) {
        for (std::int32_t x = FirstColorSite(image.m_nLeft, y); x < image.m_nRight; x += 2) {
            std::uint16_t* const pixel = image.OutputPixel(x, y);
            // The pattern needs two pixels on every side within the rectangle.
            const bool isInner = image.Holds(x - 2, y - 2) && image.Holds(x + 2, y + 2);
            pixel[kGreenChannel] = static_cast<std::uint16_t>(
                isInner ? EstimateGreenByPattern(GreensAround(image.m_Output, pixel))
                        : EstimateBorderGreen(image, x, y));
        }
    });
}
