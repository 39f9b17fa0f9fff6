// Recognises the two kinds of chart among the patches that were found.
#include <algorithm>

#include "engine/spare/chart_search/chart_patches.h"

namespace {

using Color = CChartGrid::Color;

// More patches make a large chart, fewer a small one.
constexpr std::size_t kDividingCount = 75;
// The ring of grey patches around a large chart's white one.
constexpr std::size_t kRingSize = 12;
// Up to three patches of the ring may have gone undetected.
constexpr std::size_t kLeastOfRing = 9;

// Odd coordinates round up: 7 half cells become cell 4, and 6 become cell 3.
ChartPoint ToCells(ChartPoint halfCells) {
    return (halfCells + ChartPoint{1, 1}) / 2;
}

// Shares of the sum leave out the brightness: (200, 100, 100) becomes (0.5, 0.25, 0.25). Black
// gives 0 / 0, and as comparisons with NaN fail, a black patch matches no hue.
Color GetChromaticity(const Color& color) {
    const double sum = color[0] + color[1] + color[2];
    return {color[0] / sum, color[1] / sum, color[2] / sum};
}

// The limits are exclusive and scale with the unit, so a unit of zero accepts nothing.
bool IsBetween(double value, double low, double high, double unit) {
    return value > low * unit && value < high * unit;
}

// Lets a patch be looked up by its position alone, before there is a grey to judge colours by.
bool IsAnyColor(const Color&) {
    return true;
}

// Tests only the balance of the channels, not the brightness: for a red of 100, green and blue
// must lie between 90 and 110. IsBlack works the same way with a wider band, 70 to 140.
bool IsWhite(const Color& c) {
    return IsBetween(c[1], 0.9, 1.1, c[0]) && IsBetween(c[2], 0.9, 1.1, c[0]);
}

bool IsBlack(const Color& c) {
    return IsBetween(c[1], 0.7, 1.4, c[0]) && IsBetween(c[2], 0.7, 1.4, c[0]);
}

bool IsYellowGreen(const Color& c) {
    return c[1] > c[0] && c[0] > c[2];
}

bool IsSkin(const Color& c) {
    return c[0] > c[1] && c[0] > c[2];
}

bool IsCyan(const Color& c) {
    return c[0] < c[1] && c[0] < c[2];
}

}  // namespace

ChartPoint CChartPatches::GetMeanCenter() const {
    ChartPoint sum;
    for (const ChartPatch& patch : m_patches)
        sum = sum + patch.GetCenter();
    return sum / static_cast<int>(m_patches.size());
}

// The pointer leads into m_patches and holds only while that list is not rebuilt. Distances are
// truncated to whole cells, and among equals the earlier patch wins. The result is null when no
// patch qualifies.
ChartPatch* CChartPatches::FindNearest(ChartPoint cell,
                                       const std::function<bool(const ChartPatch&)>& qualifies) {
    ChartPatch* nearest = nullptr;
    int shortest = 0;
    for (ChartPatch& patch : m_patches) {
        const int distance = (patch.GetCenter() - cell).Length();
        if ((nearest && distance >= shortest) || !qualifies(patch)) continue;
        nearest = &patch;
        shortest = distance;
    }
    return nearest;
}

// Marking the result makes repeated calls with the same cell and flag go through the patches from
// near to far. The flag must be cleared before a new search.
ChartPatch* CChartPatches::ExamineNearest(ChartPoint cell, int flag) {
    ChartPatch* nearest = FindNearest(cell, [&](const ChartPatch& patch) { return !(patch.flags & flag); });
    if (nearest) nearest->flags |= flag;
    return nearest;
}

int CChartPatches::GetBrightness(const ChartPatch& patch) const {
    const Color color = PatchColor(patch);
    return static_cast<int>(color[0] + color[1] + color[2]);
}

