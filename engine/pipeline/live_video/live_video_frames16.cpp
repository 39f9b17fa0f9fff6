// Frames of 16-bit samples. They are gone over twice: the first time for their levels, the second time for
// the picture. The first sample of the sensor is always one of the first channel.

#include <algorithm>
#include <cmath>

#include "engine/pipeline/live_video/live_video_correction.h"

namespace {

constexpr std::int32_t kLevels = 65536;
// The histogram counts four neighbouring levels together, which makes 16384 bins.
constexpr std::int32_t kLevelsPerBin = 4;

std::uint16_t SwapBytes(std::uint16_t value) {
    return static_cast<std::uint16_t>(value << 8 | value >> 8);
}

}  // namespace

// The frame and what is known of its columns.
struct CLiveVideoCorrection::Frame16 {
    const std::uint16_t* samples;
    std::int32_t stride;
    std::int32_t rows;
    // What each column reads without light.
    const std::uint16_t* dark;
    bool hasDark;
    const std::uint8_t* badColumns;
    std::int32_t factor;

    // Can be negative, when a sample reads less than its column does without light. Whoever uses
    // the result as an index has to bring it up to 0 first.
    std::int32_t At(std::int32_t row, std::int32_t column) const {
        return samples[std::ptrdiff_t{row} * stride + column] - dark[column];
    }
};

void CLiveVideoCorrection::RenderFrame16(std::uint8_t* destination, std::int32_t stride, std::uint16_t* frame,
                                         std::int32_t factor) {
    // The parameters come from the back's settings, the frame from the back: a short one shows what it has.
    constexpr std::int32_t leastColumns = 8;
    constexpr std::int32_t leastRows = 3;
    // The stride is tested first, so that a stride of 0 never reaches the division. Three rows are
    // the least that Demosaic16 needs, as it reads the rows above and below.
    if (m_stride < leastColumns || std::min(m_height, m_sampleCount / m_stride) < leastRows) return;
    const Frame16 source = PrepareFrame16(frame, std::max(factor, 1));
    // Measuring has to come before drawing: it fills the tone table and sets the column gains and
    // white balance that DrawFrame16 applies to this same frame.
    MeasureFrame16(source);
    DrawFrame16(source, destination, stride);
}

CLiveVideoCorrection::Frame16 CLiveVideoCorrection::PrepareFrame16(std::uint16_t* frame,
                                                                   std::int32_t factor) {
    // Swaps in the caller's buffer. Passing the same buffer a second time would turn the samples
    // back into the wrong order.
    if (!m_nativeOrder) std::transform(frame, frame + m_sampleCount, frame, SwapBytes);
    const std::int32_t rowsSent = m_sampleCount / m_stride;
    const bool hasDark = m_referenceRow >= 0 && m_referenceRow < rowsSent;
    // Without a usable reference row the dark values stay 0, so At can subtract them in either
    // case.
    m_darkColumns.assign(m_stride, 0);
    if (hasDark)
        std::copy_n(frame + std::ptrdiff_t{m_referenceRow} * m_stride, m_stride, m_darkColumns.begin());
    m_columnIsBad.resize(m_stride);
    for (std::int32_t column = 0; column < m_stride; ++column) {
        m_columnIsBad[column] = IsBadColumn(column);
    }
    // The result points into the caller's frame and into m_darkColumns and m_columnIsBad, so it
    // holds only until the next frame is prepared.
    return {
        frame, m_stride, std::min(m_height, rowsSent), m_darkColumns.data(), hasDark, m_columnIsBad.data(),
        factor};
}

