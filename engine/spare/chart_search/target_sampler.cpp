/*
 * Samples the 240 patches of a large chart from a raw picture, given the rough area that it
 * covers. SetRawImage must come first; it keeps a view of the caller's picture and may filter it
 * in place. SampleTargetGrid then checks for white in the middle, refines the four corners by
 * FindBrightCorner, interpolates the patch centres between them and samples each one. When all
 * samples are there, it marks the centres in the same picture, so a second run would see the
 * spots.
 */
#include "engine/spare/chart_search/target_sampler.h"

#include <algorithm>
#include <cmath>

#include "engine/foundation/geometry/xrect.h"
#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/target_finder/square_spiral.h"
#include "engine/spare/chart_search/chart_grid.h"

namespace {

constexpr std::int32_t kColumns = 20;
constexpr std::int32_t kRows = 12;
constexpr std::uint16_t kLeastGreen = 25000;

// The neighbours have the same filter colour. The one before is already filtered.
void FilterMedian(std::span<std::uint16_t> image, std::int32_t width, std::int32_t height,
                  std::ptrdiff_t distance) {
    // The two outer rows and columns stay unfiltered, since they lack a neighbour. A lone outlier
    // vanishes: 10, 900 and 12 give 12.
    for (std::int32_t y = 2; y < height - 2; ++y) {
        std::uint16_t* row = &image[std::size_t(y) * width];
        for (std::int32_t x = 2; x < width - 2; ++x)
            row[x] = MedianOf3(row[x - distance], row[x], row[x + distance]);
    }
}

ChartPoint Interpolate(ChartPoint from, ChartPoint to, std::int32_t index, std::int32_t count) {
    // Index 0 gives the start and count - 1 the end. Multiplying first keeps the precision: from
    // 100 to 480 with 20 points, index 1 gives (1800 + 480) / 19 = 120.
    return ((count - 1 - index) * from + index * to) / (count - 1);
}

}  // namespace

void CTargetSampler::SetRawImage(std::span<std::uint16_t> image, std::int32_t width, std::int32_t height,
                                 bool filter) {
    m_image = image;
    m_width = width;
    m_height = height;
    m_finder = CTargetFinder(image, width, height);
    if (!filter) return;
    FilterMedian(image, width, height, 2 * width);
    FilterMedian(image, width, height, 2);
}

std::optional<CTargetSampler::TargetSamples> CTargetSampler::SampleTargetGrid(const CXRect& area) {
    const Point middle{(area.m_left + area.m_right) / 2, (area.m_top + area.m_bottom) / 2};
    const std::optional<Sample> white = m_finder.SampleBayerBlock(middle);
    if (area.IsEmpty() || !white || (*white)[1] < kLeastGreen || (*white)[2] < kLeastGreen)
        return std::nullopt;

    // The bright patches lie in the bottom right and top left corners, and one patch from the other two.
    const auto pitch = static_cast<std::int32_t>(std::sqrt(double(area.Area() / (kColumns * kRows))));
    const std::int32_t half = area.Width() / (2 * kColumns);
    const std::int32_t whole = area.Width() / kColumns;
    const std::int32_t top = area.m_top + area.Height() / (2 * kRows);
    const std::int32_t bottom = area.m_bottom - area.Height() / (2 * kRows);
    const std::array found{FindBrightCorner(*white, {area.m_right - half, bottom}, {1, 1}, pitch),
                           FindBrightCorner(*white, {area.m_left + half + whole, bottom}, {-1, 1}, pitch),
                           FindBrightCorner(*white, {area.m_right - half - whole, top}, {1, -1}, pitch),
                           FindBrightCorner(*white, {area.m_left + half, top}, {-1, -1}, pitch)};
    std::array<ChartPoint, 4> corners;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        if (!found[i]) return std::nullopt;
        corners[i] = {found[i]->x, found[i]->y};
    }
    auto& [bottomRight, bottomLeft, topRight, topLeft] = corners;
    // The bright patches found in a row are 18 steps apart, and one more step leads to the corner
    // patch: 1950 on the right and 150 on the left give a step of -100, so the corner lies at 50.
    bottomLeft = bottomLeft + (bottomLeft - bottomRight) / (kColumns - 2);
    topRight = topRight - (topLeft - topRight) / (kColumns - 2);

    // Spots are drawn last, since one can reach into the next patch of a small target.
    TargetSamples samples;
    std::array<Point, kColumns * kRows> points;
    // Index 0 is the bottom right patch. The order runs to the left along a row and then up, so 19
    // is the bottom left patch and 239 the top left one.
    for (std::int32_t i = 0; i < kColumns * kRows; ++i) {
        const ChartPoint point =
            Interpolate(Interpolate(bottomRight, topRight, i / kColumns, kRows),
                        Interpolate(bottomLeft, topLeft, i / kColumns, kRows), i % kColumns, kColumns);
        points[i] = {point.x, point.y};
        const std::optional<Sample> sample = m_finder.SampleBayerBlock(points[i]);
        // One missing sample gives up the whole chart, before a spot has been drawn.
        if (!sample) return std::nullopt;
        const auto [red, green, otherGreen, blue] = *sample;
        samples[i] = {red, static_cast<std::uint16_t>((green + otherGreen) / 2), blue};
    }
    for (const Point point : points)
        DrawSpot(point);
    return samples;
}

