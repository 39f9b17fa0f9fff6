/*
 * Resamples an image with four-by-four cubic weights, first across and then down. Init works out
 * the source position and weights for each output column and line. ProcessLine takes source lines
 * until the next output line has what it needs: TakeLine resamples each to the output width into a
 * ring of four rows, and WriteLine blends those rows. One call takes at most one source line and
 * gives at most one output line.
 */
#include "engine/pipeline/filters/resize_spline.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "common/hot_loop.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

using Position = CResizeSpline::Position;

// Pixels that repeat the edge on each side of a padded line, and one more that is read but has no weight.
constexpr std::int32_t kPadding = 2;
constexpr std::int32_t kPaddedPixels = 2 * kPadding + 1;

// Keys' cubic convolution with a = -2/3: keeps edges sharp, with a little overshoot.
std::array<float, 4> GetCubicWeights(double t) {
    // The weights add up to 1. At t = 0 the second pixel has it all; halfway they are -1/12, 7/12,
    // 7/12 and -1/12, and the negative ones cause the overshoot.
    return {static_cast<float>(-2 / 3.0 * t * (t - 1) * (t - 1)),
            static_cast<float>((4 / 3.0 * t - 7 / 3.0) * t * t + 1),
            static_cast<float>(((-4 / 3.0 * t + 5 / 3.0) * t + 2 / 3.0) * t),
            static_cast<float>(2 / 3.0 * t * t * (t - 1))};
}

// The cubic B-spline: softer, without overshoot.
std::array<float, 4> GetSmoothWeights(double t) {
    // Even at t = 0 this blurs, with weights of 1/6, 4/6, 1/6 and 0.
    return {static_cast<float>((1 - t) * (1 - t) * (1 - t) / 6),
            static_cast<float>(((3 * t - 6) * t * t + 4) / 6),
            static_cast<float>((((-3 * t + 3) * t + 3) * t + 1) / 6), static_cast<float>(t * t * t / 6)};
}

// Red, green and blue of a pixel, and a fourth value that nobody looks at.
typedef float Pixel __attribute__((vector_size(16)));

Pixel LoadPixel(const float* samples) {
    Pixel pixel;
    // Pixels start three floats apart, so they need not be aligned for a vector; copying the bytes
    // allows for that.
    std::memcpy(&pixel, samples, sizeof pixel);
    return pixel;
}

HOT_LOOP void ToFloats(const std::uint16_t* samples, std::int32_t count, float* floats) {
    for (std::int32_t i = 0; i < count; ++i) {
        floats[i] = samples[i];
    }
}

// Writes one value more than there are samples.
void ResampleLine(const float* paddedLine, const std::vector<Position>& columns, float maximum, float* row) {
    const Pixel most = {maximum, maximum, maximum, maximum};
    const Pixel least = {};
    for (const Position& column : columns) {
        const float* const source = paddedLine + 3 * (column.first + kPadding);
        Pixel sum = LoadPixel(source) * column.weights[0] + LoadPixel(source + 3) * column.weights[1] +
                    LoadPixel(source + 6) * column.weights[2] + LoadPixel(source + 9) * column.weights[3];
        // Limits overshoot before the rows are blended, channel by channel. The values stay
        // fractions, so rounding happens once, in BlendRows.
        sum = sum < least ? least : sum;
        sum = sum > most ? most : sum;
        std::memcpy(row, &sum, sizeof sum);
        // Steps by three although four floats were written: the next pixel overwrites the fourth.
        row += 3;
    }
}

HOT_LOOP void BlendRows(const float* const rows[4], const std::array<float, 4>& weights, float maximum,
                        std::int32_t count, std::uint16_t* output) {
    // Single precision may come out a trace below the whole level that it means.
    constexpr float trace = 1 / 32.0f;
    const float* const row0 = rows[0];
    const float* const row1 = rows[1];
    const float* const row2 = rows[2];
    const float* const row3 = rows[3];
    for (std::int32_t i = 0; i < count; ++i) {
        const float sum =
            row0[i] * weights[0] + row1[i] * weights[1] + row2[i] * weights[2] + row3[i] * weights[3];
        // The conversion cuts off fractions: 99.99 becomes 100 thanks to the trace, but 99.9
        // becomes 99. The limits come first, so that the result fits 16 bits.
        const float limited = std::min(std::max(sum + trace, 0.0f), maximum);
        output[i] = static_cast<std::uint16_t>(static_cast<std::int32_t>(limited));
    }
}

}  // namespace