// Works outward from the white patch: its neutral ring gives a direction, the direction gives four
// expected points, and bright patches near these correct them. Once the ring is found
// m_chartPoints is overwritten, even if the result is then false.
bool CChartPatches::LocateLargeChart() {
    if (m_patches.size() <= kDividingCount) return false;
    // What an earlier attempt examined must be looked at again.
    for (ChartPatch& patch : m_patches)
        patch.flags = 0;
    const ChartPatch* white = FindWhitePatch();
    if (!white) return false;
    const std::vector<const ChartPatch*> ring = FindNeutralNeighbors(*white);
    if (ring.size() < kLeastOfRing) return false;
    // Taken before any patch is fitted, so that the whole loop uses one limit.
    const int meanSize = GetMeanSize();
    for (ChartPatch& patch : m_patches) {
        if (patch.size > meanSize && &patch != white) FitPatch(patch, meanSize);
    }

    // The ring's brightest patch lies on a diagonal that leads to a bright patch in the chart's border.
    const ChartPatch* scale = *std::ranges::max_element(
        ring.begin() + 1, ring.end(), {}, [&](const ChartPatch* patch) { return GetBrightness(*patch); });
    const ChartPoint center = PatchExtent(*white);
    // Multiplying before dividing keeps the precision: an offset of (6, 6) gives an arm of (22,
    // 22). Quarter turns of the arm give the other points clockwise, so an arm of (-22, -22) puts
    // them at the top left, top right, bottom right and bottom left.
    const ChartPoint arm = 11 * (PatchExtent(*scale) - center) / 3;
    m_chartPoints = {center + arm, center + arm.Turned(), center - arm, center - arm.Turned()};
    int found = 0;
    // A point without a bright enough patch keeps its computed position, and one such point is
    // tolerated below.
    for (int point = 0; point < 4; ++point)
        found += SnapToBrightPatch(point, 3 * GetBrightness(*scale) / 4);

    auto& [first, second, third, fourth] = m_chartPoints;
    // Both edges are copied before the points change. If they are 120 long, the first and third
    // points move outward by 30 and the second and fourth by 40, which is the same layout after a
    // half turn of the chart.
    const ChartPoint top = second - first;
    const ChartPoint bottom = third - fourth;
    m_chartPoints = {first - 3 * top / 12, second + 4 * top / 12, third + 3 * bottom / 12,
                     fourth - 4 * bottom / 12};
    return found >= 3;
}

// Tries the quarter of the patches nearest to the middle. The caller has cleared the flags, so
// ExamineNearest still has an unmarked patch on every pass. White must be at least twice the mean
// size, with all three ratios above 2.
ChartPatch* CChartPatches::FindWhitePatch() {
    const ChartPoint center = GetMeanCenter();
    const int meanSize = GetMeanSize();
    for (std::size_t i = 0; i < m_patches.size() / 4; ++i) {
        ChartPatch* patch = ExamineNearest(center, ChartPatch::kExamined);
        const Color ratios = PatchColor(*patch, m_grid.GetMeanColor());
        if (patch->size < 2 * meanSize ||
            !std::ranges::all_of(ratios, [](double ratio) { return ratio > 2; }))
            continue;
        patch->flags |= ChartPatch::kWhite;
        return patch;
    }
    return nullptr;
}

// Collects patches from near to far until there are twelve or none is left, so the first one is
// the nearest. It has its own flag, because FindWhitePatch has already marked some of these
// patches as examined. For a white with equal shares of 1/3, each share must lie between 0.25 and
// about 0.417.
std::vector<const ChartPatch*> CChartPatches::FindNeutralNeighbors(const ChartPatch& white) {
    const Color hue = GetChromaticity(PatchColor(white));
    const auto isLeft = [](const ChartPatch& patch) {
        return !(patch.flags & (ChartPatch::kWhite | ChartPatch::kExaminedAsNeighbor));
    };
    std::vector<const ChartPatch*> neutrals;
    while (neutrals.size() < kRingSize) {
        ChartPatch* patch = FindNearest(white.GetCenter(), isLeft);
        if (!patch) break;
        patch->flags |= ChartPatch::kExaminedAsNeighbor;
        if (!std::ranges::equal(GetChromaticity(PatchColor(*patch)), hue,
                                [](double share, double unit) { return IsBetween(share, 0.75, 1.25, unit); }))
            continue;
        patch->flags |= ChartPatch::kNeutral;
        neutrals.push_back(patch);
    }
    return neutrals;
}

