// What the raw processor makes of dark frames.
#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/pipeline/statistics/linear_regression.h"
#include "engine/rawprocessing/preference_switches.h"
#include "engine/rawprocessing/progress_range.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// The largest value that still reads as positive through Signed.
constexpr std::int32_t kHighestDark = 0x7FFF;

// The dark plane holds signed values in unsigned samples: 65533 stands for -3.
std::int32_t Signed(std::uint16_t dark) {
    return static_cast<std::int16_t>(dark);
}

Moments MeasureDark(const std::uint16_t* plane, const RawFrame& frame, const CXRect& area) {
    Moments moments;
    for (std::int32_t row = area.m_top; row < area.m_bottom; ++row) {
        for (std::int32_t column = area.m_left; column < area.m_right; ++column) {
            moments.Add(Signed(plane[frame.RowStart(row) + column]));
        }
    }
    return moments;
}

// Looks for a column of a dark frame that is brighter than the next ones of its colour, in blocks of rows.
class CBrightColumnSearch {
public:
    static constexpr std::int32_t kBlockRows = 100;

    CBrightColumnSearch(const CRawProcessor& processor, std::span<const std::uint16_t> columnOffsets)
        : m_processor(processor), m_frame(processor.GetFrame()), m_columnOffsets(columnOffsets) {}

    // This can lie above the active area when there are fewer than 100 active rows, so callers
    // have to check it before measuring.
    std::int32_t LowestBlock() const { return m_frame.EndRow() - kBlockRows; }

    bool IsBright(std::int32_t column) const {
        // Judged by the lowest block alone, against the brighter neighbour: with neighbours at 200
        // and 230 the column must exceed 280. A column that can't be measured isn't bright.
        const auto levels = LevelsAround(column, LowestBlock());
        return levels && (*levels)[1] > std::max((*levels)[0], (*levels)[2]) + 50;
    }

    // Above the mean of the two neighbours.
    double Excess(std::int32_t column, std::int32_t block) const {
        const auto levels = LevelsAround(column, block);
        // The 0 for an unmeasurable block ends FollowUpwards, as its callers pass limits above 0.
        return levels ? (*levels)[1] - ((*levels)[0] + (*levels)[2]) / 2 : 0;
    }

    // The first row of the topmost block up to which the excess stays above the limit.
    std::int32_t FollowUpwards(std::int32_t column, double limit) const {
        // The lowest block is taken as given and not tested. The last step is cut short at the top
        // margin: from 250 with a margin of 30 the blocks start at 150, 50 and 30, the last two
        // overlapping.
        std::int32_t block = LowestBlock();
        while (block > m_frame.topMargin) {
            const std::int32_t above = std::max(block - kBlockRows, m_frame.topMargin);
            if (Excess(column, above) <= limit) break;
            block = above;
        }
        return block;
    }

private:
    std::optional<std::array<double, 3>> LevelsAround(std::int32_t column, std::int32_t block) const {
        std::array<double, 3> levels;
        for (std::int32_t i = 0; i < 3; ++i) {
            // Two columns apart is the nearest of the same colour, so callers must keep two
            // columns away from the borders.
            const std::int32_t x = column + 2 * (i - 1);
            Moments moments;
            for (std::int32_t row = block; row < block + kBlockRows; ++row) {
                if (m_processor.GetDefectMap().IsMarked(row, x)) continue;
                moments.Add(m_processor.GetRawPlane()[m_frame.RowStart(row) + x]);
            }
            // Fewer than 50 unmarked pixels out of 100 are too few for a level, and one such
            // column makes the whole comparison void.
            if (moments.count < kBlockRows / 2) return std::nullopt;
            // Takes out the offset already known for the column, so that it doesn't pass for
            // brightness.
            levels[i] = moments.Mean() - m_columnOffsets[x];
        }
        return levels;
    }

    const CRawProcessor& m_processor;
    const RawFrame& m_frame;
    std::span<const std::uint16_t> m_columnOffsets;
};

