/*
 * Fits how a sensor loses charge, unpacks such a model from a block of words, and evens out the
 * gains of the four colour sites. From a level table, the losses averaged over the sections are
 * fitted first; the sections' own curves are kept only if they differ enough. From a block,
 * header, sections and measured levels are read in stored order, and PackedSize tells beforehand
 * whether the block holds all of them. Reading resamples the measured levels to fixed steps, so
 * that CorrectGain only has to interpolate.
 */
#include "engine/rawprocessing/corrections/ccd_model.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/pipeline/statistics/linear_regression.h"
#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/corrections/level_table.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

enum HeaderWord : std::size_t {
    kGainLevels = 0,
    kCellsAcross = 1,
    kCellsDown = 2,
    kCellShift = 3,
    kRowOrigin = 4,
    kColumnOrigin = 5,
    kOddRowCrosstalk = 6,
    kEvenRowCrosstalk = 7,
    kHorizontalThousandths = 9,
    kSectionCount = 12,
    kHeaderWords = 16,
};
constexpr std::size_t kWordsPerSection = 5;
constexpr std::size_t kSites = 4;
// This kind has the sections' high coefficients before the levels, later ones after them, earlier ones none.
constexpr std::uint16_t kFirstKindWithHighs = 6;

constexpr std::int32_t LossCurve::*kCurveFields[] = {&LossCurve::firstBreakpoint,
                                                     &LossCurve::secondBreakpoint, &LossCurve::low,
                                                     &LossCurve::middle, &LossCurve::high};

// A table holds the loss as a fraction of the charge before, the model as one of the charge that is left.
std::int32_t ToLoss(std::int32_t tableValue) {
    // A quarter of the charge before is a third of what is left: 8192 gives 8192 / 0.75 = 10922.
    return static_cast<std::int32_t>(tableValue / (1 - tableValue / 32768.0));
}

// At least one other loss has to lie within a tenth of the first, or the curve stays as the caller
// set it. Losses of 100, 95, 108 and 130 give 101, without the last.
void FitConstant(std::span<const std::int32_t> losses, LossCurve& curve) {
    std::int64_t sum = 0;
    std::int32_t count = 0;
    for (const std::int32_t loss : losses) {
        if (loss <= 0.9 * losses[0] || loss >= 1.1 * losses[0]) continue;
        sum += loss;
        ++count;
    }
    if (count <= 1) return;
    const auto mean = static_cast<std::int32_t>(sum / count);
    curve = {0, 1, 0, mean, mean};
}

CLinearRegression GatherField(const std::vector<CCCDModel::Section>& sections,
                              std::int32_t LossCurve::*field) {
    CLinearRegression statistics;
    for (const CCCDModel::Section& section : sections) {
        statistics.Add(section.curve.*field, 0);
    }
    return statistics;
}

// One field is enough. A breakpoint's deviation has to reach a tenth of its mean, a coefficient's
// a quarter: 2000 for a mean breakpoint of 20000. A field without a positive mean is passed over.
bool SectionsDiffer(const std::vector<CCCDModel::Section>& sections) {
    return std::ranges::any_of(kCurveFields, [&](auto field) {
        const bool isBreakpoint =
            field == &LossCurve::firstBreakpoint || field == &LossCurve::secondBreakpoint;
        const CLinearRegression statistics = GatherField(sections, field);
        const double deviation = std::sqrt(std::max(statistics.VarianceX(), 0.0));
        return statistics.MeanX() > 0 && deviation >= (isBreakpoint ? 0.1 : 0.25) * statistics.MeanX();
    });
}

// The measured levels: for each, four keys and then four means for each cell.
struct MeasuredLevels {
    std::span<const std::uint16_t> words;
    std::size_t cellCount;

    const std::uint16_t* Keys(std::size_t level) const { return &words[level * (cellCount + 1) * kSites]; }
    const std::uint16_t* Means(std::size_t level, std::size_t cell) const {
        return Keys(level) + (cell + 1) * kSites;
    }

    // Runs through the means of the cells as one array, in which the site repeats every four
    // words. Above a key of 54783, 115 percent would pass 63000, so the upper limit is held there.
    bool IsLinear(std::size_t level) const {
        for (std::size_t i = 0; i < cellCount * kSites; ++i) {
            const std::int32_t key = Keys(level)[i % kSites];
            const std::int32_t mean = Means(level, 0)[i];
            if (key > 63000 || mean < 0.85 * key || mean > (key > 54783 ? 63000 : 1.15 * key)) return false;
        }
        return true;
    }

