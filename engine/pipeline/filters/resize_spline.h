#pragma once

#include <array>
#include <vector>

#include "engine/pipeline/filters/resize.h"

// Resamples lines with a cubic kernel over four pixels and four lines.
class CResizeSpline : public CResizeAC {
public:
    void Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width, std::int32_t height,
              bool fullRange = false) override;
    void ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken, bool& ready) override;

    // Where an output pixel or line lies in the source.
    struct Position {
        // The first of the four source pixels, which may lie outside of the image.
        std::int32_t first;
        std::array<float, 4> weights;
    };

private:
    static std::vector<Position> MakePositions(std::int32_t sourceSize, std::int32_t size, bool smooth);
    void TakeLine(const std::uint16_t* source);
    void WriteLine(std::uint16_t* output);
    float* GetRow(std::int32_t line) { return m_rows.data() + std::size_t(line & 3) * m_rowSamples; }

    std::int32_t m_sourceWidth = 0;
    std::int32_t m_sourceHeight = 0;
    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    float m_maximum = 0;
    std::vector<Position> m_columns;
    std::vector<Position> m_lines;
    // The source line with its edges repeated.
    std::vector<float> m_paddedLine;
    // The last four lines in the width of the output.
    std::vector<float> m_rows;
    std::size_t m_rowSamples = 0;
    std::int32_t m_linesTaken = 0;
    std::int32_t m_linesGiven = 0;
};
