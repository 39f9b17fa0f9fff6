/*
 * Repairs a 16-bit RGB image in place, guided by a bitmap with one bit per clipped pixel. One
 * entry point rescales the clipped pixels themselves; the other smooths the pixels in and around
 * them by handing a CHighlightBlur to FilterInPlace. For a given row the blur first measures how
 * far each column is from a clipped pixel, then averages a disc around the columns that are near
 * enough. Both steps find the clipped pixels through ForEachClipped.
 */
#include "engine/rawprocessing/development/highlight_repair.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <vector>

#include "engine/foundation/pixels/bitmap32_buffer.h"

namespace {

// Clears the lowest set bit after each visit, so a word without clipped pixels costs one test.
// Within a word the visits run from right to left. A null row counts as having no clipped pixels.
template <class Visit>
void ForEachClipped(const CBitMap32Buffer& clipMap, std::int32_t y, std::int32_t width, const Visit& visit) {
    const std::uint32_t* words = clipMap.GetRow(y);
    for (std::int32_t word = 0; words && word < clipMap.GetWordsPerRow(); ++word) {
        for (std::uint32_t bits = words[word]; bits != 0; bits &= bits - 1) {
            // The highest bit is the leftmost pixel: in word 1, bit 31 gives x = 32 and bit 0
            // gives x = 63. Padding bits beyond the width are dropped.
            const std::int32_t x = word * 32 + 31 - std::countr_zero(bits);
            if (x < width) visit(x);
        }
    }
}

class CHighlightBlur {
public:
    CHighlightBlur(const RgbImage& image, const CBitMap32Buffer& clipMap, std::int32_t radius)
        : m_image(image), m_clipMap(clipMap), m_radius(radius), m_distances(image.width) {}

    void operator()(const std::uint16_t* const* rows, std::int32_t y, std::uint16_t* output) {
        // Rows skipped here and pixels skipped below are not written to the output. The margins
        // keep the disc inside the image.
        if (y < m_radius || y >= m_image.height - 2 * m_radius || !MeasureDistances(y)) return;
        for (std::int32_t x = m_radius; x < m_image.width - m_radius; ++x) {
            if (m_distances[x] > m_radius || IsInsideWhite(rows[0] + 3 * x, x)) continue;
            DiscAverage(rows, x, m_distances[x] > 1, output + 3 * x);
        }
    }

private:
    // To the nearest clipped pixel; false when there is none near the row.
    bool MeasureDistances(std::int32_t y) {
        if (!m_clipMap.AnyBitInRect(0, y - m_radius, m_image.width, y + m_radius + 1)) return false;
        // One more than the radius stands for "out of reach" and fails the distance test in the
        // caller.
        std::ranges::fill(m_distances, m_radius + 1);
        for (std::int32_t down = -m_radius; down <= m_radius; ++down) {
            ForEachClipped(m_clipMap, y + down, m_image.width, [&](std::int32_t clipped) {
                const std::int32_t end = std::min(clipped + m_radius + 1, m_image.width);
                for (std::int32_t x = std::max(clipped - m_radius, 0); x < end; ++x) {
                    // Distances are rounded: a diagonal neighbour at 1.41 becomes 1, while an
                    // offset of 2 by 2, at 2.83, becomes 3 and is out of reach for a radius of 2.
                    const auto squared = static_cast<float>(down * down + (x - clipped) * (x - clipped));
                    m_distances[x] =
                        std::min(m_distances[x], static_cast<std::int32_t>(std::sqrt(squared) + 0.5F));
                }
            });
        }
        return true;
    }

    // Pure white with clipped pixels on both sides has no fringe to hide. Reading x - 1 and x + 1
    // stays inside the row only for a radius of at least 1.
    bool IsInsideWhite(const std::uint16_t* pixel, std::int32_t x) const {
        return m_distances[x - 1] == 0 && m_distances[x] == 0 && m_distances[x + 1] == 0 &&
               std::min({pixel[0], pixel[1], pixel[2]}) == 65535;
    }

    // Further from the highlight the nine inner pixels count twice, so that the blur fades out.
    void DiscAverage(const std::uint16_t* const* rows, std::int32_t x, bool favourCentre,
                     std::uint16_t* output) const {
        std::array<std::uint64_t, 3> sums{};
        std::uint32_t count = 0;
        for (std::int32_t down = -m_radius; down <= m_radius; ++down) {
            for (std::int32_t right = -m_radius; right <= m_radius; ++right) {
                if (down * down + right * right > m_radius * m_radius) continue;
                // With a radius of 2 the disc has 13 samples. Favouring the centre gives the inner
                // nine a weight of 18 and the other four a weight of 4, so the divisor is 22
                // instead of 13.
                const std::uint32_t weight =
                    favourCentre && std::abs(down) <= 1 && std::abs(right) <= 1 ? 2 : 1;
                for (std::int32_t channel = 0; channel < 3; ++channel) {
                    sums[channel] += weight * rows[down][3 * (x + right) + channel];
                }
                count += weight;
            }
        }
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            output[channel] = static_cast<std::uint16_t>(sums[channel] / count);
        }
    }

    RgbImage m_image;
    const CBitMap32Buffer& m_clipMap;
    std::int32_t m_radius;
    std::vector<std::int32_t> m_distances;
};

}  // namespace

void NormalizeToWhite(const RgbImage& image, const CBitMap32Buffer& clipMap) {
    for (std::int32_t y = 0; y < image.height; ++y) {
        ForEachClipped(clipMap, y, image.width, [&](std::int32_t x) {
            std::uint16_t* pixel = image.Pixel(x, y);
            // Taken before the loop overwrites the pixel, so that all three channels are scaled by
            // the same factor and keep their ratios.
            const std::uint32_t largest = std::max({pixel[0], pixel[1], pixel[2]});
            // Dark pixels stay as they are, which also rules out a division by zero. Otherwise
            // 30000, 60000, 45000 becomes 32767, 65535, 49151; the largest product, 65535 * 65535,
            // still fits 32 unsigned bits.
            for (std::int32_t channel = 0; largest > 1000 && channel < 3; ++channel) {
                pixel[channel] = static_cast<std::uint16_t>(pixel[channel] * 65535U / largest);
            }
        });
    }
}

bool BlurHighlightEdges(const RgbImage& image, const CBitMap32Buffer& clipMap, std::int32_t radius,
                        const ProgressStage& progress) {
    if (!clipMap.AnyBitInRect(0, 0, image.width, image.height)) return true;
    return FilterInPlace(image, radius, progress, CHighlightBlur(image, clipMap, radius));
}