// The middle of the box around the brightest samples.
std::optional<CTargetSampler::Point> CTargetSampler::FindBrightCorner(const Sample& brightest, Point seed,
                                                                      Point outward,
                                                                      std::int32_t pitch) const {
    // The box reaches two patches outward but only one inward, which limits how far it gets into
    // the chart's inner patches.
    const auto reach = [&](std::int32_t direction) { return direction > 0 ? 2 * pitch : pitch; };
    CSquareSpiral spiral;
    spiral.Init(seed.x, seed.y, seed.y - reach(-outward.y), seed.x - reach(-outward.x),
                seed.y + reach(outward.y), seed.x + reach(outward.x), pitch / 8);
    std::optional<std::int32_t> level;
    Point first;
    Point last;
    for (Point point; spiral.Next(point.x, point.y);) {
        const std::optional<Sample> sample = m_finder.SampleBayerBlock(point);
        // Each of the four values must reach about three quarters of the white in the middle, so a
        // bright but coloured patch fails.
        if (!sample || !std::ranges::equal(*sample, brightest,
                                           [](int value, int white) { return value >= white / 4 * 3; }))
            continue;
        const std::int32_t sum = (*sample)[0] + (*sample)[1] + (*sample)[2] + (*sample)[3];
        // A sample brighter by more than a sixth starts a new box, and one above five sixths of
        // the level widens the current box. For a level of 60000, a sum above 70000 starts anew,
        // one above 50000 widens, and the rest is ignored. Widening leaves the level as it is, so
        // it can't creep upward.
        if (!level || 6 * sum > 7 * *level) {
            level = sum;
            first = last = point;
        } else if (6 * sum > 5 * *level) {
            first = {std::min(first.x, point.x), std::min(first.y, point.y)};
            last = {std::max(last.x, point.x), std::max(last.y, point.y)};
        }
    }
    if (!level) return std::nullopt;
    return Point{(first.x + last.x) / 2, (first.y + last.y) / 2};
}

void CTargetSampler::DrawSpot(Point center) {
    constexpr std::int32_t kOuter = 10;
    constexpr std::int32_t kInner = 5;
    if (m_image.empty()) return;
    for (std::int32_t y = std::max(center.y - kOuter, 0); y <= std::min(center.y + kOuter, m_height - 1);
         ++y) {
        for (std::int32_t x = std::max(center.x - kOuter, 0); x <= std::min(center.x + kOuter, m_width - 1);
             ++x) {
            // The list form of minmax returns values; the form with two arguments would return
            // references to temporaries that are gone by the next line.
            const auto [nearer, farther] = std::minmax({std::abs(x - center.x), std::abs(y - center.y)});
            std::uint16_t& pixel = m_image[std::size_t(y) * m_width + x];
            // Draws a black core of 11 by 11 pixels in a white square of 21 by 21. The smaller
            // distance is 10 only in the four corner pixels, which are mixed half and half with
            // white to round the shape.
            pixel = farther <= kInner ? 0 : nearer == kOuter ? (pixel + 65535) / 2 : 65535;
        }
    }
}
