/*
 * Runs columns through conversion, filtering and sharpening with a delay, because the last two
 * steps need the columns on both sides. When column c arrives it is converted, c - 1 is filtered,
 * and c - 2 is sharpened and written. Three slots for each kind of column, indexed modulo 3, are
 * enough for this, provided the columns come in order from 0 and Finish flushes the last two.
 * Inside a column the rows start at index 1, and the entries before and after them repeat the end
 * rows.
 */
#include "engine/rawprocessing/interpolation/kernels/luma_chroma_stage.h"

#include <cstdlib>

#include "common/hot_loop.h"

namespace {

using Column = CLumaChromaStage::Column;
using ConvertedColumn = CLumaChromaStage::ConvertedColumn;
constexpr std::int32_t kMostRows = CLumaChromaStage::kMostRows;

// The larger of the minimum of a and b and of their maximum capped by c: for 5, 1 and 3 that is
// max(1, min(5, 3)) = 3.
[[gnu::always_inline]] inline float Median3(float a, float b, float c) {
    const float low = a < b ? a : b;
    const float high = a < b ? b : a;
    const float capped = high < c ? high : c;
    return low < capped ? capped : low;
}

// Samples are halved, so that all three components fit 16 signed bits. The column repeats its ends.
HOT_LOOP void Convert(const RgbSamples* __restrict pixels, std::int32_t count, const FixedMatrix m,
                      ConvertedColumn& __restrict column) {
    // Row i comes from pixels[i - 1], and count + 1 is written too, so count may be at most
    // kMostRows - 2.
    float ratios[2][kMostRows];
    for (std::int32_t i = 1; i <= count; ++i) {
        const std::int32_t red = pixels[i - 1][0] / 2;
        const std::int32_t green = pixels[i - 1][1] / 2;
        const std::int32_t blue = pixels[i - 1][2] / 2;
        const std::int32_t luma = (m[0] * red + m[1] * green + m[2] * blue) / 4096;
        // All bits set for a positive luma and none otherwise. Below, the mask turns the ratio of
        // an unlit pixel into 0 / 1, which avoids both a branch and a division by zero.
        const std::int32_t isLit = -(luma > 0);
        column.luma[i] = luma;
        for (std::int32_t k = 0; k < 2; ++k) {
            const std::int32_t chroma =
                (m[3 * k + 3] * red + m[3 * k + 4] * green + m[3 * k + 5] * blue) / 4096;
            column.chroma[k][i] = chroma;
            ratios[k][i] =
                static_cast<float>(chroma & isLit) / static_cast<float>((luma & isLit) | (1 & ~isLit));
        }
    }
    column.luma[0] = column.luma[1];
    column.luma[count + 1] = column.luma[count];
    for (std::int32_t k = 0; k < 2; ++k) {
        column.chroma[k][0] = column.chroma[k][1];
        column.chroma[k][count + 1] = column.chroma[k][count];
        ratios[k][0] = ratios[k][1];
        ratios[k][count + 1] = ratios[k][count];
        for (std::int32_t i = 1; i <= count; ++i) {
            // This is the vertical half of the median. Filter takes the horizontal half across
            // three columns.
            column.medians[k][i] = Median3(ratios[k][i - 1], ratios[k][i], ratios[k][i + 1]);
        }
    }
}

// The separable median of the colour ratios removes false colour; pixels darker than their surroundings also
// lose saturation.
HOT_LOOP void Filter(const ConvertedColumn& __restrict left, const ConvertedColumn& __restrict middle,
                     const ConvertedColumn& __restrict right, const PixelState* __restrict states,
                     std::int32_t count, Column& __restrict output) {
    for (std::int32_t i = 1; i <= count; ++i) {
        const std::int32_t luma = middle.luma[i];
        const std::int32_t cross = left.luma[i] + right.luma[i] + middle.luma[i - 1] + middle.luma[i + 1];
        const std::int32_t around =
            cross + left.luma[i - 1] + left.luma[i + 1] + right.luma[i - 1] + right.luma[i + 1];
        // Border pixels match neither mask, so they keep both their luma and their chroma.
        const std::int32_t isFlat = -(states[i - 1] <= PixelState::kGradient);
        const std::int32_t isTextured = -(states[i - 1] >= PixelState::kTextured);
        // The pixel counts for half and its four neighbours for an eighth each: 100 with a cross
        // sum of 480 gives (400 + 480) / 8 = 110.
        output.luma[i] = ((4 * luma + cross) / 8 & isFlat) | (luma & ~isFlat);
        const std::int32_t brighter = around > 8 * luma ? around : 8 * luma;
        const float level = static_cast<float>(luma);
        // Luma times a factor of at most one, which turns the median ratio back into chroma. A
        // luma of 100 with neighbours that sum to 1600 gives 100 * 800 / 1600 = 50, half the
        // saturation. A divisor of zero is replaced by one.
        const float scale = level * (8 * level / static_cast<float>(brighter | (brighter == 0)));
        for (std::int32_t k = 0; k < 2; ++k) {
            std::int32_t chroma = static_cast<std::int32_t>(
                scale * Median3(left.medians[k][i], middle.medians[k][i], right.medians[k][i]));
            chroma = chroma > 32767 ? 32767 : chroma < -32767 ? -32767 : chroma;
            output.chroma[k][i] = (chroma & isTextured) | (middle.chroma[k][i] & ~isTextured);
        }
    }
}

// An unsharp mask that fades out in saturated colours. The blur's weights sum to 908/1024, so flat areas also
// gain about 3.5 %.
HOT_LOOP void Sharpen(const Column& __restrict left, const Column& __restrict middle,
                      const Column& __restrict right, std::int32_t first, std::int32_t end,
                      std::int32_t* __restrict output) {
    constexpr std::int32_t fullAmount = CKernelParams::kSharpenAmount;
    for (std::int32_t i = first; i < end; ++i) {
        const std::int32_t luma = middle.luma[i];
        const std::int32_t cross = left.luma[i] + right.luma[i] + middle.luma[i - 1] + middle.luma[i + 1];
        const std::int32_t corners =
            left.luma[i - 1] + left.luma[i + 1] + right.luma[i - 1] + right.luma[i + 1];
        const std::int32_t blur = (57 * (4 * luma + corners) + 113 * cross) / 1024;
        std::int32_t excess = 0;
        // The chroma weights sum to 7 and the sum is halved, so the fade begins where a colour
        // difference exceeds about blur / 3.5. The stronger of the two differences decides.
        for (std::int32_t k = 0; k < 2; ++k) {
            const std::int32_t sum = left.chroma[k][i] + right.chroma[k][i] + middle.chroma[k][i - 1] +
                                     middle.chroma[k][i + 1] + 3 * middle.chroma[k][i];
            const std::int32_t beyond = (sum < 0 ? -sum : sum) / 2 - blur;
            excess = beyond > excess ? beyond : excess;
        }
        // In nearly black areas the quotient below would be mostly noise, so nothing fades there.
        excess &= -(blur > 10);
        // Both operands are below 2^24, so the float division truncates like the integer one, and vectorises.
        const auto loss = static_cast<std::int32_t>(static_cast<float>(excess * fullAmount) /
                                                    static_cast<float>(blur > 10 ? blur : 1));
        // An excess of half the blur halves the amount, from 40 to 20, and one as large as the
        // blur stops the sharpening.
        const std::int32_t amount = loss < fullAmount ? fullAmount - loss : 0;
        // For a flat, colourless 1000 the blur is 886, and the result is 1000 + 40 * 114 / 128 =
        // 1035.
        output[i] = luma + amount * (luma - blur) / 128;
    }
}

// The matrix has 12 fractional bits, and shifting by only 11 doubles the result, which undoes the
// halving in Convert.
HOT_LOOP void ConvertBack(const std::int32_t* __restrict luma, const Column& __restrict column,
                          const FixedMatrix m, std::int32_t first, std::int32_t end,
                          std::uint16_t (*__restrict planes)[kMostRows]) {
    for (std::int32_t c = 0; c < 3; ++c) {
        for (std::int32_t i = first; i < end; ++i) {
            const std::int32_t value = (m[3 * c] * luma[i] + m[3 * c + 1] * column.chroma[0][i] +
                                        m[3 * c + 2] * column.chroma[1][i]) >>
                                       11;
            planes[c][i] = static_cast<std::uint16_t>(value < 0 ? 0 : value > 65535 ? 65535 : value);
        }
    }
}

}  // namespace

