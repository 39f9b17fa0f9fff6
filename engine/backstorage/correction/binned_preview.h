#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine/backstorage/correction/line_splitter.h"
#include "engine/rawprocessing/previews/bayer_bins.h"
#include "engine/rawprocessing/rgb_image.h"

// Makes a small RGB picture from a stream of Bayer samples in host byte order, by summing square bins.
class CY58BinnedPreview {
public:
    // Streams of types 0 and 1 have a margin of four samples. The output is not owned; give it as
    // RgbImage::Unrotated to get a rotated picture. What the stream doesn't cover of it stays as it is.
    CY58BinnedPreview(std::int32_t lineLength, std::int32_t streamType, std::int32_t rows,
                      const RgbImage& output, std::int32_t binSize);

    void SetGains(const std::array<double, 3>& gains);
    void Add(std::span<const std::uint16_t> values);

private:
    void AddRow(std::span<const std::uint16_t> row, std::int32_t y);

    std::int32_t m_rows;
    std::int32_t m_margin;
    std::int32_t m_binSize;
    RgbImage m_output;
    CLineSplitter m_lines;
    CBayerBins m_bins;
    // In units of 2^-12.
    std::array<std::uint64_t, 3> m_factors{};
};
