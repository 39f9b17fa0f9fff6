/*
 * Keeps a sorted list of bad sensor columns, finds new ones in frames and prepares the amounts for
 * correcting them. DetectColumns adds the columns that stand out in a band and searches the strong
 * ones for the row where the defect begins, which is kept as the entry's start code. For a
 * correction, PrepareArrays has to run first, since it clears the arrays and spreads the codes
 * over them; then SetColumnLevel takes the levels, and ScaleLevels turns those into flags and
 * amounts. The searches rely on the list staying sorted by column.
 */
#include "engine/rawprocessing/corrections/column_correction.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <string>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/archives/key_coder.h"

#include "engine/foundation/geometry/xrect.h"
#include "engine/pipeline/statistics/column_defects.h"
#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/dump_file.h"

namespace {

// Bad columns this close to each other count as one.
constexpr std::int32_t kNeighbourhood = 2;
constexpr std::int32_t kStepWindow = 64;

// One column of the band from top to bottom, and how its level steps at each row.
class CColumnProfile {
public:
    // Fewer than 128 rows have no room for two windows; the steps then stay 0 and FindStartRow
    // returns 0.
    CColumnProfile(const std::uint16_t* top, std::ptrdiff_t stride, std::int32_t rows)
        : m_raw(rows), m_median(rows), m_steps(rows) {
        if (rows < 2 * kStepWindow) return;
        for (std::int32_t row = 0; row < rows - 1; ++row) {
            // The median needs a row on both sides, so row 0 borrows the values of row 1, and the
            // last row repeats the median above it.
            const std::uint16_t* pixel = top + std::max(row, 1) * stride;
            m_raw[row] = *pixel;
            m_median[row] = MedianOf3(pixel[-stride], *pixel, pixel[stride]);
        }
        m_raw.back() = top[(rows - 1) * stride];
        m_median.back() = m_median[rows - 2];
        MeasureSteps();
    }

    // The brightest row near a dominant step, or 0. The step's own row normally is the charge trap itself, so
    // it must be brighter than the row above that.
    std::int32_t FindStartRow() const {
        // The larger extreme has to be over 20 and more than twice the other: -50 and 10 pass, -50
        // and 25 don't. The search is around the lowest step, where the column turns brighter
        // downwards.
        constexpr std::int32_t reach = 100;
        const auto [smaller, larger] = std::minmax({std::abs(m_lowestStep), std::abs(m_highestStep)});
        if (larger <= 20 || 2 * smaller >= larger) return 0;
        const auto first = m_raw.begin() + std::max(m_lowestStepRow - reach, 0);
        const auto end = m_raw.begin() + std::min<std::ptrdiff_t>(m_lowestStepRow + reach, std::ssize(m_raw));
        const auto brightest = std::max_element(first, end);
        return *brightest > m_raw[std::max(m_lowestStepRow - 1, 0)]
                   ? static_cast<std::int32_t>(brightest - m_raw.begin())
                   : 0;
    }

    std::string Describe() const {
        std::string text =
            "index\tRaw column\tMedian Column\tDetector\tPixel after Shift\tLevel\tthreshold\t\n";
        for (std::size_t row = 0; row + 1 < m_raw.size(); ++row) {
            text += std::to_string(row) + '\t' + std::to_string(m_raw[row]) + '\t' +
                    std::to_string(m_median[row]) + '\t' + std::to_string(m_steps[row + 1]) + '\n';
        }
        return text;
    }

private:
    // The mean of the window above a row minus that of the window from it on.
    void MeasureSteps() {
        // Slides both windows down with one running difference. The row that passes from the lower
        // window to the upper counts twice, while one row leaves at the top and another enters at
        // the bottom. A change from 100 to 150 gives -50 at its row. The first and last 64 rows
        // keep a step of 0.
        const auto middle = m_median.begin() + kStepWindow;
        std::int32_t difference =
            std::accumulate(m_median.begin(), middle, 0) - std::accumulate(middle, middle + kStepWindow, 0);
        m_lowestStep = m_highestStep = difference / kStepWindow;
        for (std::int32_t row = kStepWindow; row < std::ssize(m_median) - kStepWindow; ++row) {
            m_steps[row] = difference / kStepWindow;
            m_highestStep = std::max(m_highestStep, m_steps[row]);
            if (m_steps[row] < m_lowestStep) {
                m_lowestStep = m_steps[row];
                m_lowestStepRow = row;
            }
            difference += 2 * m_median[row] - m_median[row - kStepWindow] - m_median[row + kStepWindow];
        }
    }

