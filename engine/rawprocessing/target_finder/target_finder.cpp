/*
 * Checks whether a picked raster point is a certain grey patch by looking for the colours that
 * surround it on the chart. FindNeutralTarget sets the channel weights, centres on the grey patch,
 * looks for red on a circle around it, centres there too, and then samples four neighbours whose
 * places follow from those two centres. SampleBayerBlock supplies the colours for all of this.
 * Each CenterOnPatch call that can sample its start replaces m_anReference, against which FindEdge
 * compares, so the order of the calls matters.
 */
#include "engine/rawprocessing/target_finder/target_finder.h"

#include <algorithm>
#include <cmath>

#include "engine/rawprocessing/target_finder/square_spiral.h"

namespace {

using Sample = CTargetFinder::Sample;

// A block sample covers the pixels from two before its point to one after it.
constexpr std::int32_t kReach = 2;

std::int32_t GetLevel(const Sample& c) {
    return (c[0] + c[1] + c[2] + c[3]) / 4;
}

// Every channel must lie strictly between two thirds and four thirds of the level: 201 to 399 for
// a level of 300. A black sample fails, since no value is both above and below zero.
bool IsNeutral(const Sample& c) {
    const std::int32_t level = GetLevel(c);
    return std::ranges::all_of(
        c, [&](std::int32_t value) { return value > 2 * level / 3 && value < 4 * level / 3; });
}

// Red must exceed one and a half times the mean green and the blue: with 100 in the other
// channels, it needs more than 150.
bool IsRed(const Sample& c) {
    return c[0] > 3 * (c[1] + c[2]) / 4 && c[0] > 3 * c[3] / 2;
}

bool IsGreen(const Sample& c) {
    const std::int32_t green = (c[1] + c[2]) / 2;
    return green > 3 * c[0] / 2 && green > 3 * c[3] / 2;
}

bool IsYellow(const Sample& c) {
    return c[3] < 2 * c[0] / 3 && c[3] < (c[1] + c[2]) / 3;
}

}  // namespace

// A raster too short for the given size gets zero rows, so that SampleBayerBlock rejects every
// point. The product is formed in 64 bits because it could overflow 32.
CTargetFinder::CTargetFinder(std::span<const std::uint16_t> raster, std::int32_t columns, std::int32_t rows)
    : m_pRaster(raster),
      m_nColumns(columns),
      m_nRows(std::int64_t{columns} * rows <= std::ssize(raster) ? rows : 0) {}

bool CTargetFinder::FindNeutralTarget(std::int32_t x, std::int32_t y, const Gains* gains, std::int32_t mode,
                                      std::int32_t size) {
    if (mode != kChartMode || size != kChartSize) return false;
    SetWeights(gains);
    const std::optional<Sample> picked = SampleBayerBlock({x, y});
    if (!picked || !IsNeutral(*picked)) return false;
    const std::optional<Patch> grey = CenterOnPatch({x, y});
    if (!grey) return false;
    // The clearance is about half a patch, so a circle of twice that radius runs through the
    // middle of the adjoining patches.
    const std::optional<Patch> red = CenterOnPatch(FindReddestOnCircle(grey->center, 2 * grey->clearance));
    // The reference is now the sample at the reddest point, where the second walk started.
    return red && IsRed(m_anReference) && HasChartNeighbors(grey->center, red->center, GetLevel(*picked));
}

void CTargetFinder::SetWeights(const Gains* gains) {
    m_weights.fill(1.0);
    if (!gains) return;
    const double largest = std::ranges::max(*gains);
    // Gains of 2, 1 and 1.5 become weights of 1, 0.5 and 0.75. If all gains are zero, 0 / 0 fails
    // the comparison and the weight becomes 0.
    std::ranges::transform(*gains, m_weights.begin(), [&](double gain) {
        const double weight = gain / largest;
        return weight > 0 ? std::min(weight, 1.0) : 0.0;
    });
}

bool CTargetFinder::HasChartNeighbors(Point grey, Point red, std::int32_t greyLevel) const {
    // One patch to the left, on an upright chart.
    const Point left{red.y - grey.y, grey.x - red.x};
    // The step from grey to red, turned by a quarter, gives the direction along the rows at any
    // rotation. With grey at (100, 100) and red at (100, 60), left is (-40, 0), so green is
    // expected at (60, 60) and yellow at (140, 60).
    const auto green = SampleBayerBlock({red.x + left.x, red.y + left.y});
    const auto yellow = SampleBayerBlock({red.x - left.x, red.y - left.y});
    const auto lighter = SampleBayerBlock({grey.x + left.x, grey.y + left.y});
    const auto darker = SampleBayerBlock({grey.x - left.x, grey.y - left.y});
    return green && IsGreen(*green) && yellow && IsYellow(*yellow) && lighter && IsNeutral(*lighter) &&
           GetLevel(*lighter) > greyLevel && darker && IsNeutral(*darker) && GetLevel(*darker) < greyLevel;
}

