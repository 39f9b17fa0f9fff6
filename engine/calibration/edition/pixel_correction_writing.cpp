// From the frames of a calibration run to the file.
#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "common/saturate.h"
#include "engine/calibration/edition/pixel_correction.h"
#include "engine/calibration/edition/value_code.h"
#include "engine/pipeline/statistics/median_smoothed_mean.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/raw_frame.h"

namespace {

// Counted from firstBlackRow; with a first black row of 6 these are rows 6 to 21 of the black
// frame.
constexpr std::uint16_t kStoredBlackRows = 16;

// Plain words, whatever the header's flags.
class CWordList {
public:
    void Add(std::int32_t word) { m_writer.Write(word, m_unused); }
    std::vector<std::uint8_t> Finish() { return m_writer.Finish(); }

private:
    // Made with 0 in place of the header's flags, which apply to the black rows, offsets and gains
    // alone.
    CValueWriter m_writer{0};
    // Write takes a predictor with each call, so one has to exist.
    CPredictor m_unused;
};

// Gives a view of one stretch of a row, not a copy. The stretch must end within the stride as well
// as within the samples, or it would pick up the start of the next row. With a stride of 4000, row
// 2, column 60 and count 3884 it starts at sample 8060 and ends before column 3944, which fits.
std::span<const std::uint16_t> Cut(const CBackPixelCorrection::Frame& frame, std::int64_t row,
                                   std::int64_t column, std::int64_t count) {
    const std::int64_t start = row * frame.stride + column;
    if (row < 0 || column < 0 || column + count > frame.stride || start + count > std::ssize(frame.samples))
        throw std::invalid_argument("The frame does not cover the image.");
    return frame.samples.subspan(start, count);
}

}  // namespace

// Keeps a view of the samples, so the caller's buffer must live until Write is done.
void CBackPixelCorrection::SetBlackImage(const Frame& frame) {
    m_blackFrame = frame;
    m_header.blackRows = kStoredBlackRows;
}

// Takes the middle one of three values at each place, which drops an outlier that shows in one
// frame alone: 10, 500 and 12 give 12. The result replaces the content of first, which then serves
// as the black frame and must outlive Write.
void CBackPixelCorrection::SetBlackImageFromMedian(std::span<std::uint16_t> first,
                                                   std::span<const std::uint16_t> second,
                                                   std::span<const std::uint16_t> third,
                                                   std::int32_t stride) {
    // Rows below the image are not needed, and the shortest buffer sets the limit, so none is read
    // past its end.
    const std::size_t count = std::min({std::size_t(m_header.GetFirstRow() + m_header.height) * stride,
                                        first.size(), second.size(), third.size()});
    for (std::size_t i = 0; i < count; ++i)
        first[i] = MedianOf3(first[i], second[i], third[i]);
    SetBlackImage({first, stride});
}

void CBackPixelCorrection::SetDefectBitmap(std::span<const std::uint32_t> words, std::int32_t wordsPerRow,
                                           std::int32_t columnOffset, std::int32_t rowOffset) {
    // Words that aren't empty take precedence over the lists in m_defects. They are only viewed,
    // and must stay until Write is done.
    m_defectWords = words;
    m_defectWordsPerRow = wordsPerRow;
    m_defectColumnOffset = columnOffset;
    m_defectRowOffset = rowOffset;
}

std::vector<std::uint8_t> CBackPixelCorrection::Write() {
    // The header's place is reserved first, rounded up to a multiple of 4: 510 bytes would become
    // 512. Its final content can follow only when the offsets and the length are known.
    std::vector<std::uint8_t> file((m_header.Write().size() + 3) / 4 * 4);
    const auto append = [&](std::uint32_t& offset, const std::vector<std::uint8_t>& section) {
        // The section starts where the file ends so far, so the offset has to be taken before the
        // insertion.
        offset = static_cast<std::uint32_t>(file.size());
        file.insert(file.end(), section.begin(), section.end());
    };
    // Must come before the sections: WriteBlackRows and MeasureRowBlackLevels go by blackRows, and
    // would throw on an empty frame.
    if (m_blackFrame.samples.empty()) m_header.blackRows = 0;
    append(m_header.defectsOffset, WriteDefectLists());
    append(m_header.rowKernelsOffset, WriteRowKernels());
    append(m_header.blackOffset, WriteBlackRows());
    append(m_header.offsetGainOffset, WriteOffsetGainRows());
    m_header.fileLength = static_cast<std::uint32_t>(file.size());
    std::ranges::copy(m_header.Write(), file.begin());
    return file;
}

bool CBackPixelCorrection::IsDefect(std::int32_t column, std::int32_t row) const {
    const std::int64_t x = column + m_defectColumnOffset;
    // Image coordinates are shifted into those of the bitmap, where the top bit of a word is its
    // leftmost pixel. For x = 33 the second word of the row is moved left by 1, so bit 30 decides.
    const std::int64_t word = std::int64_t{row + m_defectRowOffset} * m_defectWordsPerRow + x / 32;
    return x >= 0 && word >= 0 && word < std::ssize(m_defectWords) && m_defectWords[word] << x % 32 >> 31;
}

