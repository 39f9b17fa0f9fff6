#pragma once

#include <array>
#include <cstdint>

// How many samples of one channel have each 8-bit level.
class CHistogram {
public:
    static constexpr std::int32_t kLevels = 256;
    using Counts = std::array<std::uint32_t, kLevels>;

    void SetCounts(const Counts& counts) { m_counts = counts; }
    const Counts& GetCounts() const { return m_counts; }
    std::uint64_t GetTotal() const;

    // The levels at which this fraction of the samples is clipped. 0 per cent stands for 0.8, less for none.
    std::int32_t GetShadowLevel(std::int8_t percent) const;
    std::int32_t GetHighlightLevel(std::int8_t percent) const;

private:
    Counts m_counts{};
};
