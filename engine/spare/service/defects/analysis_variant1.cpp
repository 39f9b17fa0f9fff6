// The choice of the tests, and those for the six-megapixel sensors, which know single pixels only.
#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/spare/service/defects/defect_analysis.h"
#include "engine/spare/service/defects/defect_counters.h"

namespace {

constexpr int kRowsPerReport = 25;

// The last five filtered rows.
class CRowRing {
public:
    explicit CRowRing(int width) { m_rows.fill(std::vector<int>(width)); }
    // Row y shares its slot with row y + 5, so loading y + 2 drops y - 3. Adding 5 first keeps the
    // index valid for the negative rows that an area starting at row 0 asks for.
    int* operator[](int y) { return m_rows[(y + 5) % 5].data(); }

private:
    std::array<std::vector<int>, 5> m_rows;
};

// Drops one lowest and one highest of five neighbours: 10, 12, 11, 90, 9 gives 132 - 9 - 90 = 33.
// Near the left edge the first column is repeated, but the right side is read unchecked, so `end`
// must stay 2 below the row's width.
void SumMiddleThreeOfFive(const std::uint16_t* row, int first, int end, int* sums) {
    for (int x = first; x < end; ++x) {
        const std::array<int, 5> five{row[std::max(x - 2, first)], row[std::max(x - 1, first)], row[x],
                                      row[x + 1], row[x + 2]};
        const auto [lowest, highest] = std::ranges::minmax(five);
        sums[x] = five[0] + five[1] + five[2] + five[3] + five[4] - lowest - highest;
    }
}

// Against the trimmed mean of 5 x 5 pixels.
int TestDarkFrame(DefectAnalysis& analysis) {
    const SensorPlane& image = analysis.image;
    const int first = analysis.layout.active.left;
    const int end = image.width - 2;
    CRowRing ring(image.width);
    // Loads rows 0 to 3; the loop adds row y + 2 before it tests row y.
    for (int y = 0; y < 4; ++y)
        SumMiddleThreeOfFive(image.Row(y), first, end, ring[y]);
    int marked = 0;
    for (int y = 2; y < image.height - 2; ++y) {
        if (y % kRowsPerReport == 0 && !analysis.step.Report(y, image.height - 2)) break;
        SumMiddleThreeOfFive(image.Row(y + 2), first, end, ring[y + 2]);
        const std::array rows{ring[0], ring[1], ring[2], ring[3], ring[4]};
        for (int x = first; x < end; ++x) {
            // Five rows of three kept pixels make 15 values, and the 7 rounds to the nearest. The
            // order of the rows in the ring doesn't matter to the sum.
            const int signal =
                (rows[0][x] + rows[1][x] + rows[2][x] + rows[3][x] + rows[4][x] + 7) / 15 - analysis.pedestal;
            const int own = image.At(x, y) - analysis.pedestal;
            // With a signal of 40, values from 20 to 80 pass. The floor of 5 takes over once half
            // the signal falls below it.
            if (own < std::max(signal / 2, 5) || own > 2 * signal)
                marked += analysis.defects.MarkDefect(x, y);
        }
    }
    return marked;
}

// At an edge the inner neighbour is used twice, so the median is that neighbour and the edge
// pixel's own value has no effect.
void TakeSameColourMedians(const std::uint16_t* row, const SensorRect& area, int* medians) {
    for (int x = area.left; x < area.right; ++x) {
        medians[x] = MedianOf3(row[x - 2 < area.left ? x + 2 : x - 2], row[x],
                               row[x + 2 < area.right ? x + 2 : x - 2]);
    }
}

// Against the mean of 3 x 3 median-filtered pixels of the same colour.
int TestLitFrame(DefectAnalysis& analysis) {
    const SensorPlane& image = analysis.image;
    const SensorRect& area = analysis.layout.active;
    CRowRing ring(image.width);
    // The two rows above the area are stood in for by the rows 2 further down, which have the same
    // colours.
    for (int y = area.top - 2; y < area.top + 2; ++y)
        TakeSameColourMedians(image.Row(y < area.top ? y + 2 : y), area, ring[y]);
    analysis.phaseCounts = {};
    int marked = 0;
    for (int y = area.top; y < area.bottom - 2; ++y) {
        if (y % kRowsPerReport == 0 && !analysis.step.Report(y, image.height - 2)) break;
        TakeSameColourMedians(image.Row(y + 2), area, ring[y + 2]);
        const auto column = [above = ring[y - 2], own = ring[y], below = ring[y + 2]](int x) {
            return above[x] + own[x] + below[x];
        };
        for (int x = area.left + 2; x < area.right - 2; ++x) {
            const int level = (column(x - 2) + column(x) + column(x + 2) + 4) / 9;
            const double allowed = analysis.allowedDeviation[SiteAt(y, x)];
            const int value = image.At(x, y);
            // For a level of 1000 and an allowed deviation of 0.25, values from 750 to 1250 pass.
            if (value >= static_cast<int>(level * (1 - allowed)) &&
                value <= static_cast<int>(level * (1 + allowed)))
                continue;
            const int isNew = analysis.defects.MarkDefect(x, y);
            analysis.phaseCounts[SiteAt(y, x)] += isNew;
            marked += isNew;
        }
    }
    return marked;
}

}  // namespace

// Relies on the order of AnalysisKind: kWhite and all kinds after it get the lit test.
int DetectDefectsVariant1(DefectAnalysis& analysis, AnalysisKind kind) {
    if (kind == AnalysisKind::kDark) return TestDarkFrame(analysis);
    return kind >= AnalysisKind::kWhite ? TestLitFrame(analysis) : 0;
}

// Only variant 3 tells the passes apart; the others run the same tests whatever the pass.
int DetectDefects(DefectAnalysis& analysis, AnalysisKind kind, AnalysisPass pass) {
    analysis.messages = 0;
    if (UsesVariant4Analysis(analysis.variant)) return DetectDefectsVariant4(analysis, kind);
    if (analysis.variant == 3) return DetectDefectsVariant3(analysis, kind, pass);
    return analysis.variant == 1 || analysis.variant == 2 ? DetectDefectsVariant1(analysis, kind) : 0;
}