void MeasureRamp(const CBrightColumnSearch& search, ColumnRamp& ramp) {
    // The limit is lower than the one for marking pixels, so a ramp can begin further up than the
    // marked stretch.
    const std::int32_t start = search.FollowUpwards(ramp.column, 10);
    // The mean of a block stands for its middle, hence half a block below its first row.
    ramp.firstRow = static_cast<std::uint16_t>(start + CBrightColumnSearch::kBlockRows / 2);
    ramp.startValue = ClampToSample(search.Excess(ramp.column, start));
    ramp.endValue = ClampToSample(search.Excess(ramp.column, search.LowestBlock()));
    // An excess that shrinks downwards is stored as the drop alone: 90 at the start and 60 at the
    // end become 30 and 0.
    if (ramp.endValue >= ramp.startValue) return;
    ramp.startValue -= ramp.endValue;
    ramp.endValue = 0;
}

}  // namespace

void CRawProcessor::SetDarkStatistics(std::int16_t mean, std::uint16_t noise) {
    m_DarkMean = mean;
    m_DarkNoise = noise;
}

// By columns, the noise is the average deviation within a column, so fixed differences between
// columns don't count: two steady columns at 10 and 30 give 0. Otherwise they raise it.
void CRawProcessor::DarkStatistics(bool byColumns) {
    std::vector<Moments> columns(m_frame.ActiveWidth());
    for (std::int32_t row = m_frame.topMargin; row < m_frame.EndRow(); ++row) {
        const std::uint16_t* dark = DarkRow(row) + m_frame.leftMargin;
        for (Moments& column : columns) {
            column.Add(Signed(*dark++));
        }
    }
    Moments all;
    double meanOfDeviations = 0;
    for (const Moments& column : columns) {
        // Merging the column moments gives those of the whole area without a second pass over the
        // plane.
        all.Add(column);
        meanOfDeviations += column.Deviation() / columns.size();
    }
    SetDarkStatistics(static_cast<std::int16_t>(std::lround(all.Mean())),
                      ClampToSample((byColumns ? meanOfDeviations : all.Deviation()) + 0.5));
}

// Light makes the middle of the frame brighter than its masked sides.
bool CRawProcessor::CheckDarkStripe(bool loose) const {
    constexpr std::int32_t groupRows = 32;
    constexpr std::int32_t period = CCCDCorrection::kPatternPeriod;
    if (m_frame.width < period) return false;
    CLinearRegression line;
    // Rows that don't fill a group are split between top and bottom: 3210 active rows leave 10, so
    // the first group starts 5 rows down.
    for (std::int32_t top = m_frame.topMargin + m_frame.ActiveHeight() % groupRows / 2;
         top + groupRows <= m_frame.EndRow(); top += groupRows) {
        const auto meanOf = [&](std::int32_t first, std::int32_t end) {
            return MeasureDark(m_DarkPlane.data(), m_frame, CXRect(first, top, end, top + groupRows)).Mean();
        };
        // The middle is cut to whole pattern periods inside the active area, and the sides are one
        // period each at the outer edges, so the pattern weighs equally in all three means.
        const double middle =
            meanOf((m_frame.leftMargin / period + 1) * period, m_frame.EndColumn() / period * period);
        // One group of rows over twice the darker side is enough to refuse the frame, in loose
        // mode too.
        if (middle > 2 * std::min(meanOf(0, period), meanOf(m_frame.width - period, m_frame.width)))
            return false;
        line.Add(top + groupRows / 2, middle);
    }
    double slope = 0;
    double intercept = 0;
    const double goodness = line.Solve(slope, intercept);
    // Loose mode asks just for a plausible level where the fitted line meets row 0. The strict
    // test also wants a dark level that doesn't fall down the frame and lies close to a line.
    if (loose) return intercept >= 50 && intercept <= 20000;
    return slope >= 0 && goodness >= 0.7 && intercept >= 50 && intercept <= 10000;
}

