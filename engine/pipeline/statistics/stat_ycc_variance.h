#pragma once

#include <array>
#include <cstdint>

// Tells how much structure a run of RGB pixels has: how often its levels jump, and how far they spread.
class CStatYCCVariance {
public:
    // A larger gain lets smaller steps count as jumps.
    double Measure(const std::uint16_t* pixels, std::int32_t pixelCount,
                   const std::array<std::int32_t, 3>& gains);
    // Of the last run; red, green and blue.
    const std::array<double, 3>& GetMeans() const { return m_means; }
    const std::array<double, 3>& GetMeanSquares() const { return m_meanSquares; }

private:
    std::array<double, 3> m_means{};
    std::array<double, 3> m_meanSquares{};
};
