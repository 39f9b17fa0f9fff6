/*
 * Resizes an image line by line in up to two stages: box averaging by whole factors, then a spline
 * for the remaining ratio. Init picks the stages from the sizes, and ProcessLine sends the source
 * lines through those in use. With both, the averaged line waits in m_intermediateLine, and
 * m_linePending keeps it there until the spline has taken it.
 */
#include "engine/pipeline/filters/resize.h"

#include <algorithm>

#include "engine/pipeline/filters/resize_integral_down.h"
#include "engine/pipeline/filters/resize_spline.h"

CResize::CResize() = default;

CResize::CResize(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width, std::int32_t height,
                 bool fullRange) {
    Init(sourceWidth, sourceHeight, width, height, fullRange);
}

// Defined here because the unique_ptr members need the complete types of both stages to delete
// them, and the header only declares these.
CResize::~CResize() = default;

// Looks for the factor that leaves the least of the source over.
std::int32_t CResize::GetIntermediateSize(std::int32_t sourceSize, std::int32_t size) {
    if (sourceSize < 2 * size) return sourceSize;
    const std::int32_t quotient = sourceSize / size;
    // The next factor is tried too when it misses by little: 1499 to 300 has the quotient 4, but 5
    // leaves 1 over and rounds to exactly 300.
    const bool isNearlyNext = size - sourceSize % size < (quotient + 1) / 2;
    std::int32_t bestFactor = 1;
    std::int32_t leastLeftOver = sourceSize;
    // On a tie the larger factor stays, as it was tried first. 1000 to 300 tries 3, which leaves
    // 1, then 2, which leaves nothing, and so averages to 500.
    for (std::int32_t factor = quotient + isNearlyNext; factor > quotient / 2 && leastLeftOver > 0;
         --factor) {
        const std::int32_t remainder = sourceSize % factor;
        const std::int32_t leftOver = std::min(remainder, factor - remainder);
        if (leftOver < leastLeftOver) {
            leastLeftOver = leftOver;
            bestFactor = factor;
        }
    }
    const bool roundsUp = 2 * (sourceSize % bestFactor) > bestFactor;
    return sourceSize / bestFactor + roundsUp;
}

namespace {

// A source that is a little longer than whole cells loses the rest; any other keeps its size.
std::int32_t CutToWholeCells(std::int32_t sourceSize, std::int32_t size, std::int32_t& intermediateSize) {
    // 1502 to 300 leaves 2 pixels, fewer than the factor 5, so 1500 are used and averaging alone
    // reaches the size.
    if (sourceSize % size < sourceSize / size) {
        intermediateSize = size;
        return sourceSize / size * size;
    }
    intermediateSize = CResize::GetIntermediateSize(sourceSize, size);
    return sourceSize;
}

}  // namespace

void CResize::Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width,
                   std::int32_t height, bool fullRange) {
    std::int32_t intermediateWidth;
    std::int32_t intermediateHeight;
    m_sourceWidth = CutToWholeCells(sourceWidth, width, intermediateWidth);
    sourceHeight = CutToWholeCells(sourceHeight, height, intermediateHeight);
    m_linePending = false;

    m_usesIntegralDown = intermediateWidth < m_sourceWidth || intermediateHeight < sourceHeight;
    if (m_usesIntegralDown) {
        if (!m_integralDown) m_integralDown = std::make_unique<CResizeIntegralDown>();
        m_integralDown->Init(m_sourceWidth, sourceHeight, intermediateWidth, intermediateHeight, fullRange);
    }
    m_usesSpline = intermediateWidth != width || intermediateHeight != height;
    if (m_usesSpline) {
        if (!m_spline) m_spline = std::make_unique<CResizeSpline>();
        m_spline->Init(intermediateWidth, intermediateHeight, width, height, fullRange);
    }
    if (m_usesIntegralDown && m_usesSpline) m_intermediateLine.resize(3 * std::size_t(intermediateWidth));
}

void CResize::ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken, bool& ready) {
    if (!m_usesSpline && !m_usesIntegralDown) {
        std::copy_n(source, 3 * m_sourceWidth, output);
        taken = ready = true;
    } else if (!m_usesSpline) {
        m_integralDown->ProcessLine(source, output, taken, ready);
    } else if (!m_usesIntegralDown) {
        m_spline->ProcessLine(source, output, taken, ready);
    } else {
        // While a line is pending the caller passes the same source line again; averaging it once
        // more would count it twice.
        if (!m_linePending) {
            m_integralDown->ProcessLine(source, m_intermediateLine.data(), taken, ready);
            if (!ready) return;
        }
        m_spline->ProcessLine(m_intermediateLine.data(), output, taken, ready);
        m_linePending = !taken;
    }
}
