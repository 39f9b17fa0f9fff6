#pragma once

#include <cstdint>
#include <vector>

// Collects one sample from each line, always from the same place, until it has as many as it was made for.
class CStatLineCut {
public:
    CStatLineCut(std::int32_t column, std::int32_t size) : m_column(column), m_size(size) {}

    void Begin();
    void Add(const std::uint16_t* line);
    void End();

    bool IsFull() const { return m_full; }
    const std::vector<std::uint16_t>& GetValues() const { return m_values; }
    // After End.
    std::uint16_t GetMean() const { return m_mean; }
    std::uint32_t GetVariance() const { return m_variance; }

private:
    std::size_t m_column;
    std::size_t m_size;
    std::vector<std::uint16_t> m_values;
    bool m_active = false;
    bool m_full = false;
    std::uint16_t m_mean = 0;
    std::uint32_t m_variance = 0;
};