// m_top is one less than top, so row - m_top is the index in a column: with top at 100, row 100 is
// at index 1. The parameters are held by reference and must outlive the stage.
CLumaChromaStage::CLumaChromaStage(const CKernelParams& params, std::int32_t top, std::int32_t bottom,
                                   std::int32_t start, std::int32_t end)
    : m_params(params), m_top(top - 1), m_rows(bottom - top), m_start(start), m_end(end) {}

void CLumaChromaStage::ConvertFilterSharpen(std::int32_t column, const RgbSamples* pixels,
                                            const PixelState* previousStates) {
    Convert(pixels, m_rows, m_params.toLumaChroma, Converted(column));
    if (column < 1) return;
    // The unfiltered copy is what Sharpen uses for column 0, which has no left neighbour to filter
    // with, and for the others when the chroma filter is off. Filter also smooths the flat luma,
    // so that is then skipped too.
    Filtered(column - 1) = Converted(column - 1);
    if (column < 2) return;
    if (m_params.chromaFilter) {
        Filter(Converted(column - 2), Converted(column - 1), Converted(column), previousStates, m_rows,
               Filtered(column - 1));
    }
    // Comes last, since sharpening column - 2 reads the filtered column - 1.
    WriteOutputColumn(column - 2);
}

// The last column has no right neighbour and stays unfiltered. Column last - 1 must be written
// before the copy to last + 1, which takes the slot of last - 2 that it still needs.
void CLumaChromaStage::Finish() {
    const std::int32_t last = m_params.output.width - 1;
    Filtered(last) = Converted(last);
    WriteOutputColumn(last - 1);
    Filtered(last + 1) = Filtered(last);
    WriteOutputColumn(last);
}