void CRawProcessor::AccumulateServiceRow(std::int32_t row) {
    // Keeps the differences above 0.
    constexpr std::int32_t pedestal = 1100;
    const std::uint16_t* raw = RawRow(row);
    std::uint16_t* dark = DarkRow(row);
    // Even shots add and odd ones subtract, and shot 0 discards what the plane held. Raw values of
    // 300, 320, 310 and 300 lead to 1400, 1080, 1390 and 1090, so the pedestal stays in the
    // result. Odd shots leave the margins alone.
    if (m_ShotIndex % 2 == 0) {
        for (std::int32_t column = 0; column < m_frame.width; ++column) {
            dark[column] = ClampToSample(raw[column] + (m_ShotIndex == 0 ? pedestal : dark[column]));
        }
    } else if (m_frame.IsActiveRow(row)) {
        for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
            dark[column] = ClampToSample(dark[column] - raw[column]);
        }
    }
}

// A pair is a long exposure and one of no length; their difference is the dark current.
void CRawProcessor::ReceiveDarkPairRow(std::int32_t row) {
    const std::uint16_t* raw = RawRow(row);
    std::uint16_t* dark = DarkRow(row);
    // Row 0 must come first in each shot, or the moments of the previous pair would be mixed in.
    if (row == 0) m_darkPair = {};
    if (m_ShotIndex % 2 == 0) {
        std::transform(raw, raw + m_frame.width, dark,
                       [](std::int32_t value) { return std::min(value, kHighestDark); });
    } else if (m_frame.IsActiveRow(row)) {
        for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
            // The subtraction may wrap: 100 - 130 is stored as 65506, which Signed reads as -30.
            // The next even shot overwrites it, so AccumulateDarkPair has to run before that.
            dark[column] -= std::min<std::uint16_t>(raw[column], kHighestDark);
            m_darkPair.Add(Signed(dark[column]));
        }
    }
}

// The sensor warms up during a series, so each pair is scaled to the noise of the first.
void CRawProcessor::AccumulateDarkPair() {
    const std::uint16_t noise = ClampToSample(m_darkPair.Deviation() + 0.5);
    const std::size_t count = std::size_t(m_frame.ActiveWidth()) * m_frame.ActiveHeight();
    // The first pair sets the reference noise and clears the sums. Sums of another size force the
    // same fresh start.
    if (m_ShotIndex == 1 || m_darkPairSums.size() != count) {
        SetDarkStatistics(static_cast<std::int16_t>(std::lround(m_darkPair.Mean())), noise);
        m_darkPairSums.assign(count, 0);
    }
    // A first pair with noise 40 and a later one with 50 give 0.8. If either is 0, the pair counts
    // unscaled.
    const double weight = noise > 0 && m_DarkNoise > 0 ? static_cast<double>(m_DarkNoise) / noise : 1;
    // The sums cover active pixels alone, row by row without gaps. FinishDarkSeries must walk them
    // in the same order.
    std::int32_t* sum = m_darkPairSums.data();
    for (std::int32_t row = m_frame.topMargin; row < m_frame.EndRow(); ++row) {
        for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column, ++sum) {
            *sum = static_cast<std::int32_t>(
                std::clamp(*sum + std::trunc(Signed(DarkRow(row)[column]) * weight), -1e9, 1e9));
        }
    }
}

void CRawProcessor::FinishDarkSeries(DarkCorrection mode, CProgressRange* progress) {
    if (mode == DarkCorrection::kScaledBlackShot) return TakeSingleDarkFrame(progress);
    // Shot indices count from 0, so index 3 means two pairs. A long exposure still without its
    // partner isn't counted: index 4 gives two as well.
    const std::int32_t pairs = (m_ShotIndex + 1) / 2;
    if (pairs > 0 && m_darkPairSums.size() == std::size_t(m_frame.ActiveWidth()) * m_frame.ActiveHeight()) {
        const std::int32_t* sum = m_darkPairSums.data();
        for (std::int32_t row = m_frame.topMargin; row < m_frame.EndRow(); ++row) {
            for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
                // Half the divisor is added to round: a sum of 7 over 2 pairs gives 4. Negative
                // averages become 0.
                DarkRow(row)[column] =
                    static_cast<std::uint16_t>(std::clamp((*sum++ + pairs / 2) / pairs, 0, kHighestDark));
            }
        }
    }
    // Assigning an empty vector gives the memory back, and its size makes the next series start
    // afresh.
    m_darkPairSums = std::vector<std::int32_t>();
    // Replaces the figures of the first pair, which served as the reference until now, by those of
    // the averaged plane.
    DarkStatistics(false);
}