// Finds the tones, the gains of the columns, and the white balance where one is wanted.
void CLiveVideoCorrection::MeasureFrame16(const Frame16& frame) {
    m_histogram.assign(kLevels / kLevelsPerBin, 0);
    // Starts the sums afresh for each frame, with one entry for each output column. Without
    // binning nothing reads them, and the list stays empty.
    m_columnBalance.assign(m_binned ? m_width : 0, ColumnBalance{});
    std::array<std::int64_t, 3> whiteSums{};
    // The column gains are not known yet, so this pass asks for plain values, and MergeCell
    // gathers the sums of the greens meanwhile.
    VisitPixels(frame, false, [&](std::int32_t row, std::int32_t column, const Pixel& pixel) {
        for (const std::int32_t value : {pixel.first, pixel.green, pixel.third}) {
            ++m_histogram[value / kLevelsPerBin];
        }
        // Adds up the three by three pixels around the remembered point. Row and column count from
        // the edge of the frame here, margins included.
        if (m_whiteBalanceTarget && std::abs(row - m_whiteBalanceRow) <= 1 &&
            std::abs(column - m_whiteBalanceColumn) <= 1) {
            whiteSums[0] += pixel.first;
            whiteSums[1] += pixel.green;
            whiteSums[2] += pixel.third;
        }
    });
    BuildToneTable16();
    // Needs the sums of the whole pass. MergeCell gathers them only when there is a dark row,
    // hence the same condition here.
    if (m_binned && frame.hasDark) ComputeColumnGains();
    if (m_whiteBalanceTarget) FinishWhiteBalance(whiteSums);
}

void CLiveVideoCorrection::DrawFrame16(const Frame16& frame, std::uint8_t* destination, std::int32_t stride) {
    std::int32_t outputRow = -1;
    std::ptrdiff_t step = 0;
    std::uint8_t* rowStart = nullptr;
    VisitPixels(frame, true, [&](std::int32_t row, std::int32_t column, const Pixel& pixel) {
        // The pixels come row by row, so the address has to be worked out only when the row
        // changes.
        if (row != outputRow) {
            outputRow = row;
            rowStart = GetRowAddress(step, destination, row - m_margins.top, stride);
        }
        // ApplyGains caps the values at 65535, the last entry of the tone table.
        const Pixel shown = ApplyGains(pixel);
        m_pixelWriter.PutPixel(rowStart + step * (column - m_margins.left), m_tones[shown.first],
                               m_tones[shown.green], m_tones[shown.third]);
    });
}

// Calls visit with the row, the output column and the three values of each pixel.
template <class Visit>
void CLiveVideoCorrection::VisitPixels(const Frame16& frame, bool applyColumnGains, Visit visit) {
    // Without binning a pixel is made of its neighbours too.
    const std::int32_t border = m_binned ? 0 : 1;
    const std::int32_t firstRow = m_margins.top + border;
    const std::int32_t endRow = std::min(m_height - m_margins.bottom, frame.rows) - border;
    const std::int32_t firstColumn = m_margins.left + border;
    // Keeps the sample to the right of the last pixel inside the row. With a stride of 100 and a
    // factor of 2 the end is 98 / 2 + 1 = 50, so the last column is 49, which reads samples 98 and
    // 99.
    const std::int32_t endColumn =
        std::min(m_width - m_margins.right - border, (frame.stride - 2) / frame.factor + 1);
    for (std::int32_t row = firstRow; row < endRow; ++row) {
        for (std::int32_t column = firstColumn; column < endColumn; ++column) {
            const std::int32_t sensorColumn = frame.factor * column;
            visit(row, column,
                  m_binned ? MergeCell(frame, row, sensorColumn, column, applyColumnGains)
                           : Demosaic16(frame, row, sensorColumn));
        }
    }
}

CLiveVideoCorrection::Pixel CLiveVideoCorrection::MergeCell(const Frame16& frame, std::int32_t row,
                                                            std::int32_t column, std::int32_t outputColumn,
                                                            bool applyColumnGains) {
    // A cell starts on an even row, so rows 4 and 5 both show the cell of row 4. If only 7 rows
    // came, row 6 falls back to that cell too, because its lower half is absent.
    const std::int32_t top = std::min(row & ~1, (frame.rows - 2) & ~1);
    // Moving by two columns keeps the colours in their places. The cell to the right is taken
    // unless it would run over the end of the row.
    if (frame.badColumns[column] || frame.badColumns[column + 1])
        column += column + 3 < frame.stride ? 2 : -2;
    const std::int32_t upperGreen = frame.At(top, column + 1);
    const std::int32_t lowerGreen = frame.At(top + 1, column);
    Pixel pixel{std::max(frame.At(top, column), 0), 0, std::max(frame.At(top + 1, column + 1), 0)};
    // Nothing was subtracted here, so the greens cannot be negative and need no clamping.
    if (!frame.hasDark) {
        pixel.green = (upperGreen + lowerGreen + 1) >> 1;
        return pixel;
    }
    ColumnBalance& balance = m_columnBalance[outputColumn];
    // The second pass scales the lower green to match the upper one. The gain can lift it above
    // 65535 and the dark value can push it below 0, so the mean is clamped to the range of the
    // tone table.
    if (applyColumnGains) {
        const std::int32_t corrected = static_cast<std::int32_t>(lowerGreen * balance.gain);
        pixel.green = std::clamp((corrected + upperGreen) / 2, 0, kLevels - 1);
    } else {
        balance.upperSum += upperGreen;
        balance.lowerSum += lowerGreen;
        pixel.green = std::max((upperGreen + lowerGreen) / 2, 0);
    }
    return pixel;
}