std::uint16_t CBackPixelCorrection::BuildDefectFlags(std::int32_t column, std::int32_t row) const {
    const auto isInside = [&](std::int32_t x, std::int32_t y) {
        return x >= 0 && x < m_header.width && y >= 0 && y < m_header.height;
    };
    const auto isGood = [&](std::int32_t x, std::int32_t y) { return isInside(x, y) && !IsDefect(x, y); };
    // Part of a bad column means that the two pixels above and the two below are defects too,
    // which can't be met in the outer two rows at top and bottom. The three on each side must be
    // good, since EstimateFromRow reads all six.
    const bool isInColumn = std::ranges::all_of(std::array{-2, -1, 1, 2}, [&](std::int32_t step) {
        return isInside(column, row + step) && IsDefect(column, row + step);
    });
    if (isInColumn && std::ranges::all_of(std::array{-3, -2, -1, 1, 2, 3},
                                          [&](std::int32_t step) { return isGood(column + step, row); }))
        return PixelDefect::kInBadColumn;
    std::uint16_t flags = 0;
    for (std::size_t bit = 0; bit < PixelDefect::kNeighbours.size(); ++bit) {
        const auto [columns, rows] = PixelDefect::kNeighbours[bit];
        // The bit's position is the neighbour's index in kNeighbours, which AverageNeighbours
        // relies on. With no good neighbour the flags stay 0, and the pixel keeps its value there.
        if (isGood(column + columns, row + rows)) flags |= 1 << bit;
    }
    return flags;
}

// Each row is stored as its number of defects, then column and flags of each. One defect at column
// 100 with flags 5 becomes 1, 100, 5; a row without any is a single 0, so that the rows after it
// can still be found.
std::vector<std::uint8_t> CBackPixelCorrection::WriteDefectLists() const {
    CWordList words;
    for (std::int32_t row = 0; row < m_header.height; ++row) {
        std::vector<PixelDefect> defects;
        if (m_defectWords.empty() && row < std::ssize(m_defects)) defects = m_defects[row];
        for (std::uint16_t column = 0; !m_defectWords.empty() && column < m_header.width; ++column) {
            if (IsDefect(column, row)) defects.push_back({column, BuildDefectFlags(column, row)});
        }
        words.Add(static_cast<std::int32_t>(defects.size()));
        for (const PixelDefect& defect : defects) {
            words.Add(defect.column);
            words.Add(defect.flags);
        }
    }
    return words.Finish();
}

RowKernels CBackPixelCorrection::MakeRowKernels(std::int32_t row) const {
    const auto& table = m_model.verticalTable;
    // Spreads the table's entries evenly over the height: with 4 entries and 2592 rows, row 648 is
    // the first to use entry 1.
    const std::array<double, 4>& vertical =
        table.empty() ? m_model.vertical : table[row * table.size() / m_header.height];
    // Without a table the vertical share grows with the row and is 1 in the middle. For 2592 rows
    // it runs from 4300 / 5596, about 0.77, to 6891 / 5596, about 1.23.
    const double scale = table.empty() ? (row + 4300.0) / (m_header.height / 2 + 4300) : 1;
    const auto toTap = [&](double fraction) {
        return static_cast<std::int16_t>(SaturateToInt(std::ldexp(fraction, m_header.kernelShift)));
    };
    RowKernels kernels;
    for (std::int32_t column = 0; column < 2; ++column) {
        const double down = -scale * vertical[SiteAt(row + 1, column)];
        const double up = down - row * m_model.rowSlope;
        const double left = -m_model.constant - m_model.horizontal[row % 2][column];
        const double right = -m_model.horizontal[row % 2][2 + column];
        // The centre takes up what the others leave, so the five sum to 1 before rounding and an
        // even area keeps its brightness.
        kernels[column] = {toTap(up), toTap(left), toTap(1 - up - left - right - down), toTap(right),
                           toTap(down)};
    }
    return kernels;
}

std::vector<std::uint8_t> CBackPixelCorrection::WriteRowKernels() const {
    CWordList words;
    for (std::int32_t row = 0; row < m_header.height; ++row) {
        const RowKernels kernels = MakeRowKernels(row);
        for (const std::int16_t* tap : GetStoredTaps(kernels))
            words.Add(*tap);
    }
    return words.Finish();
}

// Skips the columns before the image; with a left margin of 64 and an xOffset of 4 these are 60.
std::span<const std::uint16_t> CBackPixelCorrection::GetFrameRow(const Frame& frame,
                                                                 std::int32_t readoutRow) const {
    return Cut(frame, readoutRow, m_header.GetFirstColumn(), m_header.width);
}

