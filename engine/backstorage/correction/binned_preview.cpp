/*
 * Sends incoming samples through a line splitter to AddRow, which collects rows in the bins. When
 * a row of bins is complete, its sums are scaled to samples, written to one row of the output, and
 * cleared.
 */
#include "engine/backstorage/correction/binned_preview.h"

#include <cmath>

#include "common/saturate.h"

// The bin size is made even and at least 2, so 5 becomes 6 and each bin covers whole Bayer cells.
// m_bins is built from m_margin and m_binSize, which must therefore stay declared before it.
CY58BinnedPreview::CY58BinnedPreview(std::int32_t lineLength, std::int32_t streamType, std::int32_t rows,
                                     const RgbImage& output, std::int32_t binSize)
    : m_rows(rows),
      m_margin(streamType == 0 || streamType == 1 ? 4 : 0),
      m_binSize(std::max(binSize + binSize % 2, 2)),
      m_output(output),
      m_lines(std::max(lineLength, 0)),
      m_bins(m_margin, std::max(std::min(output.width, (lineLength - m_margin) / m_binSize), 0), m_binSize) {
    SetGains({1, 1, 1});
}

// Holds gain divided by sample count as fixed point, so one multiplication gives the mean: with
// gain 1 and 4 samples the factor is 1024, and a sum of 400 gives 400 * 1024 >> 12 = 100. Negative
// gains become 0.
void CY58BinnedPreview::SetGains(const std::array<double, 3>& gains) {
    for (std::size_t channel = 0; channel < 3; ++channel)
        m_factors[channel] =
            std::max(SaturateToInt(std::round(gains[channel] * 4096 / m_bins.CountSamples(channel))), 0);
}

void CY58BinnedPreview::Add(std::span<const std::uint16_t> values) {
    m_lines.Add(values, [this](std::span<const std::uint16_t> row, std::int32_t y) { AddRow(row, y); });
}

void CY58BinnedPreview::AddRow(std::span<const std::uint16_t> row, std::int32_t y) {
    const std::int32_t binRow = (y - m_margin) / m_binSize;
    if (y < m_margin || y >= m_rows || binRow >= m_output.height || m_bins.GetBinCount() == 0) return;
    m_bins.AddRow(row.data(), y);
    // With a margin of 4 and bins of 6, row 9 completes the first bin row. A bin row that the
    // stream leaves unfinished is not written.
    if ((y - m_margin + 1) % m_binSize != 0) return;
    for (std::int32_t bin = 0; bin < m_bins.GetBinCount(); ++bin) {
        const CBayerBins::Sums sums = m_bins.GetSums(bin);
        for (std::size_t channel = 0; channel < 3; ++channel)
            m_output.Pixel(bin, binRow)[channel] = ClampToSample(sums[channel] * m_factors[channel] >> 12);
    }
    m_bins.Clear();
}