    // Those with rising keys, up to and with the first at which the sensor saturates.
    std::size_t CountUsable() const {
        const std::size_t count = words.size() / ((cellCount + 1) * kSites);
        for (std::size_t level = 0; level < count; ++level) {
            for (std::size_t site = 0; level > 0 && site < kSites; ++site) {
                if (Keys(level)[site] < Keys(level - 1)[site]) return level;
            }
            // The first level out of line still counts, as the upper end for interpolation.
            if (!IsLinear(level)) return level + 1;
        }
        return count;
    }

    // The gain that gives a site the share that it has at the lowest level.
    double Ratio(std::size_t level, std::size_t cell, std::size_t site) const {
        // Lowest means of 100 each and means of 1000, 1000, 1000 and 800 give the last site 100 *
        // 3800 / (400 * 800) = 1.1875.
        const std::uint16_t* lowest = Means(0, cell);
        const std::uint16_t* means = Means(level, cell);
        const double divisor = std::accumulate(lowest, lowest + kSites, 0.0) * means[site];
        return divisor > 0 ? lowest[site] * std::accumulate(means, means + kSites, 0.0) / divisor : 1.0;
    }

    // Needs at least one usable level. Outside the measured keys the nearest level's ratio holds;
    // between two, the lower key is strictly below the wanted one, so the divisor isn't zero.
    double RatioAt(std::int32_t key, std::size_t usable, std::size_t cell, std::size_t site) const {
        std::size_t above = 0;
        while (above < usable && Keys(above)[site] < key) {
            ++above;
        }
        if (above == 0) return Ratio(0, cell, site);
        if (above == usable) return Ratio(usable - 1, cell, site);
        const double lowKey = Keys(above - 1)[site];
        return std::lerp(Ratio(above - 1, cell, site), Ratio(above, cell, site),
                         (key - lowKey) / (Keys(above)[site] - lowKey));
    }
};

// The cell of the grid at a row or column, and how far that lies towards the next cell.
struct GridPosition {
    std::int32_t cell = 0;
    std::int32_t remainder = 0;

    GridPosition(std::int32_t fromOrigin, std::int32_t shift, std::int32_t cellCount) {
        // One cell size is taken off first: with a shift of 8, 700 becomes 444, which is cell 1
        // and remainder 188. The last cell has no remainder, which keeps callers from blending
        // with a cell outside the grid.
        const std::int32_t position = std::max(fromOrigin - (1 << shift), 0);
        cell = std::min(position >> shift, cellCount - 1);
        remainder = cell < cellCount - 1 ? position - (cell << shift) : 0;
    }
};

}  // namespace

bool FitLossCurve(std::span<const std::uint16_t> keys, std::span<const std::int32_t> losses,
                  LossCurve& curve) {
    curve = {};
    if (losses.size() < 2) return false;
    const std::size_t peak = std::ranges::max_element(losses) - losses.begin();
    if (peak == 0) {
        FitConstant(losses, curve);
        return false;
    }

    const double range = losses[peak] - losses[0];
    // The line is fitted to the steep part only, from the last point before 10 percent of the rise
    // to the start of the run above 80 percent. Losses of 0, 5, 40, 90, 100 and 60 use points 1 to
    // 3. The peak and the first loss stop the loops at the latest.
    std::size_t riseStart = 0;
    while (losses[riseStart + 1] < losses[0] + range / 10) {
        ++riseStart;
    }
    std::size_t riseEnd = peak;
    while (losses[riseEnd - 1] > losses[peak] - range / 5) {
        --riseEnd;
    }
    CLinearRegression line;
    for (std::size_t i = riseStart; i <= riseEnd; ++i) {
        line.Add(keys[i], losses[i]);
    }
    double slope = 0;
    double intercept = 0;
    line.Solve(slope, intercept);
    if (slope == 0) return false;

    // Trailing losses of half the peak or less are dropped, so the high coefficient comes from the
    // last point above that, or from the peak.
    std::size_t last = losses.size() - 1;
    while (last > peak && losses[last] <= losses[peak] / 2.0) {
        --last;
    }
    // Solves the line for the key and takes 90 percent of it: slope 0.5 and intercept -100 put a
    // loss of 400 at 1000, so at 900. The clamp keeps a nearly flat line's result within 32 bits.
    const auto breakpointOf = [&](std::int32_t loss) {
        return static_cast<std::int32_t>(std::clamp(0.9 * (loss - intercept) / slope, -1e9, 1e9));
    };
    curve = {breakpointOf(losses[riseStart]), breakpointOf(losses[peak]), losses[riseStart], losses[peak],
             losses[last]};
    return true;
}