// The statistics leave out the corner that the output amplifier warms.
void CRawProcessor::TakeSingleDarkFrame(CProgressRange* progress) {
    std::ranges::copy(m_RawPlane, m_DarkPlane.begin());
    const double radius = m_frame.height / 10;
    Moments moments;
    for (std::int32_t row = m_frame.topMargin; row < m_frame.EndRow(); ++row) {
        if (progress && row % 100 == 0) progress->SetFraction(static_cast<double>(row) / m_frame.height);
        // The corner is a quarter circle around the origin of the plane: with a radius of 400, row
        // 240 skips the first 320 columns. The test on the row keeps the root from going negative.
        const auto cornerEnd =
            static_cast<std::int32_t>(row < radius ? std::ceil(std::sqrt(radius * radius - row * row)) : 0);
        for (std::int32_t column = std::max(cornerEnd, m_frame.leftMargin); column < m_frame.EndColumn();
             ++column) {
            const std::int32_t value = Signed(DarkRow(row)[column]);
            // Extreme values and known defects would inflate the noise.
            if (std::abs(value) < 20000 && !m_DefectMap.IsMarked(row, column)) moments.Add(value);
        }
    }
    SetDarkStatistics(0, ClampToSample(moments.Deviation()));
    m_CCDCorrection.SetBlackShotPlane(m_DarkPlane);
    m_CCDCorrection.SetFlatField(m_GainPlane, &m_DefectMap);
}

void CRawProcessor::DetectBrightColumns() {
    const CBrightColumnSearch search(*this, m_CCDCorrection.GetColumnOffsets());
    // Too short for a single block, so nothing is marked and the ramps stay as they were.
    if (search.LowestBlock() < m_frame.topMargin) return;
    std::vector<ColumnRamp> ramps = m_CCDCorrection.GetColumnRamps();
    for (std::int32_t column = m_frame.leftMargin + 2; column < m_frame.EndColumn() - 2; ++column) {
        if (!search.IsBright(column)) continue;
        // At least the lowest block is overwritten. The search reads the raw plane, so marking
        // here doesn't disturb the test of the columns that follow.
        for (std::int32_t row = search.FollowUpwards(column, 40); row < m_frame.EndRow(); ++row) {
            DarkRow(row)[column] = kHighestDark;
        }
        // A bright column without a ramp gets no new one; existing ramps are measured again.
        for (ColumnRamp& ramp : ramps) {
            if (ramp.column == column) MeasureRamp(search, ramp);
        }
    }
    m_CCDCorrection.ReplaceColumnRamps(ramps);
}

std::int32_t CRawProcessor::MarkDarkOutliers(DarkCorrection mode) {
    if (mode != DarkCorrection::kScaledBlackShot) return 0;
    std::int32_t count = 0;
    for (std::int32_t row = 3; row < m_frame.height; ++row) {
        const std::uint16_t* dark = DarkRow(row);
        for (std::int32_t column = 0; column < m_frame.width; ++column) {
            // A difference of exactly 5000 still passes. Pixels marked before aren't counted, so
            // the result is the number of new defects.
            if (std::abs(Signed(dark[column])) <= 5000 || m_DefectMap.IsMarked(row, column)) continue;
            m_DefectMap.Mark(row, column);
            ++count;
        }
    }
    return count;
}

bool CRawProcessor::NoiseLevels(std::int32_t& low, std::int32_t& high) const {
    // On false both outputs are left unset.
    if (m_DarkNoise == 0 || !IsSwitchedOn(&CCameraPreferences::m_bMultiShotOption)) return false;
    // Noise of 25 gives 3 * 5 + 20 = 35 and a high level of 140. From 100 upwards they stay at 50
    // and 200.
    low = static_cast<std::int32_t>(3 * std::sqrt(std::min<double>(m_DarkNoise, 100)) + 20);
    high = 4 * low;
    return true;
}