    std::vector<std::uint16_t> m_raw;
    std::vector<std::uint16_t> m_median;
    std::vector<std::int32_t> m_steps;
    std::int32_t m_lowestStep = 0;
    std::int32_t m_highestStep = 0;
    std::int32_t m_lowestStepRow = 0;
};

std::string DescribeBand(std::span<const std::uint16_t> profile, std::span<const std::uint16_t> defects) {
    const auto print = [](std::uint16_t value) {
        return std::to_string(static_cast<std::uint32_t>(static_cast<std::int16_t>(value)));
    };
    std::string text = "index\tMean row\tDetectedColumns\n";
    for (std::size_t i = 0; i + 1 < profile.size(); ++i) {
        text += std::to_string(i) + '\t' + print(profile[i]) + '\t' + print(defects[i]) + '\n';
    }
    return text;
}

}  // namespace

void CColumnInfo::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    coder.WriteLong("Column", m_column);
    coder.WriteLong("Pixel", m_startCode);
    coder.WriteLong("count", m_count);
}

void CColumnInfo::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    m_column = coder.ReadLong("Column");
    m_startCode = coder.ReadLong("Pixel");
    m_count = coder.ReadLong("count");
}

void CColumnCorrection::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    const auto count = static_cast<std::int32_t>(m_columns.size());
    coder.WriteLong("ColCount", count);
    if (count == 0) return;
    std::vector<const CStreamable*> entries;
    for (const CColumnInfo& entry : m_columns) {
        entries.push_back(&entry);
    }
    coder.WriteObjectArray("Column", entries.data(), count);
}

void CColumnCorrection::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    m_columns.clear();
    std::int32_t count = coder.ReadLong("ColCount");
    // The width has to be set before reading, since it bounds both the count and the columns; with
    // a width of 0 the list stays empty.
    if (count <= 0 || count > GetWidth()) return;
    // Resized before the pointers are taken, as growing the list later could move the entries.
    m_columns.resize(count);
    std::vector<CStreamable*> entries;
    for (CColumnInfo& entry : m_columns) {
        entries.push_back(&entry);
    }
    coder.ReadObjectArray("Column", entries.data(), count);
    m_columns.resize(count);
    // An element that held nothing reads as zeros.
    std::erase_if(m_columns, [this](const CColumnInfo& entry) {
        return entry.m_column < 0 || entry.m_column >= GetWidth() ||
               (entry.m_column == 0 && entry.m_startCode == 0);
    });
    // ContainsColumn and FindPlace search by halving and need this order; entries for the same
    // column keep their stored order.
    std::ranges::stable_sort(m_columns, {}, &CColumnInfo::m_column);
}

// Besides setting the length, this clears the contents of the arrays.
void CColumnCorrection::SetWidth(std::int32_t width) {
    const std::size_t count = std::max(width, 0);
    m_flags.assign(count, 0);
    m_startCodes.assign(count, 0);
    m_amounts.assign(count, 0);
    m_levels.assign(count, 0);
}

void CColumnCorrection::Reset() {
    m_columns.clear();
    SetWidth(0);
}

bool CColumnCorrection::HasNewColumns() const {
    return std::ranges::count(m_columns, CColumnInfo::kNewlyDetected, &CColumnInfo::m_startCode) > 0;
}

bool CColumnCorrection::ContainsColumn(std::int32_t column) const {
    return std::ranges::binary_search(m_columns, column, {}, &CColumnInfo::m_column);
}

std::vector<CColumnInfo>::iterator CColumnCorrection::FindPlace(std::int32_t column) {
    return std::ranges::lower_bound(m_columns, column, {}, &CColumnInfo::m_column);
}

void CColumnCorrection::SetStartCode(CColumnInfo& entry, std::int32_t startCode) {
    m_changed |= entry.m_startCode != startCode;
    entry.m_startCode = startCode;
}

// Counts a known column again and returns false; only a new entry gives true. A column within 2 of
// a listed one is neither added nor counted: with 100 listed, 102 is refused and 103 added.
bool CColumnCorrection::AddColumn(std::int32_t column) {
    if (ContainsColumn(column)) {
        CColumnInfo& entry = *FindPlace(column);
        if (entry.m_count < INT32_MAX) ++entry.m_count;
        m_changed |= entry.m_startCode != CColumnInfo::kWholeColumn;
        return false;
    }
    // This is the first entry from column - 2 on. If it lies past column + 2, the new entry goes
    // in before it and the list stays sorted.
    const auto place = FindPlace(column - kNeighbourhood);
    if (place != m_columns.end() && place->m_column <= column + kNeighbourhood) return false;
    m_columns.emplace(place, column, CColumnInfo::kNewlyDetected, 0);
    m_changed = true;
    return true;
}

// Marks the columns whose gain is 0 in every row. Unlike AddColumn, it adds them even next to a
// listed column.
void CColumnCorrection::FlagWholeColumns(std::span<const std::uint16_t> gainMap, std::int32_t width,
                                         std::int32_t height) {
    if (width <= 0 || height <= 0 || gainMap.size() < std::size_t(width) * height) return;
    for (std::int32_t column = 0; column < width; ++column) {
        std::int32_t row = 0;
        while (row < height && gainMap[std::size_t(row) * width + column] == 0) {
            ++row;
        }
        if (row < height) continue;
        if (!ContainsColumn(column)) m_columns.emplace(FindPlace(column), column, 0, 0);
        SetStartCode(*FindPlace(column), CColumnInfo::kWholeColumn);
    }
}

