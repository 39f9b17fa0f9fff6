/*
 * Deepens pixels that are darker than their surroundings, to bring out detail in the shadows. The
 * filter turns its matrix and a Gaussian into fixed-point tables once, and then works on bands of
 * the image in place. Each band keeps the luminance of a few rows in a ring, blurs it, and pushes
 * a pixel's luminance further below the blurred mean. The two colour components are carried
 * through unchanged before the conversion back to RGB.
 */
#include <cmath>
#include <vector>

#include "engine/rawprocessing/interpolation/adaptive/interpolate_adaptive.h"
#include "engine/rawprocessing/interpolation/pass_area.h"

namespace {

// Matrices, kernel and amount have 10 fraction bits.
class CDarkDetailFilter {
public:
    CDarkDetailFilter(std::int32_t width, double sigma, double amount, CColorMatrix matrix)
        : m_width(width),
          m_radius(std::min(static_cast<std::int32_t>(std::ceil(sigma)), 2)),
          m_amount(static_cast<std::int32_t>(amount * 1024)) {
        // Normalised so that no component leaves 16 bits.
        for (std::size_t row = 0; row < 3; ++row) {
            // The absolute weights of a row then add up to 1, so a component cannot exceed the
            // largest sample in size.
            const double length =
                std::abs(matrix[row][0]) + std::abs(matrix[row][1]) + std::abs(matrix[row][2]);
            std::transform(matrix[row], matrix[row] + 3, matrix[row],
                           [length](double value) { return value / length; });
        }
        // Has to follow the normalisation, or the way back would not undo the way forward.
        const CColorMatrix inverse = matrix.Inverse();
        for (std::size_t i = 0; i < 9; ++i) {
            m_forward[i] = static_cast<std::int32_t>(std::lround(matrix[i / 3][i % 3] * 1024));
            m_inverse[i] = static_cast<std::int32_t>(std::lround(inverse[i / 3][i % 3] * 1024));
        }
        const auto gaussian = [sigma](std::int32_t i) {
            return std::exp(-(std::pow(i / 5 - 2, 2) + std::pow(i % 5 - 2, 2)) / (sigma * sigma));
        };
        double total = 0;
        for (std::int32_t i = 0; i < 25; ++i) {
            total += gaussian(i);
        }
        for (std::int32_t i = 0; i < 25; ++i) {
            // The table is 5 x 5 with its centre at [2][2] for either radius, which is why the
            // readers add 2 to their offsets. Truncation keeps the weights from adding up to more
            // than 1024.
            m_kernel[i / 5][i % 5] = static_cast<std::int32_t>(gaussian(i) / total * 1024);
        }
    }

    void FilterBand(const ImageBand& band) const {
        std::vector<std::int32_t> lumas(std::size_t{5} * m_width);
        // A ring of five rows, enough for the 2 * 2 + 1 that the largest radius needs.
        const auto lumasOf = [&](std::int32_t y) { return &lumas[std::size_t(y % 5) * m_width]; };
        std::vector<std::int32_t> means(m_width);
        const std::int32_t first = std::max(band.first, m_radius);
        // Luminance is read m_radius rows ahead of the row being written, so each mean is built
        // from values taken before this loop changed them. The bounds leave m_radius rows at the
        // top and bottom of the image untouched.
        for (std::int32_t ahead = first - m_radius; ahead < std::min(band.end + m_radius, band.image.height);
             ++ahead) {
            const std::uint16_t* const source = band.Row(ahead);
            for (std::int32_t x = 0; x < m_width; ++x) {
                lumasOf(ahead)[x] = Component(source + 3 * x, 0);
            }
            const std::int32_t y = ahead - m_radius;
            // The first rows only fill the ring; output starts when all rows around y are in it.
            if (y < first) continue;
            std::ranges::fill(means, 0);
            for (std::int32_t dy = -m_radius; dy <= m_radius; ++dy) {
                AddWeightedRow(lumasOf(y + dy), m_kernel[2 + dy], means);
            }
            for (std::int32_t x = m_radius; x < m_width - m_radius; ++x) {
                EnhancePixel(band.image.Pixel(x, y), lumasOf(y)[x], means[x] >> 10);
            }
        }
    }

private:
    std::int32_t Component(const std::uint16_t* rgb, int row) const {
        return (m_forward[3 * row] * rgb[0] + m_forward[3 * row + 1] * rgb[1] +
                m_forward[3 * row + 2] * rgb[2]) >>
               10;
    }

    void AddWeightedRow(const std::int32_t* lumas, const std::int32_t* weights,
                        std::vector<std::int32_t>& sums) const {
        for (std::int32_t dx = -m_radius; dx <= m_radius; ++dx) {
            for (std::int32_t x = m_radius; x < m_width - m_radius; ++x) {
                sums[x] += weights[2 + dx] * lumas[x + dx];
            }
        }
    }

    void EnhancePixel(std::uint16_t* pixel, std::int32_t luma, std::int32_t mean) const {
        // Only darkens. A luminance of 2000 under a mean of 3000 with an amount of 0.5 gives a
        // push of -500 and ends at 1500.
        if (luma < mean) {
            // The effect fades out in the deepest shadows.
            const std::int32_t push = (luma - mean) * m_amount;
            // Up to a mean of 1023 the push is scaled by mean / 1024: at a mean of 512 a push of
            // -50 becomes -25.
            luma += mean > 1023 ? push >> 10 : push * mean >> 20;
        }
        // Both components must be read before the loop below overwrites the pixel.
        const std::int32_t first = Component(pixel, 1);
        const std::int32_t second = Component(pixel, 2);
        for (int c = 0; c < 3; ++c) {
            pixel[c] = luma <= 0 ? 0
                                 : ClampToSample((m_inverse[3 * c] * luma + m_inverse[3 * c + 1] * first +
                                                  m_inverse[3 * c + 2] * second) >>
                                                 10);
        }
    }

    std::int32_t m_width;
    std::int32_t m_radius;
    std::int32_t m_amount;
    FixedMatrix m_forward;
    FixedMatrix m_inverse;
    std::int32_t m_kernel[5][5];
};

}  // namespace

void EnhanceDarkDetail(const RgbImage& region, double sigma, double amount, const CColorMatrix& toLumaChroma,
                       const ProgressStage& progress) {
    const CDarkDetailFilter filter(region.width, sigma, amount, toLumaChroma);
    // The 2 matches the largest radius the constructor allows, as FilterBand reads that many rows
    // beyond a band.
    ForEachBand(region, 2, progress, [&](const ImageBand& band) { filter.FilterBand(band); });
}