// Starting afresh also drops gains and crosstalk read from a block. Without a rise in the averaged
// losses no section is fitted, and the curve is what FitLossCurve left.
void CCCDModel::BuildModelFromTable(const CLevelTable& table, std::span<const std::uint16_t> keyList) {
    *this = {};
    const std::span<const std::uint16_t> keys = table.GetKeys();
    const std::span<const std::int32_t> positions = table.GetSectionPositions();
    std::vector<std::int32_t> losses(keys.size());
    for (std::size_t row = 0; row < keys.size(); ++row) {
        std::size_t sum = 0;
        for (std::size_t section = 0; section < positions.size(); ++section) {
            sum += table.GetValue(section, row);
        }
        losses[row] = ToLoss(static_cast<std::int32_t>(sum / positions.size()));
    }
    if (!FitLossCurve(keys, losses, m_curve)) return;

    const bool hasKeyList = keyList.size() >= positions.size() * keys.size();
    std::vector<Section> sections(positions.size());
    for (std::size_t section = 0; section < sections.size(); ++section) {
        for (std::size_t row = 0; row < keys.size(); ++row) {
            losses[row] = ToLoss(table.GetValue(section, row));
        }
        sections[section].startColumn = positions[section];
        FitLossCurve(hasKeyList ? keyList.subspan(section * keys.size(), keys.size()) : keys, losses,
                     sections[section].curve);
    }
    if (!SectionsDiffer(sections)) return;
    m_sections = sections;
    // The medians read the unsmoothed local copy, so no smoothed value feeds the next. Breakpoints
    // of 20000, 5000 and 21000 give the middle section 20000; the outer sections keep theirs.
    for (std::size_t i = 1; i + 1 < sections.size(); ++i) {
        m_sections[i].curve.secondBreakpoint =
            MedianOf3(sections[i - 1].curve.secondBreakpoint, sections[i].curve.secondBreakpoint,
                      sections[i + 1].curve.secondBreakpoint);
    }
}

bool CCCDModel::HasSections(std::span<const std::uint16_t> data) {
    return data[kSectionCount] >= 2;
}

std::optional<std::size_t> CCCDModel::PackedSize(std::span<const std::uint16_t> data, std::uint16_t kind) {
    if (data.size() < kHeaderWords) return std::nullopt;
    // Two levels, 3 by 2 cells and four sections of kind 6 take 16 + 2 * 7 * 4 + 4 * 6 = 96 words.
    std::size_t size =
        kHeaderWords + data[kGainLevels] * (std::size_t{data[kCellsAcross]} * data[kCellsDown] + 1) * kSites;
    if (HasSections(data)) size += data[kSectionCount] * (kWordsPerSection + (kind >= kFirstKindWithHighs));
    return size <= data.size() ? std::optional(size) : std::nullopt;
}

void CCCDModel::ReadModelBlock(std::span<const std::uint16_t> data, std::uint16_t kind) {
    m_cellsAcross = data[kCellsAcross];
    m_cellsDown = data[kCellsDown];
    // With at most 14, a gain difference times a remainder in CorrectGain stays within 32 bits.
    m_cellShift = std::min<std::int32_t>(data[kCellShift], 14);
    m_rowOrigin = data[kRowOrigin];
    m_columnOrigin = data[kColumnOrigin];
    m_oddRowCrosstalk = data[kOddRowCrosstalk];
    m_evenRowCrosstalk = data[kEvenRowCrosstalk];
    m_horizontalCoefficient = data[kHorizontalThousandths] / 1000;

    std::size_t position = kHeaderWords;
    // Hands out the next words and moves on, so the order of the calls is the layout of the block.
    const auto take = [&](std::size_t count) {
        position += count;
        return data.subspan(position - count, count);
    };
    const std::size_t sectionCount = HasSections(data) ? data[kSectionCount] : 0;
    const std::size_t cellCount = std::size_t(m_cellsAcross) * m_cellsDown;
    const auto sections = take(sectionCount * kWordsPerSection);
    auto highs = take(kind == kFirstKindWithHighs ? sectionCount : 0);
    ReadGains(take(data[kGainLevels] * (cellCount + 1) * kSites), cellCount);
    if (kind > kFirstKindWithHighs) highs = take(sectionCount);
    ReadSections(sections, highs);
}

