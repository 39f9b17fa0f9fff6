#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

// Sums one row of square bins of a Bayer image by colour.
class CBayerBins {
public:
    using Sums = std::array<std::uint64_t, 3>;

    CBayerBins() = default;
    // The bin size is even.
    CBayerBins(std::int32_t firstColumn, std::int32_t binCount, std::int32_t binSize);

    // The row begins at column 0 and covers all bins.
    void AddRow(const std::uint16_t* row, std::int32_t y);
    // Red, green and blue.
    Sums GetSums(std::int32_t bin) const;
    void Clear();
    std::int32_t GetBinCount() const { return m_binCount; }
    // How many samples of a channel a bin holds.
    std::int64_t CountSamples(std::size_t channel) const {
        return std::int64_t{m_binSize} * m_binSize / (channel == 1 ? 2 : 4);
    }

private:
    std::int32_t m_firstColumn = 0;
    std::int32_t m_binCount = 0;
    std::int32_t m_binSize = 0;
    // Of the even and of the odd rows.
    std::array<std::vector<std::uint32_t>, 2> m_columnSums;
};
