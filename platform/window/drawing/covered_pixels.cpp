/*
 * Works out, for neighbouring target pixels along one axis, which source pixel each begins with
 * and how much the source pixels from there on weigh, as whole numbers that add up to kWeightSum.
 */
#include "platform/window/drawing/covered_pixels.h"

#include <algorithm>
#include <utility>

CoveredPixels::CoveredPixels(int fromStart, int from, int to, int first, std::span<const int> nearest,
                             int sourceLength)
    : m_from(from), m_to(to), m_groups((GetReach(1) + kGroup - 1) / kGroup) {
    m_firsts.reserve(nearest.size());
    m_weights.resize(nearest.size() * m_groups * kGroup);
    for (std::size_t place = 0; place < nearest.size(); ++place) {
        if (from > to) {
            AddArea((std::int64_t{first} + static_cast<std::int64_t>(place)) * from, fromStart, from, to,
                    sourceLength);
        } else {
            // Without shrinking, GetReach(1) is at most 3, so m_groups is 1 and kGroup alone is
            // the stride.
            m_weights[place * kGroup] = kWeightSum;
            m_firsts.push_back(nearest[place]);
        }
    }
}

// `start` counts fractions of a source pixel, 1 / to, and `from` of them are covered. What lies outside the
// source looks like its edge.
void CoveredPixels::AddArea(std::int64_t start, int fromStart, int from, int to, int sourceLength) {
    const int firstCovered = static_cast<int>(start / to);
    const int first = std::clamp(fromStart + firstCovered, 0, sourceLength - 1);
    std::int8_t* const weights = &m_weights[m_firsts.size() * m_groups * kGroup];
    std::int64_t weighted = 0;
    for (int tap = 0; weighted < kWeightSum; ++tap) {
        const std::int64_t covered =
            std::clamp<std::int64_t>(std::int64_t{firstCovered + tap + 1} * to - start, 0, from);
        // Rounds the running total, not each weight, so that the weights add up to exactly 64: for
        // 3 pixels drawn as 2, the first gets 43 and 21, the second 21 and 43.
        const std::int64_t sum = (covered * kWeightSum + from / 2) / from;
        const int source = std::clamp(fromStart + firstCovered + tap, 0, sourceLength - 1);
        // Beyond the source's edge several taps meet in one pixel, so their weights are added.
        weights[source - first] += static_cast<std::int8_t>(sum - std::exchange(weighted, sum));
    }
    m_firsts.push_back(first);
}
