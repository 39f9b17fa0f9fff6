// The last stage of CBandDemosaic. It takes interpolated columns, converts them to luma and two colour
// differences, median-filters the colour of textured pixels, smooths the luma of flat ones, sharpens the
// luma, and writes RGB to the output.
#pragma once

#include <vector>

#include "engine/rawprocessing/interpolation/kernels/kernel_params.h"

// Sharpening also brightens flat areas a little, so the edges get it too: their pixels are repeated beyond.
class CLumaChromaStage {
public:
    // Columns hold the rows [top, bottom); those of [start, end) are written.
    CLumaChromaStage(const CKernelParams& params, std::int32_t top, std::int32_t bottom, std::int32_t start,
                     std::int32_t end);

    // For the columns in order. The states are those of the column before.
    void ConvertFilterSharpen(std::int32_t column, const RgbSamples* pixels,
                              const PixelState* previousStates);
    // Writes the columns that are still held back.
    void Finish();

    // For a pixel outside the columns, as if all its neighbours were like it.
    static void SharpenAlone(const CKernelParams& params, std::uint16_t* pixel);

    // Fixed sizes let the compiler see that the arrays do not overlap, and vectorise the loops.
    static constexpr std::int32_t kMostRows = CKernelParams::kBandRows + 8;
    struct Column {
        std::int32_t luma[kMostRows];
        std::int32_t chroma[2][kMostRows];
    };
    struct ConvertedColumn : Column {
        // The median of chroma / luma over each row and its two neighbours.
        float medians[2][kMostRows];
    };

private:
    ConvertedColumn& Converted(std::int32_t column) { return m_converted[column % 3]; }
    Column& Filtered(std::int32_t column) { return m_filtered[column % 3]; }
    void WriteOutputColumn(std::int32_t column);

    const CKernelParams& m_params;
    const std::int32_t m_top;
    const std::int32_t m_rows;
    const std::int32_t m_start;
    const std::int32_t m_end;
    std::vector<ConvertedColumn> m_converted = std::vector<ConvertedColumn>(3);
    std::vector<Column> m_filtered = std::vector<Column>(3);
};