void CColumnCorrection::DetectColumns(std::span<const std::uint16_t> image, std::int32_t stride,
                                      const CXRect& wantedBand) {
    if (stride <= 0) return;
    CXRect band = wantedBand;
    band.Intersect(CXRect(0, 0, stride, static_cast<std::int32_t>(image.size() / stride)));
    if (band.IsEmpty()) return;

    std::vector<std::uint16_t> profile(band.Width());
    std::vector<std::uint16_t> defects(band.Width());
    std::uint16_t noise = 0;
    std::uint16_t threshold = 0;
    std::int32_t count = 0;
    FindColumnDefects(defects.data(), image.data(), stride, profile.data(), noise, threshold, count, band);
    if (GetDebugValue(DebugValue::kColumnDumps) != 0)
        WriteDumpFile("MeanRowDump.txt", DescribeBand(profile, defects));
    // A noisy frame, or one with a picture in it, tells nothing.
    if (threshold > 200 || count < 1 || count >= 50) return;

    // Columns are counted from the band's left edge, and so are those in the entries.
    for (std::int32_t column = 0; column < band.Width() - 1; ++column) {
        if (defects[column] != 0) AddColumn(column);
    }
    // Known columns are examined along with the new ones, so a later frame can settle or dispute
    // their start. A new column whose start isn't found leaves here as unknown.
    for (CColumnInfo& entry : m_columns) {
        if (entry.m_column <= 0 || entry.m_column >= band.Width()) continue;
        if (entry.m_startCode == CColumnInfo::kWholeColumn) continue;
        if (defects[entry.m_column] > 2 * threshold) {
            LocateStart(entry, &image[std::size_t(band.m_top) * stride + band.m_left + entry.m_column],
                        stride, band.Height());
        }
        if (entry.m_startCode == CColumnInfo::kNewlyDetected) SetStartCode(entry, CColumnInfo::kStartUnknown);
    }
}

void CColumnCorrection::LocateStart(CColumnInfo& entry, const std::uint16_t* top, std::int32_t stride,
                                    std::int32_t rows) {
    const CColumnProfile profile(top, stride, rows);
    const std::int32_t startRow = profile.FindStartRow();
    if (startRow > 0 && startRow != entry.m_startCode) {
        // A code below the number of rows is taken as a row found earlier. With 300 stored in a
        // band of 2000 rows, finding 412 makes the start unknown; finding 300 again, or no row,
        // changes nothing.
        const bool contradictsEarlierRow = entry.m_startCode < rows;
        SetStartCode(entry, contradictsEarlierRow ? CColumnInfo::kStartUnknown : startRow);
    }
    if (GetDebugValue(DebugValue::kColumnDumps) != 0) {
        WriteDumpFile("Column dump" + std::to_string(entry.m_column) + ".txt", profile.Describe());
    }
}

void CColumnCorrection::PrepareArrays() {
    // Setting the same width again clears the arrays, so levels have to be set after this and not
    // before.
    SetWidth(GetWidth());
    for (const CColumnInfo& entry : m_columns) {
        if (entry.m_column > 0 && entry.m_column < GetWidth()) {
            m_startCodes[entry.m_column] = static_cast<std::uint16_t>(entry.m_startCode);
        }
    }
}

bool CColumnCorrection::SetColumnLevel(std::int32_t column, std::uint16_t level) {
    // With a width of 10, columns 3 to 7 are accepted. Level 0 is refused because ScaleLevels
    // reads it as no level.
    if (level == 0 || column <= kNeighbourhood || column >= GetWidth() - kNeighbourhood) return false;
    // A whole column here, be it the column itself or one of the two on either side, refuses the
    // level.
    const auto around = GetStartCodes().subspan(column - kNeighbourhood, 2 * kNeighbourhood + 1);
    if (std::ranges::count(around, CColumnInfo::kWholeColumn) > 0) return false;
    m_levels[column] = level;
    return true;
}

void CColumnCorrection::ScaleLevels(std::uint16_t numerator, std::uint16_t denominator) {
    // Fixed point with 4096 for 1.0, held just below 16: a ratio of 3 to 2 gives 6144 and turns
    // level 1000 into 1500. A denominator of 0 makes the amounts 0 but still flags the columns.
    const std::uint32_t factor = denominator != 0 ? std::min(numerator * 4096U / denominator, 0xFFFFU) : 0;
    for (std::size_t column = 0; column < m_levels.size(); ++column) {
        m_flags[column] = m_levels[column] != 0;
        // The levels themselves stay as they are, so another ratio can be applied to them later.
        m_amounts[column] = static_cast<std::uint16_t>(std::min(factor * m_levels[column] >> 12, 0xFFFFU));
    }
}