// The flag belongs to one point, so a patch rejected for one corner can still be tried for
// another.
bool CChartPatches::SnapToBrightPatch(int point, int leastBrightness) {
    const int examined = ChartPatch::ExaminedFor(point);
    // The first patch is the picture's corner, not the chart's.
    const auto isLeft = [&](const ChartPatch& patch) {
        return &patch != &m_patches.front() && !(patch.flags & examined);
    };
    // A quarter of the list is fewer than the patches that qualify at the start, so FindNearest
    // does not return null here.
    for (std::size_t i = 0; i < m_patches.size() / 4; ++i) {
        ChartPatch* patch = FindNearest(ToCells(m_chartPoints[point]), isLeft);
        patch->flags |= examined;
        if (GetBrightness(*patch) <= leastBrightness) continue;
        patch->flags |= ChartPatch::AcceptedFor(point);
        m_chartPoints[point] = PatchExtent(*patch);
        return true;
    }
    return false;
}

std::pair<const ChartPatch*, const ChartPatch*> CChartPatches::FindYellowAndRed() {
    const ChartPoint center = GetMeanCenter();
    const Color& mean = m_grid.GetMeanColor();
    const Color meanHue = GetChromaticity(mean);
    const ChartPatch* yellow = nullptr;
    const ChartPatch* red = nullptr;
    // Starting from the mean's shares means that a patch must be less blue or more red than the
    // picture as a whole.
    double leastBlue = meanHue[2];
    double mostRed = meanHue[0];
    for (std::size_t i = 0; i < m_patches.size() / 2; ++i) {
        const ChartPatch* patch = ExamineNearest(center, ChartPatch::kExamined);
        const Color color = PatchColor(*patch);
        const Color hue = GetChromaticity(color);
        // With a mean of 100 in each channel, (300, 250, 60) passes as yellow with a blue share of
        // about 0.1, and (180, 60, 50) goes on to the red test. A yellow that is no better than
        // the last one is skipped and not tried as red.
        if (color[0] > 2 * mean[0] && color[1] > 2 * mean[1] && hue[2] < meanHue[2]) {
            if (hue[2] >= leastBlue) continue;
            leastBlue = hue[2];
            yellow = patch;
        } else if (color[0] > mean[0] && hue[0] > mostRed) {
            mostRed = hue[0];
            red = patch;
        }
    }
    return {yellow, red};
}

// Takes the step from red to yellow as one column, derives the row step from it, and predicts the
// other patches from these two. All four corners must be confirmed by colour. A failure can leave
// some of m_chartPoints already changed.
bool CChartPatches::LocateSmallChart() {
    if (m_patches.size() >= kDividingCount) return false;
    for (ChartPatch& patch : m_patches)
        patch.flags = 0;
    const auto [yellowPatch, redPatch] = FindYellowAndRed();
    if (!yellowPatch || !redPatch) return false;
    const ChartPoint yellow = PatchExtent(*yellowPatch);
    const ChartPoint red = PatchExtent(*redPatch);
    // One patch further, on the upright chart.
    const ChartPoint right = yellow - red;
    const ChartPoint down = right.Turned();

    // The lambda below refers to this variable, so the light grey patch assigned later affects
    // every search after it.
    Color grey{1, 1, 1};
    const auto find = [&](ChartPoint expected, bool (*hasColor)(const Color&)) {
        const ChartPoint cell = ToCells(expected);
        return FindNearest(cell, [&](const ChartPatch& patch) {
            return (patch.GetCenter() - cell).Length() < right.Length() && hasColor(PatchColor(patch, grey));
        });
    };
    // Each corner is reached from a neighbour whose colour is easier to tell.
    const auto locate = [&](int point, const ChartPatch* neighbor, ChartPoint step,
                            bool (*hasColor)(const Color&)) {
        if (!neighbor) return false;
        // The corner is the neighbour's position plus the step. The patch found there only
        // confirms the colour and does not move the point.
        m_chartPoints[point] = PatchExtent(*neighbor) + step;
        return m_grid.Contains(ToCells(m_chartPoints[point])) && find(m_chartPoints[point], hasColor);
    };
    const ChartPatch* lightGrey = find(red - right + down, IsAnyColor);
    if (lightGrey) grey = PatchColor(*lightGrey);
    // The corners run clockwise from 0 at the top left, so white is 3 at the bottom left. Its
    // check comes first: without a light grey patch it fails, and the colour searches that depend
    // on that grey are not run.
    return locate(3, lightGrey, -right, IsWhite) &&
           locate(1, find(yellow + right - down, IsYellowGreen), right - down, IsCyan) &&
           locate(0, find(red - right - 2 * down, IsSkin), -right, IsSkin) &&
           locate(2, find(yellow + 2 * right, IsCyan), down, IsBlack);
}