// Samples of bad columns are never used.
CLiveVideoCorrection::Pixel CLiveVideoCorrection::Demosaic16(const Frame16& frame, std::int32_t row,
                                                             std::int32_t column) const {
    const auto at = [&](std::int32_t dy, std::int32_t dx) { return frame.At(row + dy, column + dx); };
    const bool leftIsBad = frame.badColumns[column - 1] != 0;
    const bool rightIsBad = frame.badColumns[column + 1] != 0;
    // Kept apart by side, left and then right, so that the side of a bad column can be left out.
    const std::int32_t sideDiagonals[2] = {at(-1, -1) + at(1, -1), at(-1, 1) + at(1, 1)};
    const std::int32_t aboveAndBelow = at(-1, 0) + at(1, 0);

    std::int32_t own = at(0, 0);
    std::int32_t horizontal = (at(0, -1) + at(0, 1)) / 2;
    std::int32_t vertical = aboveAndBelow / 2;
    std::int32_t cross = (aboveAndBelow + at(0, -1) + at(0, 1)) / 4;
    std::int32_t diagonal = (sideDiagonals[0] + sideDiagonals[1]) / 4;
    if (frame.badColumns[column] != 0) {
        // The same colour is two columns further.
        const bool hasLeft = column - 2 >= 0;
        const bool hasRight = column + 2 < frame.stride;
        // Takes the mean of both sides, or the one side that exists near the edge: column 1 has
        // nothing at -2 and uses column 3 alone.
        const auto fromSides = [&](auto get) {
            return hasLeft && hasRight ? (get(-2) + get(2)) / 2 : get(hasLeft ? -2 : 2);
        };
        own = fromSides([&](std::int32_t dx) { return at(0, dx); });
        vertical = fromSides([&](std::int32_t dx) { return (at(-1, dx) + at(1, dx)) / 2; });
        // The samples above and below lie in the bad column as well, so only left and right
        // remain.
        cross = horizontal;
    } else if (leftIsBad != rightIsBad) {
        // The good side counts twice to stand in for the bad one. With 100 above and below and 120
        // on the good side, cross is (200 + 240) / 4 = 110.
        const std::int32_t good = leftIsBad ? 1 : -1;
        horizontal = at(0, good);
        cross = (aboveAndBelow + 2 * at(0, good)) / 4;
        diagonal = sideDiagonals[leftIsBad ? 1 : 0] / 2;
    } else if (frame.hasDark && !leftIsBad && (row + column) % 2 != 0) {
        // The diagonal neighbours of a green sample are greens of the other kind of row. Half the
        // weight stays with the sample and half goes to these four, which evens out the two kinds:
        // 100 among four of 108 becomes 104.
        own = (4 * own + sideDiagonals[0] + sideDiagonals[1]) / 8;
    }

    const bool isEvenRow = row % 2 == 0;
    const bool isEvenColumn = column % 2 == 0;
    // Even rows hold the first channel and green, odd rows green and the third. A green sample
    // therefore finds the first channel beside it in an even row, but above and below it in an odd
    // one.
    const Pixel pixel = isEvenRow && isEvenColumn ? Pixel{own, cross, diagonal}
                        : isEvenRow               ? Pixel{horizontal, own, vertical}
                        : isEvenColumn            ? Pixel{vertical, own, horizontal}
                                                  : Pixel{diagonal, cross, own};
    // A negative value would index the histogram and the tone table before their start.
    return {std::max(pixel.first, 0), std::max(pixel.green, 0), std::max(pixel.third, 0)};
}