std::vector<Position> CResizeSpline::MakePositions(std::int32_t sourceSize, std::int32_t size, bool smooth) {
    std::vector<Position> positions(size);
    for (std::int32_t i = 0; i < size; ++i) {
        // The middle of the output pixel, counted in source pixels from 1.
        const double place = (i + 0.5) * sourceSize / size + 0.5;
        // For 500 pixels to 300, output pixel 0 has the place 1.33: a third of the way from source
        // pixel 0 to pixel 1. The four pixels then start at -1, with t = 0.33.
        const double whole = std::floor(place);
        // Lies between -2 and sourceSize - 2, so the four pixels reach at most two beyond either
        // edge, which is what kPadding covers.
        positions[i].first = static_cast<std::int32_t>(whole) - 2;
        positions[i].weights = smooth ? GetSmoothWeights(place - whole) : GetCubicWeights(place - whole);
    }
    return positions;
}

void CResizeSpline::Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width,
                         std::int32_t height, bool fullRange) {
    const bool smooth = GetDebugValue(DebugValue::kSmoothSpline) == 1;
    m_columns = MakePositions(sourceWidth, width, smooth);
    m_lines = MakePositions(sourceHeight, height, smooth);
    m_sourceWidth = sourceWidth;
    m_sourceHeight = sourceHeight;
    m_width = width;
    m_height = height;
    m_maximum = fullRange ? 65535.0f : float{kMaxLevel};
    m_paddedLine.resize(3 * std::size_t(sourceWidth + kPaddedPixels));
    // The extra float holds the fourth value of the last pixel, which would otherwise land in the
    // next row or behind the buffer.
    m_rowSamples = 3 * std::size_t(width) + 1;
    m_rows.resize(4 * m_rowSamples);
    m_linesTaken = 0;
    m_linesGiven = 0;
}

void CResizeSpline::ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken,
                                bool& ready) {
    taken = false;
    ready = false;
    // Once the image is complete neither flag is set, so callers must stop by counting output
    // lines.
    if (m_linesGiven == m_height) return;
    // Near the bottom the kernel reaches past the image. Without the limit, the repeated last line
    // would be taken again as a new one.
    const std::int32_t linesWanted = std::min(m_lines[m_linesGiven].first + 4, m_sourceHeight);
    if (m_linesTaken < linesWanted) {
        TakeLine(source);
        // The last line is passed again until the output is complete.
        taken = m_linesTaken < m_sourceHeight;
    }
    if (m_linesTaken < linesWanted) return;
    WriteLine(output);
    ready = true;
}

void CResizeSpline::TakeLine(const std::uint16_t* source) {
    float* const line = m_paddedLine.data() + 3 * kPadding;
    ToFloats(source, 3 * m_sourceWidth, line);
    for (std::int32_t i = 1; i <= kPadding; ++i) {
        std::copy_n(line, 3, line - 3 * i);
        std::copy_n(line + 3 * (m_sourceWidth - 1), 3, line + 3 * (m_sourceWidth - 1 + i));
    }
    // Overwrites the row from four lines ago. That one is done with, because lines are taken only
    // when the next output line needs them and positions do not go backwards.
    ResampleLine(m_paddedLine.data(), m_columns, m_maximum, GetRow(m_linesTaken));
    ++m_linesTaken;
}

void CResizeSpline::WriteLine(std::uint16_t* output) {
    const Position& line = m_lines[m_linesGiven++];
    const float* rows[4];
    for (std::int32_t i = 0; i < 4; ++i) {
        // Rows outside of the image repeat the edge: a first line of -1 uses the rows 0, 0, 1 and
        // 2.
        rows[i] = GetRow(std::clamp(line.first + i, 0, m_sourceHeight - 1));
    }
    BlendRows(rows, line.weights, m_maximum, 3 * m_width, output);
}
