/*
 * Cuts a grid of cell colours into uniform squares, the patches, and has them matched against two
 * chart layouts. DetectPatches drives it: LabelPatches scans the grid and makes squares through
 * GrowSquare and PlacePatch, the two Locate methods try to match them, and if both fail,
 * RefinePatches thins the list for one more try. The labels, which tell the patch that covers a
 * cell, live only while LabelPatches runs. The later steps work on m_patches and the grid, and
 * removals change the order of the patches.
 */
#include "engine/spare/chart_search/chart_patches.h"

#include <algorithm>
#include <cmath>

namespace {

// Patch indices count from 0, so -1 can't be one of them.
constexpr std::int16_t kFree = -1;
// Labels have 16 bits.
constexpr int kMostCells = 32767;

// Squares that only touch don't overlap: corners at 0 and 3 with a size of 3 fail the strict test.
bool Overlap(const ChartPatch& a, const ChartPatch& b) {
    return a.corner.x < b.corner.x + b.size && b.corner.x < a.corner.x + a.size &&
           a.corner.y < b.corner.y + b.size && b.corner.y < a.corner.y + a.size;
}

// Removes in constant time at the price of the order. Another patch may have this index
// afterwards, so a loop must look at the index again.
void ReplaceByLast(std::vector<ChartPatch>& patches, std::size_t index) {
    patches[index] = patches.back();
    patches.pop_back();
}

}  // namespace

// A grid that is too large, or that holds fewer than four patches, leaves the list empty. An empty
// list also keeps the loop from reaching RefinePatches, whose mean size divides by the count.
ChartKind CChartPatches::DetectPatches() {
    m_patches.clear();
    if (m_grid.GetColumns() * m_grid.GetRows() > kMostCells) return ChartKind::kNone;
    LabelPatches();
    if (m_patches.size() <= 3) m_patches.clear();
    for (int pass = 0; pass < 2 && !m_patches.empty(); ++pass) {
        if (LocateLargeChart()) return ChartKind::kLarge;
        if (LocateSmallChart()) return ChartKind::kSmall;
        if (pass == 0) RefinePatches();
    }
    return ChartKind::kNone;
}

std::array<ChartPoint, 4> CChartPatches::ChartPointsToPixels() const {
    std::array<ChartPoint, 4> pixels;
    std::ranges::transform(m_chartPoints, pixels.begin(), [&](ChartPoint point) {
        // Multiplies before it halves, so that odd half cells count: 7 half cells of 5 pixels give
        // 35 / 2 = 17, not 3 * 5 = 15.
        return m_grid.GetOrigin() + m_grid.GetCellSize() * point / 2;
    });
    return pixels;
}

// The seed is the measure, so the test isn't symmetric: at a tolerance of 0.3, a seed sum of 300
// rejects 400 (0.33), but a seed sum of 400 accepts 300 (0.25). A black seed matches nothing,
// which also avoids a division by zero.
bool CChartPatches::SameColor(const CChartGrid::Cell& seed, const CChartGrid::Cell& other) const {
    const double seedSum = double(seed[0]) + seed[1] + seed[2];
    const double otherSum = double(other[0]) + other[1] + other[2];
    if (seedSum <= 0 || std::abs(otherSum - seedSum) / seedSum >= m_dTolerance) return false;
    // A channel may be clipped in a very bright patch, so its hue says nothing.
    if (std::ranges::equal(seed, m_grid.GetMeanColor(),
                           [](double value, double mean) { return value >= 3 * mean; }))
        return true;
    return otherSum > 0 && std::ranges::equal(seed, other, [&](double own, double value) {
               return (value - own) / (seedSum / 3) < m_dTolerance;
           });
}

void CChartPatches::LabelPatches() {
    Labels labels(std::size_t(m_grid.GetColumns()) * m_grid.GetRows(), kFree);
    for (int row = 0; row < m_grid.GetRows(); ++row) {
        for (int column = 0; column < m_grid.GetColumns(); ++column) {
            if (!IsFreeCell({column, row}, labels)) continue;
            const int size = GrowSquare({column, row}, labels);
            // A single cell stays unlabelled, so a later square may still take it.
            if (size >= 2) PlacePatch({column, row}, size, labels);
        }
    }
}

