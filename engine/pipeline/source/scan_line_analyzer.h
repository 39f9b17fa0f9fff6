// Measures how sharp a scanned line is, for finding the focus.
#pragma once

#include <array>
#include <cstdint>

// Red, green, blue.
struct LevelRange {
    std::array<std::uint16_t, 3> minimum;
    std::array<std::uint16_t, 3> maximum;
};

// What the analyzer asks of the scanner.
class CLineFocusMeter {
public:
    virtual ~CLineFocusMeter() = default;

    // The contrast of neighbouring pixels in a segment of the line, for a range of levels: red, green, blue
    // and their weighted sum.
    using Result = std::array<std::int32_t, 4>;
    virtual Result MeasureLineFocus(const std::uint16_t* line, std::int32_t segmentStart,
                                    std::int32_t segmentLength, const LevelRange& range) = 0;
};

class CScanLineAnalyzer {
public:
    // Neither is owned.
    CScanLineAnalyzer(const std::uint16_t* line, std::int32_t width, CLineFocusMeter& scanner)
        : m_line(line), m_width(width), m_scanner(scanner) {}

    // Channel 0 red, 1 green, 2 blue, 3 all.
    std::int32_t Analyze(std::int32_t segmentCount, std::int32_t segment, std::int32_t channel) const;

private:
    const std::uint16_t* m_line;
    std::int32_t m_width;
    CLineFocusMeter& m_scanner;
};