// Without separate highs, the middle coefficient goes on to full scale. The overall curve becomes
// the mean of the sections; without sections it keeps its earlier value.
void CCCDModel::ReadSections(std::span<const std::uint16_t> sections, std::span<const std::uint16_t> highs) {
    m_sections.clear();
    for (std::size_t i = 0; i < sections.size() / kWordsPerSection; ++i) {
        const std::uint16_t* words = &sections[i * kWordsPerSection];
        m_sections.push_back(
            {words[4], {words[0], words[1], words[2], words[3], highs.empty() ? words[3] : highs[i]}});
    }
    if (m_sections.empty()) return;
    for (const auto field : kCurveFields) {
        m_curve.*field = static_cast<std::int32_t>(GatherField(m_sections, field).MeanX());
    }
}

// Resamples the measured ratios at 4096, 8192 and so on up to 65536. With no usable level the
// gains become empty, which turns CorrectGain off.
void CCCDModel::ReadGains(std::span<const std::uint16_t> levels, std::size_t cellCount) {
    const MeasuredLevels measured{levels, cellCount};
    const std::size_t usable = measured.CountUsable();
    m_gains.resize(usable > 0 ? cellCount : 0);
    for (std::size_t cell = 0; cell < m_gains.size(); ++cell) {
        for (std::int32_t level = 0; level < kLevelCount; ++level) {
            for (std::size_t site = 0; site < kSites; ++site) {
                const double ratio = measured.RatioAt((level + 1) << kLevelShift, usable, cell, site);
                m_gains[cell][level][site] = ClampToSample(ratio * kUnityGain + 0.5);
            }
        }
    }
}

void CCCDModel::CorrectGain(std::span<std::uint16_t> samples, std::int32_t row,
                            std::int32_t firstColumn) const {
    if (m_gains.empty()) return;
    const auto blend = [this](std::int32_t from, std::int32_t to, std::int32_t remainder) {
        return from + (to - from) * remainder / (1 << m_cellShift);
    };
    const GridPosition down(row - m_rowOrigin, m_cellShift, m_cellsDown);
    const CellGains* upper = &m_gains[std::size_t(down.cell) * m_cellsAcross];
    const CellGains* lower = upper + (down.remainder > 0 ? m_cellsAcross : 0);

    std::int32_t column = firstColumn;
    for (std::uint16_t& sample : samples) {
        const GridPosition across(column - m_columnOrigin, m_cellShift, m_cellsAcross);
        const std::int32_t site = SiteAt(row, column++);
        const auto gainAt = [&](std::int32_t level) {
            const auto inCell = [&](std::int32_t cell) {
                return blend(upper[cell][level][site], lower[cell][level][site], down.remainder);
            };
            return blend(inCell(across.cell), inCell(across.cell + (across.remainder > 0)), across.remainder);
        };

        constexpr std::int32_t levelSize = 1 << kLevelShift;
        const std::int32_t level = sample >> kLevelShift;
        // Sample 6000 is in level 1 with 1904 over. Gains of 33000 at 4096 and 33400 at 8192 give
        // 33185, and 6000 becomes 6076. Below 4096 the gain starts from unity; above, dividing by
        // 4095 lets 65535 reach the last gain in full.
        const std::int32_t below = level > 0 ? gainAt(level - 1) : kUnityGain;
        const std::int32_t rise = (gainAt(level) - below) * (sample % levelSize);
        const std::uint32_t gain = below + (level > 0 ? rise / (levelSize - 1) : rise / levelSize);
        sample = static_cast<std::uint16_t>(std::min(gain * sample >> 15, 0xFFFEU));
    }
}