bool CChartPatches::IsFreeCell(ChartPoint cell, const Labels& labels) const {
    return IsFreeSquare(cell, 1, labels);
}

// Patches keep a gap of one cell.
bool CChartPatches::IsFreeSquare(ChartPoint corner, int size, const Labels& labels) const {
    // Tests the square and the ring around it. Cells outside the grid count as free, so a patch
    // may lie at the edge.
    for (int y = corner.y - 1; y <= corner.y + size; ++y) {
        for (int x = corner.x - 1; x <= corner.x + size; ++x) {
            if (m_grid.Contains({x, y}) && labels[m_grid.IndexOf({x, y})] != kFree) return false;
        }
    }
    return true;
}

// Grows right and down from the seed, which stays the top left cell. New cells are compared with
// the seed and not with their neighbours, so a slow gradient can't lead the square on.
int CChartPatches::GrowSquare(ChartPoint seed, const Labels& labels) const {
    const auto joins = [&](ChartPoint offset) {
        const ChartPoint cell = seed + offset;
        return m_grid.Contains(cell) && IsFreeCell(cell, labels) &&
               SameColor(m_grid.At(seed), m_grid.At(cell));
    };
    const int largest = std::min(m_grid.GetColumns(), m_grid.GetRows()) / 4;
    int size = 1;
    for (; size < largest; ++size) {
        // Offsets up to size - 1 are covered already. This tests the next column and the next row,
        // and one failing cell ends the growth.
        for (int i = 0; i <= size; ++i) {
            if (!joins({size, i}) || !joins({i, size})) return size;
        }
    }
    return size;
}

// Moves the square to where it is most uniform.
void CChartPatches::PlacePatch(ChartPoint seed, int size, Labels& labels) {
    ChartPoint best = seed;
    double bestDeviation = BlockDeviation(size, seed);
    const int reach = size / 2;
    for (int y = std::max(seed.y - reach, 0); y <= seed.y + reach && y + size < m_grid.GetRows(); ++y) {
        for (int x = std::max(seed.x - reach, 0); x <= seed.x + reach && x + size < m_grid.GetColumns();
             ++x) {
            if (!IsFreeSquare({x, y}, size, labels)) continue;
            const double deviation = BlockDeviation(size, {x, y});
            // A tie keeps the earlier square, so a seed that is as uniform as the rest stays where
            // it is.
            if (deviation >= bestDeviation) continue;
            bestDeviation = deviation;
            best = {x, y};
        }
    }
    // The label is the index that push_back is about to give, so the cells are filled first.
    for (int y = best.y; y < best.y + size; ++y)
        std::fill_n(&labels[m_grid.IndexOf({best.x, y})], size, static_cast<std::int16_t>(m_patches.size()));
    m_patches.push_back({best, size});
}

// The largest distance of any channel of any cell from the square's mean.
double CChartPatches::BlockDeviation(int size, ChartPoint corner) const {
    // Less than a real deviation can be, so FitPatch finds no better place for an empty square.
    if (size <= 0) return -1;
    double deviation = 0;
    for (int channel = 0; channel < 3; ++channel) {
        double sum = 0;
        double lowest = m_grid.At(corner)[channel];
        double highest = lowest;
        for (int i = 0; i < size * size; ++i) {
            const double value = m_grid.At(corner + ChartPoint{i % size, i / size})[channel];
            sum += value;
            lowest = std::min(lowest, value);
            highest = std::max(highest, value);
        }
        const double mean = sum / (size * size);
        deviation = std::max({deviation, highest - mean, mean - lowest});
    }
    return deviation;
}

