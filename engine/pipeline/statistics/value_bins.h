#pragma once

#include <cstdint>
#include <vector>

// The counts of a histogram. Bin 0 begins at a whole multiple of the bin width, which may be negative.
class ValueBins {
public:
    void Init(std::int32_t firstBin, std::int32_t binCount, std::int32_t width);
    void Clear() { m_counts.assign(m_counts.size(), 0); }

    std::int32_t GetWidth() const { return m_width; }
    std::int32_t GetFirstBin() const { return m_firstBin; }
    std::int32_t GetBinCount() const { return static_cast<std::int32_t>(m_counts.size()); }
    const std::vector<std::uint32_t>& GetCounts() const { return m_counts; }

    // Finds the bin of a value without a division. The result may lie outside of the bins.
    class Finder {
    public:
        Finder(std::int32_t firstBin, std::int32_t width);
        // For values between -131072 and 131071.
        std::int32_t FindBin(std::int32_t value) const {
            const std::uint64_t raised = static_cast<std::uint32_t>(value + m_valueOffset);
            return static_cast<std::int32_t>(raised * m_reciprocal >> kReciprocalBits) - m_binOffset;
        }

    private:
        static constexpr std::int32_t kReciprocalBits = 40;

        std::uint64_t m_reciprocal;
        // Makes every value positive, so that cutting off rounds downwards.
        std::int32_t m_valueOffset;
        std::int32_t m_binOffset;
    };
    Finder GetFinder() const { return Finder(m_firstBin, m_width); }
    std::uint32_t* GetCounters() { return m_counts.data(); }

    // The level after the bins that hold so many values, counted from the lowest.
    std::int32_t FindLevel(std::int64_t valueCount) const;
    std::int32_t GetLevel(std::int32_t bin) const;
    // How many values lie in the bins up to that of a level.
    std::uint64_t CountUpTo(std::int32_t level) const;
    void Rescale(std::uint32_t total, std::uint32_t newTotal);

    // Rounded to the nearest.
    static std::uint32_t RescaleCount(std::uint32_t count, std::uint32_t total, std::uint32_t newTotal);

private:
    std::vector<std::uint32_t> m_counts;
    std::int32_t m_firstBin = 0;
    std::int32_t m_width = 1;
};
