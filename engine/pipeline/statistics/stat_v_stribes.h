// Finds vertical stripes in lines of RGB pixels: columns that stay lighter or darker than their neighbours.
// The calibration of film scanners learns from them which elements of the sensor are faulty.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

class CStatVStribes {
public:
    explicit CStatVStribes(std::int32_t samplesPerLine);

    void Begin();
    // Returns how many samples have been a peak, or a trough, in so many lines running as the threshold says.
    std::int32_t AddLine(const std::uint16_t* line);
    void End();

    static std::int32_t GetThreshold();
    // For each sample the number of lines running in which it was a peak; negative for a trough.
    const std::vector<std::int16_t>& GetTrends() const { return m_trends; }

    // After End: the mean of each column, and how far it stands out.
    const std::vector<std::uint32_t>& GetColumnMeans() const { return m_columns; }
    const std::vector<std::int16_t>& GetHighPass() const { return m_highPass; }
    // Of how far columns stand out; red, green and blue.
    using Levels = std::array<std::int16_t, 3>;
    const Levels& GetMaxima() const { return m_maxima; }
    const Levels& GetMinima() const { return m_minima; }
    const Levels& GetDeviations() const { return m_deviations; }

private:
    void FilterColumns();
    void Summarize();

    bool m_active = false;
    std::int32_t m_linesAdded = 0;
    // Sums until End, then means.
    std::vector<std::uint32_t> m_columns;
    std::vector<std::int16_t> m_differences;
    std::vector<std::int16_t> m_highPass;
    std::vector<std::int16_t> m_trends;
    Levels m_maxima{};
    Levels m_minima{};
    Levels m_deviations{};
};