int CChartPatches::GetMeanSize() const {
    const int count = static_cast<int>(m_patches.size());
    // Starting at half the count rounds to the nearest: sizes 3, 3, 4 and 4 give (2 + 14) / 4 = 4.
    // The list must not be empty.
    int sum = count / 2;
    for (const ChartPatch& patch : m_patches)
        sum += patch.size;
    return sum / count;
}

// Drops the small patches, and shrinks those that lie in a larger area of their colour to its middle.
void CChartPatches::RefinePatches() {
    const int meanSize = GetMeanSize();
    for (std::size_t i = 0; i < m_patches.size();) {
        ChartPatch& patch = m_patches[i];
        if (patch.size < meanSize) {
            ReplaceByLast(m_patches, i);
            continue;
        }
        const ChartPoint center = patch.GetCenter();
        const Run run = FollowColor(center);
        const ChartPoint extent = run.last - run.first + ChartPoint{1, 1};
        // Keeps the middle half of the area: for a centre of 10 and a run from 4 to 16, the corner
        // is 15 / 2 = 7 and the size is 13 - 7 + 1 = 7, so the centre is still 10.
        if (extent.x > patch.size && extent.y > patch.size) {
            patch.corner = (run.first + center + ChartPoint{1, 1}) / 2;
            const ChartPoint span = (run.last + center + ChartPoint{1, 1}) / 2 - patch.corner;
            patch.size = std::min(span.x, span.y) + 1;
        }
        ++i;
    }
    // The new squares were set without regard to each other, so two of them can lie in the same
    // area.
    RemoveOverlaps();
}

void CChartPatches::RemoveOverlaps() {
    for (std::size_t i = 0; i < m_patches.size(); ++i) {
        for (std::size_t j = i + 1; j < m_patches.size();) {
            if (!Overlap(m_patches[i], m_patches[j])) {
                ++j;
            } else if (m_patches[i].size >= m_patches[j].size) {
                ReplaceByLast(m_patches, j);
            } else {
                // The patch that moves to i hasn't been compared with those after it, so j starts
                // again. The patches before i have already been compared with it.
                ReplaceByLast(m_patches, i);
                j = i + 1;
            }
        }
    }
}

// If the size isn't smaller than the patch, the loops don't run and the corner stays.
void CChartPatches::FitPatch(ChartPatch& patch, int size) const {
    ChartPoint best = patch.corner;
    double bestDeviation = BlockDeviation(size, best);
    for (int dy = 0; dy < patch.size - size; ++dy) {
        for (int dx = 0; dx < patch.size - size; ++dx) {
            const ChartPoint corner = patch.corner + ChartPoint{dx, dy};
            const double deviation = BlockDeviation(size, corner);
            if (deviation >= bestDeviation) continue;
            bestDeviation = deviation;
            best = corner;
        }
    }
    patch.corner = best;
    patch.size = size;
}

// The four walks compare with the centre cell, not with the cell before. The x values come from
// the centre's row and the y values from its column, so the corner points themselves may have
// another colour.
CChartPatches::Run CChartPatches::FollowColor(ChartPoint center) const {
    const auto follow = [&](ChartPoint step) {
        ChartPoint cell = center;
        while (m_grid.Contains(cell + step) && SameColor(m_grid.At(center), m_grid.At(cell + step)))
            cell = cell + step;
        return cell;
    };
    return {{follow({-1, 0}).x, follow({0, -1}).y}, {follow({1, 0}).x, follow({0, 1}).y}};
}

// The sum of both ends is twice their middle, hence the half cells: ends at 4 and 9 give 13, which
// is 6.5 cells.
ChartPoint CChartPatches::PatchExtent(const ChartPatch& patch) const {
    const Run run = FollowColor(patch.GetCenter());
    return run.first + run.last;
}

// Takes the centre cell alone, not a mean. The reference must not have a channel of zero.
CChartPatches::Color CChartPatches::PatchColor(const ChartPatch& patch, const Color& reference) const {
    const CChartGrid::Cell& cell = m_grid.At(patch.GetCenter());
    return {cell[0] / reference[0], cell[1] / reference[1], cell[2] / reference[2]};
}
