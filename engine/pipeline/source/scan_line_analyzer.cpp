/*
 * Finds the lowest and highest level of each colour in a line, then has the scanner measure the
 * contrast of one segment against that range. The range normally comes from the whole line, not
 * just the segment.
 */
#include "engine/pipeline/source/scan_line_analyzer.h"

#include <algorithm>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"

namespace {

LevelRange FindRange(const std::uint16_t* first, const std::uint16_t* end) {
    LevelRange range{{16384, 16384, 16384}, {0, 0, 0}};
    for (const std::uint16_t* pixel = first; pixel < end; pixel += 3) {
        for (std::size_t c = 0; c < 3; ++c) {
            range.minimum[c] = std::min(range.minimum[c], pixel[c]);
            range.maximum[c] = std::max(range.maximum[c], pixel[c]);
        }
    }
    return range;
}

}  // namespace

std::int32_t CScanLineAnalyzer::Analyze(std::int32_t segmentCount, std::int32_t segment,
                                        std::int32_t channel) const {
    // Fractions are cut off: 1000 pixels in 3 segments give 333 each, and the last pixel belongs
    // to none.
    const std::int32_t segmentLength = m_width / segmentCount;
    const std::int32_t segmentStart = segment * segmentLength;
    std::int32_t first = 0;
    std::int32_t end = m_width;
    // Measures the levels in the segment's half of the line only.
    if (GetDebugValue(DebugValue::kHalfLine) == 74) {
        // With 5 segments of 200 pixels, segment 2 takes its levels from pixels 0 to 599 and
        // segment 3 from 600 to 999.
        if (2 * segment < segmentCount) {
            end = segmentStart + segmentLength;
        } else {
            first = segmentStart;
        }
    }
    const LevelRange range = FindRange(m_line + 3 * first, m_line + 3 * end);
    return m_scanner.MeasureLineFocus(m_line, segmentStart, segmentLength, range)[channel];
}
