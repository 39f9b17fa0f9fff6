/*
 * Averages source rows and columns into one target row at a time. MakeRow() first blends the
 * covered rows byte by byte into the pixel buffer of m_columns, then has m_columns average that
 * buffer across. Up to three rows are blended in one pass, with AVX-512 where the processor has
 * it; longer groups are added up in m_sums, which is zero again after each call.
 */
#include "platform/window/drawing/pixel_shrink.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include <array>
#include <utility>

#include "common/wide_loop.h"

namespace {

constexpr int kPixelBytes = 4;
constexpr int kWeightSum = CoveredPixels::kWeightSum;
constexpr int kWeightBits = CoveredPixels::kWeightBits;

WIDE_LOOP void AddWeighted(const std::uint8_t* __restrict from, std::uint16_t weight,
                           std::uint16_t* __restrict sums, std::size_t count) {
    // A sum must fit in 16 bits, so the weights of one target row may add up to 257 at most.
    for (std::size_t i = 0; i < count; ++i)
        sums[i] = static_cast<std::uint16_t>(sums[i] + from[i] * weight);
}

// A row is read even when its weight is 0, so all three pointers must be valid for the whole
// length.
struct ThreeRows {
    std::array<const std::uint8_t*, 3> rows;
    std::array<std::uint8_t, 3> weights;
};

HOT_LOOP void AverageBytes(const ThreeRows& from, std::uint8_t* __restrict means, std::size_t start,
                           std::size_t end) {
    const auto [first, second, third] = from.rows;
    const std::uint16_t a = from.weights[0], b = from.weights[1], c = from.weights[2];
    // Half of kWeightSum rounds to the nearest value. Three bytes of 200 give 200 * kWeightSum +
    // kWeightSum / 2, which divides to 200 again, provided that the weights add up to kWeightSum.
    for (std::size_t i = start; i < end; ++i)
        means[i] = static_cast<std::uint8_t>(
            static_cast<std::uint16_t>(first[i] * a + second[i] * b + third[i] * c + kWeightSum / 2) /
            kWeightSum);
}

#if defined(__x86_64__)
// Returns how many bytes are done. The third row is paired with ones, whose weight rounds the mean.
[[gnu::target("avx512bw")]] std::size_t AverageWithAvx512(const ThreeRows& from, std::uint8_t* means,
                                                          std::size_t count) {
    const auto [first, second, third] = from.rows;
    // Puts two weights side by side, as _mm512_maddubs_epi16 needs them: it multiplies them by two
    // bytes interleaved in the same way and adds the two products.
    const auto pair = [](int low, int high) { return static_cast<short>(low | high << 8); };
    const __m512i weights = _mm512_set1_epi16(pair(from.weights[0], from.weights[1]));
    const __m512i lastWeights = _mm512_set1_epi16(pair(from.weights[2], kWeightSum / 2));
    const __m512i ones = _mm512_set1_epi8(1);
    std::size_t i = 0;
    for (; i + sizeof(__m512i) <= count; i += sizeof(__m512i)) {
        const __m512i x = _mm512_loadu_si512(first + i), y = _mm512_loadu_si512(second + i);
        const __m512i z = _mm512_loadu_si512(third + i);
        // Unpacking and packing both work within blocks of 16 bytes, so the bytes come out in
        // their original order.
        const __m512i low =
            _mm512_add_epi16(_mm512_maddubs_epi16(_mm512_unpacklo_epi8(x, y), weights),
                             _mm512_maddubs_epi16(_mm512_unpacklo_epi8(z, ones), lastWeights));
        const __m512i high =
            _mm512_add_epi16(_mm512_maddubs_epi16(_mm512_unpackhi_epi8(x, y), weights),
                             _mm512_maddubs_epi16(_mm512_unpackhi_epi8(z, ones), lastWeights));
        // The shift stands for the division by kWeightSum, so kWeightBits must match it.
        _mm512_storeu_si512(means + i, _mm512_packus_epi16(_mm512_srli_epi16(low, kWeightBits),
                                                           _mm512_srli_epi16(high, kWeightBits)));
    }
    return i;
}
#endif

void AverageThree(const ThreeRows& from, std::span<std::uint8_t> means) {
    std::size_t done = 0;
#if defined(__x86_64__)
    if (__builtin_cpu_supports("avx512bw")) done = AverageWithAvx512(from, means.data(), means.size());
#endif
    // Does what is left: fewer than 64 bytes after AVX-512, or the whole row without it.
    AverageBytes(from, means.data(), done, means.size());
}

WIDE_LOOP void TakeMeans(std::uint16_t* __restrict sums, std::uint8_t* __restrict means, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        means[i] = static_cast<std::uint8_t>((sums[i] + kWeightSum / 2) / kWeightSum);
        sums[i] = 0;
    }
}

}  // namespace

PixelShrinker::PixelShrinker(const std::uint8_t* topRow, std::ptrdiff_t rowStep, int sourceWidth,
                             const CoveredPixels& columns, CoveredPixels rows)
    : m_topRow(topRow + std::ptrdiff_t{columns.GetFirst(0)} * kPixelBytes),
      m_rowStep(rowStep),
      m_rows(std::move(rows)),
      m_columns(columns, sourceWidth) {
    // Done here and not in the initialiser list, because m_sums is initialised before m_columns.
    m_sums.resize(m_columns.GetPixels().size());
}

void PixelShrinker::MakeRow(std::size_t place, std::uint32_t* row) {
    AverageRows(place);
    m_columns.Average(row);
}

void PixelShrinker::AverageRows(std::size_t place) {
    const std::uint8_t* source = m_topRow + m_rows.GetFirst(place) * m_rowStep;
    const std::span<std::uint8_t> means = m_columns.GetPixels();
    const auto weights = m_rows.GetWeights(place);
    if (weights.size() == CoveredPixels::kGroup && weights[3] == 0) {
        // The usual case: nothing is kept in between. A row without weight may lie outside the source.
        const auto rowOf = [&](int tap) { return weights[tap] != 0 ? source + tap * m_rowStep : source; };
        const auto weightOf = [&](int tap) { return static_cast<std::uint8_t>(weights[tap]); };
        return AverageThree({{source, rowOf(1), rowOf(2)}, {weightOf(0), weightOf(1), weightOf(2)}}, means);
    }
    // A row without weight is not read but still stepped over, so that the weights after it meet
    // their own rows.
    for (const std::int8_t weight : weights) {
        if (weight != 0) AddWeighted(source, static_cast<std::uint16_t>(weight), m_sums.data(), means.size());
        source += m_rowStep;
    }
    TakeMeans(m_sums.data(), means.data(), means.size());
}
