/*
 * Reduces an image by a whole factor in each direction, giving one line for each group of source
 * lines. Lines are added to m_sums until the last of a group, which goes directly into the
 * averaging. The counters set by Init decide when a group ends and when the image is complete.
 */
#include "engine/pipeline/filters/resize_integral_down.h"

#include <algorithm>

namespace {

// The quotient, rounded to the nearest whole number.
std::int32_t GetFactor(std::int32_t sourceSize, std::int32_t size) {
    if (size >= sourceSize) return 1;
    const std::int32_t remainder = sourceSize % size;
    // Halves round down: 10 to 4 gives 2, while 11 to 4 gives 3.
    return sourceSize / size + (size - remainder < remainder);
}

}  // namespace

void CResizeIntegralDown::Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width,
                               std::int32_t height, bool) {
    m_sourceWidth = sourceWidth;
    m_sourceHeight = sourceHeight;
    m_width = width;
    m_height = height;
    m_horizontalFactor = GetFactor(sourceWidth, width);
    m_verticalFactor = GetFactor(sourceHeight, height);
    m_linesTaken = 0;
    m_linesGiven = 0;
    m_sums.SetSize(3 * sourceWidth);
}

void CResizeIntegralDown::ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken,
                                      bool& ready) {
    taken = true;
    ready = false;
    // Lines after the last output line are taken and dropped.
    if (m_linesGiven >= m_height) return;
    ++m_linesTaken;
    // The last source line ends its group early: with 1499 lines and the factor 5, the last group
    // has 4.
    if (m_linesTaken % m_verticalFactor != 0 && m_linesTaken != m_sourceHeight) {
        m_sums.Add(source);
        return;
    }
    const std::int32_t wholeCells = std::min(m_sourceWidth / m_horizontalFactor, m_width);
    m_sums.AverageCells(source, m_horizontalFactor, 0, wholeCells, output);
    const std::int32_t pixelsLeft = m_sourceWidth - wholeCells * m_horizontalFactor;
    if (wholeCells < m_width && pixelsLeft > 0) {
        m_sums.AverageCells(source, pixelsLeft, wholeCells * m_horizontalFactor, 1, output + 3 * wholeCells);
    }
    m_sums.Clear();
    ++m_linesGiven;
    ready = true;
}