// One row serves as left, middle and right column, and Convert repeats it above and below, so the
// blur sees a flat area.
void CLumaChromaStage::SharpenAlone(const CKernelParams& params, std::uint16_t* pixel) {
    const RgbSamples samples{pixel[0], pixel[1], pixel[2]};
    ConvertedColumn column;
    Convert(&samples, 1, params.toLumaChroma, column);
    std::int32_t luma[kMostRows];
    Sharpen(column, column, column, 1, 2, luma);
    std::uint16_t planes[3][kMostRows];
    ConvertBack(luma, column, params.toRgb, 1, 2, planes);
    for (std::int32_t c = 0; c < 3; ++c) {
        pixel[c] = planes[c][1];
    }
}

// The first column acts as its own left neighbour. Rows outside [start, end) only served the
// filters and are not written.
void CLumaChromaStage::WriteOutputColumn(std::int32_t column) {
    std::int32_t luma[kMostRows];
    Sharpen(Filtered(std::max(column - 1, 0)), Filtered(column), Filtered(column + 1), m_start - m_top,
            m_end - m_top, luma);
    std::uint16_t planes[3][kMostRows];
    ConvertBack(luma, Filtered(column), m_params.toRgb, m_start - m_top, m_end - m_top, planes);
    for (std::int32_t row = m_start; row < m_end; ++row) {
        std::uint16_t* const pixel = m_params.output.Pixel(column, row);
        for (std::int32_t c = 0; c < 3; ++c) {
            pixel[c] = planes[c][row - m_top];
        }
    }
}