// Two per cent of the values may be black, and two per cent white.
void CLiveVideoCorrection::BuildToneTable16() {
    constexpr std::uint64_t clippedShare = 50;
    const std::int32_t bins = static_cast<std::int32_t>(m_histogram.size());
    std::uint64_t total = 0;
    for (const std::uint32_t count : m_histogram) {
        total += count;
    }
    const std::uint64_t clipped = total / clippedShare;
    std::int32_t low = 0;
    std::int32_t high = kLevels - kLevelsPerBin;
    // With fewer than 50 values the share is 0, and nearly the whole range is kept.
    if (clipped > 0) {
        std::uint64_t sum = m_histogram[0];
        std::int32_t bin = 0;
        while (sum < clipped) {
            sum += m_histogram[++bin];
        }
        // Black reaches past the bin where the share is met, and white starts one bin before its
        // own. If these are bins 100 and 900, low is 404 and high is 3596.
        low = kLevelsPerBin * (1 + bin);
        bin = bins - 1;
        sum = m_histogram[bin];
        while (sum < clipped) {
            sum += m_histogram[--bin];
        }
        high = kLevelsPerBin * (bin - 1);
    }
    m_tones.assign(kLevels, 0);
    const double range = high - low;
    for (std::int32_t i = low + 1; i < high; ++i) {
        // The square root brightens the shadows: a quarter of the way up the range already gives
        // 127.
        m_tones[i] = static_cast<std::uint8_t>(std::sqrt((i - low) / range) * 255);
    }
    // When nearly all values share a bin, high can end up below low. White then starts just above
    // low, and the clamp keeps the fill inside the table.
    const std::int32_t firstWhite = std::clamp(std::max(high, low + 1), 0, kLevels);
    std::fill(m_tones.begin() + firstWhite, m_tones.end(), std::uint8_t{255});
}

// The two greens of a cell are read by different amplifiers.
void CLiveVideoCorrection::ComputeColumnGains() {
    for (ColumnBalance& balance : m_columnBalance) {
        // A column without light keeps the gain of 1, which also avoids dividing by 0.
        if (balance.lowerSum < 1) continue;
        // Sums of 900 above and 800 below give 1.125. The limits keep a column with odd content
        // from being distorted much.
        balance.gain = std::clamp(
            static_cast<float>(static_cast<double>(balance.upperSum) / static_cast<double>(balance.lowerSum)),
            0.8f, 1.2f);
    }
}

void CLiveVideoCorrection::FinishWhiteBalance(const std::array<std::int64_t, 3>& sums) {
    constexpr std::int64_t leastSum = 200;
    Gains& target = *m_whiteBalanceTarget;
    // Each request is good for one frame. It is dropped even when the point turns out too dark,
    // and the gains then stay as they were.
    m_whiteBalanceTarget = nullptr;
    if (*std::min_element(sums.begin(), sums.end()) <= leastSum) return;
    const double mean = static_cast<double>(sums[0] + sums[1] + sums[2]) / 3;
    // Sums of 900, 1200 and 900 have the mean 1000, so the first gain is 1.11, stored as 284, and
    // green gets 0.83, stored as 213.
    for (std::size_t i = 0; i < 3; ++i) {
        target[i] = static_cast<float>(mean / static_cast<double>(sums[i]));
        m_gains[i] = static_cast<std::int32_t>(target[i] * 256);
    }
}

CLiveVideoCorrection::Pixel CLiveVideoCorrection::ApplyGains(const Pixel& pixel) const {
    if (!m_color) {
        // The weights 1, 3 and 4 add up to 8, which the shift divides out. The gains are not used
        // for a picture without colour.
        const std::int32_t gray =
            std::min((pixel.third + 3 * pixel.first + 4 * pixel.green) >> 3, kLevels - 1);
        return {gray, gray, gray};
    }
    // Multiplies in 64 bits, as a large gain could overflow 32. A value of 1000 with gain 284
    // becomes 1109.
    const auto amplify = [](std::int32_t value, std::int32_t gain) {
        return static_cast<std::int32_t>(
            std::min<std::int64_t>(std::int64_t{value} * gain >> 8, kLevels - 1));
    };
    return {amplify(pixel.first, m_gains[0]), amplify(pixel.green, m_gains[1]),
            amplify(pixel.third, m_gains[2])};
}
