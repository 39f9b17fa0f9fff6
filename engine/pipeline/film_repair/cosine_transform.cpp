/*
 * Turns a block of samples into cosine coefficients and back. Init fills the table of cosines that
 * both directions share, so it has to run, as the constructor does, before either of them. Each
 * direction keeps the result of its first pass in a local array, which leaves the object
 * unchanged.
 */
#include "engine/pipeline/film_repair/cosine_transform.h"

#include <algorithm>
#include <cmath>
#include <numbers>

void CCosineTransform::Init(std::int32_t size) {
    // The arrays are fixed at 8 x 8, so a larger size is cut to that.
    m_size = std::min(size, kLargestSize);
    for (std::int32_t i = 0; i < m_size; ++i) {
        for (std::int32_t j = 0; j < m_size; ++j) {
            m_cosines[i][j] = std::cos((2 * i + 1) * j * std::numbers::pi / (2 * m_size));
        }
    }
}

// Both directions go over the rows first and then over the columns, which takes far fewer steps than summing
// a whole block for each result.
void CCosineTransform::Forward(std::int32_t columnStep, const std::uint16_t* samples, double* coefficients,
                               std::int32_t rowStep) const {
    std::array<std::array<double, kLargestSize>, kLargestSize> rows{};
    for (std::int32_t y = 0; y < m_size; ++y) {
        for (std::int32_t u = 0; u < m_size; ++u) {
            for (std::int32_t x = 0; x < m_size; ++x) {
                rows[y][u] += samples[x * columnStep + y * rowStep] * m_cosines[x][u];
            }
        }
    }
    for (std::int32_t v = 0; v < m_size; ++v) {
        for (std::int32_t u = 0; u < m_size; ++u) {
            double sum = 0;
            for (std::int32_t y = 0; y < m_size; ++y) {
                sum += rows[y][u] * m_cosines[y][v];
            }
            // For 64 samples of 100 the sum is 6400 and both scales together are 0.5, so the first
            // coefficient is 800. Inverse turns it back into 0.25 * 0.5 * 800 = 100.
            coefficients[u + v * m_size] = 0.25 * Scale(u) * Scale(v) * sum;
        }
    }
}

// The two steps stand in the opposite order to Forward, and the compiler won't notice a swap.
void CCosineTransform::Inverse(std::int32_t rowStep, std::int16_t* samples, std::int32_t columnStep,
                               const double* coefficients) const {
    std::array<std::array<double, kLargestSize>, kLargestSize> rows{};
    for (std::int32_t v = 0; v < m_size; ++v) {
        for (std::int32_t x = 0; x < m_size; ++x) {
            for (std::int32_t u = 0; u < m_size; ++u) {
                rows[v][x] += Scale(u) * coefficients[u + v * m_size] * m_cosines[x][u];
            }
        }
    }
    for (std::int32_t y = 0; y < m_size; ++y) {
        for (std::int32_t x = 0; x < m_size; ++x) {
            double sum = 0;
            for (std::int32_t v = 0; v < m_size; ++v) {
                sum += Scale(v) * rows[v][x] * m_cosines[y][v];
            }
            // Going through 32 bits keeps the bits of large samples: 40000 is stored as -25536,
            // which reads as 40000 again when taken as unsigned.
            samples[x * columnStep + y * rowStep] =
                static_cast<std::int16_t>(static_cast<std::int32_t>(0.25 * sum + 0.5));
        }
    }
}
