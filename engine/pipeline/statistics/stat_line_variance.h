// How much each column of an image varies from line to line: the noise of a sensor. Lines are measured in
// blocks, so that slow changes don't count.
#pragma once

#include <cstdint>
#include <vector>

class CStatLineVariance {
public:
    // Blocks have 5 to 50 lines. Measures the first sample of each pixel, which has `stride` samples.
    CStatLineVariance(std::int32_t samplesPerLine, std::int32_t stride, std::int32_t blockLines);

    void Begin();
    void AddLine(const std::uint16_t* samples);
    // Lines of an unfinished block take no part.
    void End();
    // One for each column, after End.
    const std::vector<double>& GetVariances() const { return m_variances; }

private:
    struct Column {
        double squaredBlockSums = 0;
        double squares = 0;
        // Of the present block.
        std::uint32_t sum = 0;
        std::uint64_t blockSquares = 0;
    };

    std::int32_t m_stride;
    std::int32_t m_blockLines;
    bool m_active = false;
    std::int32_t m_linesAdded = 0;
    std::vector<Column> m_columns;
    std::vector<double> m_variances;
};