std::optional<Sample> CTargetFinder::SampleBayerBlock(Point point) const {
    // The upper limits are inclusive, because a block ends one pixel after its point.
    if (point.x < kReach || point.y < kReach || point.x > m_nColumns - kReach || point.y > m_nRows - kReach)
        return std::nullopt;
    std::array<std::int32_t, 4> sums{};
    for (std::int32_t y = point.y - kReach; y < point.y + kReach; ++y) {
        const std::uint16_t* row = m_pRaster.data() + std::ptrdiff_t{y} * m_nColumns;
        for (std::int32_t x = point.x - kReach; x < point.x + kReach; ++x)
            sums[2 * (y & 1) + (x & 1)] += row[x];
    }
    Sample sample;
    // Any 4 x 4 block holds four pixels of each filter colour, whatever the parity of its point.
    // The index (i + 1) / 2 gives 0, 1, 1, 2, so both greens share one weight. As no weight
    // exceeds 1, the result fits into 16 bits.
    for (std::size_t i = 0; i < sample.size(); ++i)
        sample[i] = static_cast<std::uint16_t>(sums[i] / 4 * m_weights[(i + 1) / 2]);
    return sample;
}

// Each channel must stay strictly between 4/5 and 5/4 of the reference: 321 to 499 for 400. A
// reference channel of zero matches nothing.
bool CTargetFinder::IsSimilarToReference(const Sample& sample) const {
    return std::ranges::equal(sample, m_anReference, [](std::int32_t value, std::int32_t reference) {
        return 4 * value < 5 * reference && 5 * value > 4 * reference;
    });
}

std::optional<CTargetFinder::Point> CTargetFinder::FindEdge(Point center) const {
    // Two rows of such patches would not fit into the picture, and walking across a wall takes very long.
    const std::int32_t largestRadius = std::min(m_nColumns, m_nRows) / 3;
    CSquareSpiral spiral;
    // The limits go in with y before x. They are those of SampleBayerBlock, so a point that Next
    // accepts can be sampled and the optional below is not empty.
    spiral.Init(center.x, center.y, kReach, kReach, m_nRows - kReach + 1, m_nColumns - kReach + 1, 2);
    Point point;
    spiral.Next(point.x, point.y);
    while (spiral.Next(point.x, point.y) && IsSimilarToReference(*SampleBayerBlock(point))) {
        if (spiral.GetRadius() > largestRadius) return std::nullopt;
    }
    return point;
}

std::optional<CTargetFinder::Patch> CTargetFinder::CenterOnPatch(Point start) {
    const std::optional<Sample> reference = SampleBayerBlock(start);
    if (!reference) return std::nullopt;
    m_anReference = *reference;
    Patch best{start, -1};
    for (Point center = start;;) {
        const std::optional<Point> edge = FindEdge(center);
        if (!edge) return std::nullopt;
        const std::int32_t dx = edge->x - center.x;
        const std::int32_t dy = edge->y - center.y;
        const auto clearance = static_cast<std::int32_t>(std::sqrt(double(dx) * dx + double(dy) * dy));
        // Only a strictly larger clearance continues the walk, which therefore ends. The initial
        // -1 lets the first centre through.
        if (clearance <= best.clearance) return best;
        best = {center, clearance};
        // The step away from the edge is 4 pixels along the longer axis: an edge at (10, -6) moves
        // the centre by (-4, 2). The edge is never the centre itself, so the divisor is not zero.
        const std::int32_t longer = std::max(std::abs(dx), std::abs(dy));
        center.x -= 4 * dx / longer;
        center.y -= 4 * dy / longer;
    }
}

// At a sharp edge of the patch, a block can have its red pixels inside and the others on the black frame. So
// the least red of the 3 x 3 blocks around a point counts.
double CTargetFinder::MeasureRedness(Point point) const {
    // The blocks adjoin and cover 12 x 12 pixels. If one of them leaves the raster the score is 0,
    // which FindReddestOnCircle does not accept.
    double least = HUGE_VAL;
    for (const std::int32_t dy : {-2 * kReach, 0, 2 * kReach}) {
        for (const std::int32_t dx : {-2 * kReach, 0, 2 * kReach}) {
            const std::optional<Sample> block = SampleBayerBlock({point.x + dx, point.y + dy});
            if (!block) return 0;
            const Sample& c = *block;
            least = std::min(least, double(c[0]) / std::max(c[1] + c[2] + c[3], 1));
        }
    }
    return least;
}

CTargetFinder::Point CTargetFinder::FindReddestOnCircle(Point center, std::int32_t radius) const {
    Point best = center;
    double bestScore = 0;
    const auto visit = [&](std::int32_t dx, std::int32_t dy) {
        const Point point{center.x + dx, center.y + dy};
        const double score = MeasureRedness(point);
        if (score <= bestScore) return;
        bestScore = score;
        best = point;
    };
    // The midpoint circle algorithm, in steps of two pixels.
    for (std::int32_t i = 0, c = radius; c >= i;) {
        visit(i, c);
        visit(c, -i);
        visit(-i, -c);
        visit(-c, i);
        // At i = 0 and on the diagonal, the mirrored points would repeat the four above.
        if (i != 0 && i != c) {
            visit(-i, c);
            visit(c, i);
            visit(i, -c);
            visit(-c, -i);
        }
        i += 2;
        // For radius 10 the limit is 110, and (i, c) runs through (0, 10), (2, 10), (4, 8) and (6,
        // 8).
        if (std::int64_t{i} * i + std::int64_t{c} * c > std::int64_t{radius} * (radius + 1)) c -= 2;
    }
    return best;
}