std::vector<std::uint8_t> CBackPixelCorrection::WriteBlackRows() const {
    std::vector<std::uint16_t> values;
    for (std::int32_t row = 0; row < m_header.blackRows; ++row) {
        const auto samples = GetFrameRow(m_blackFrame, m_header.firstBlackRow + row);
        values.insert(values.end(), samples.begin(), samples.end());
    }
    Moments all;
    for (const std::uint16_t value : values)
        all.Add(value);
    // Values further than this from the mean don't count for the level that is subtracted, but
    // they are still written.
    const double reach = 2 * all.Deviation();
    Moments usual;
    for (const std::uint16_t value : values) {
        if (std::abs(value - all.Mean()) <= reach) usual.Add(value);
    }

    const auto level = static_cast<std::int32_t>(usual.Mean());
    // The division by it truncates towards zero: with a unit of 4 a difference of 7 is stored as
    // 1, and -7 as -1.
    const std::int32_t unit = m_header.flags & m_header.kCoarseOffsets ? 4 : 1;
    CValueWriter writer(m_header.flags);
    CPredictor predictor;
    for (const std::uint16_t value : values)
        writer.Write(std::clamp(value - level, -32768, 32700) / unit, predictor);
    return writer.Finish();
}

// Finds the level much as CReadoutPass does for a readout: the mean of the black rows first, then
// a step towards the masked columns row by row.
std::vector<std::int32_t> CBackPixelCorrection::MeasureRowBlackLevels() const {
    // The masked columns, counted from the left margin; a test's narrow readout ends with them too.
    const std::int32_t firstMasked = std::min(3901, m_blackFrame.stride - m_header.leftMargin - 47);
    // With a left margin of 64 and a stride of 4012 or more, the masked columns are 3965 to 3982
    // of the frame. A stride of 4000 moves them to 3953 to 3970.
    constexpr std::int32_t maskedCount = 18;
    std::vector<std::int32_t> levels(m_header.height);
    // Levels of 0 leave the dark values as they are, and the division by blackRows below is not
    // reached.
    if (m_header.blackRows == 0) return levels;
    double level = 0;
    std::int32_t row = m_header.firstBlackRow;
    for (; row < m_header.firstBlackRow + m_header.blackRows; ++row)
        level += MedianSmoothedMean(GetFrameRow(m_blackFrame, row), std::max(m_header.width - 1024, 0),
                                    m_header.width);
    level /= m_header.blackRows;
    for (std::int32_t y = 0; y < m_header.height; ++y) {
        // Here row goes on from the loop above, so the rows between the black rows and the image
        // count too. An image row's level comes from the rows above it, not from itself.
        for (; row < m_header.GetFirstRow() + y; ++row) {
            const auto masked = Cut(m_blackFrame, row, m_header.leftMargin + firstMasked, maskedCount);
            level = StepTowards(level, MedianSmoothedMean(masked, 0, maskedCount));
        }
        levels[y] = std::clamp(static_cast<std::int32_t>(level), 0, 65535);
    }
    return levels;
}

std::vector<std::uint8_t> CBackPixelCorrection::WriteOffsetGainRows() const {
    const std::int32_t offsetUnit = m_header.flags & m_header.kCoarseOffsets ? 4 : 1;
    // A gain of 16384 is stored as 8192, or as 512 with kCoarseGains.
    const std::int32_t gainShift = m_header.flags & m_header.kCoarseGains ? 5 : 1;
    const std::vector<std::int32_t> levels = MeasureRowBlackLevels();
    const std::vector<std::uint16_t> zeros(m_header.width);
    const std::vector<std::uint16_t> unity(m_header.width, kUnityGain);
    CValueWriter writer(m_header.flags);
    // Offsets and gains take turns in the file, two of each, so each kind keeps a predictor of its
    // own.
    CPredictor offsets;
    CPredictor gains;
    for (std::int32_t y = 0; y < m_header.height; ++y) {
        const std::int32_t row = m_header.GetFirstRow() + y;
        // Without a black frame the offsets come out as 0, as the levels are 0 too.
        const auto dark = m_blackFrame.samples.empty() ? std::span(zeros) : GetFrameRow(m_blackFrame, row);
        const auto flat = m_gainFrame.samples.empty() ? std::span(unity) : GetFrameRow(m_gainFrame, row);
        for (std::int32_t x = 0; x + 1 < m_header.width; x += 2) {
            for (const std::int32_t column : {x, x + 1}) {
                const std::int32_t offset = std::clamp(dark[column] - levels[y], -32768, 32767);
                // Offsets below the noise limit are halved before the unit divides them: with a
                // limit of 10, 6 becomes 3 and 12 stays 12.
                writer.Write((std::abs(offset) < m_noiseLimit ? offset / 2 : offset) / offsetUnit, offsets);
            }
            for (const std::int32_t column : {x, x + 1})
                writer.Write(flat[column] >> gainShift, gains);
        }
    }
    return writer.Finish();
}
