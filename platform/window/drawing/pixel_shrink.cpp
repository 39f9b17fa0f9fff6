#include "platform/window/drawing/pixel_shrink.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "common/wide_loop.h"

namespace {

constexpr int kPixelBytes = 4;
constexpr int kGroup = CoveredPixels::kGroup;
constexpr int kWeightSum = CoveredPixels::kWeightSum;

WIDE_LOOP void AddWeighted(const std::uint8_t* __restrict from, std::uint16_t weight,
                           std::uint16_t* __restrict sums, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i)
        sums[i] = static_cast<std::uint16_t>(sums[i] + from[i] * weight);
}

// The usual case: nothing is kept in between.
WIDE_LOOP void AverageThree(const std::uint8_t* __restrict first, const std::uint8_t* __restrict second,
                            const std::uint8_t* __restrict third, std::array<std::uint16_t, 3> weights,
                            std::uint8_t* __restrict means, std::size_t count) {
    const std::uint16_t a = weights[0], b = weights[1], c = weights[2];
    for (std::size_t i = 0; i < count; ++i)
        means[i] = static_cast<std::uint8_t>(
            static_cast<std::uint16_t>(first[i] * a + second[i] * b + third[i] * c + kWeightSum / 2) /
            kWeightSum);
}

WIDE_LOOP void TakeMeans(std::uint16_t* __restrict sums, std::uint8_t* __restrict means, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        means[i] = static_cast<std::uint8_t>((sums[i] + kWeightSum / 2) / kWeightSum);
        sums[i] = 0;
    }
}

}  // namespace

CoveredPixels::CoveredPixels(int fromStart, int from, int to, int first, std::span<const int> nearest,
                             int sourceLength)
    // An area of a whole number of pixels may lie across one more.
    : m_groups(from > to ? (from / to + 2 + kGroup - 1) / kGroup : 1) {
    m_firsts.reserve(nearest.size());
    m_weights.resize(nearest.size() * m_groups * kGroup);
    for (std::size_t place = 0; place < nearest.size(); ++place) {
        if (from > to) {
            AddArea((std::int64_t{first} + static_cast<std::int64_t>(place)) * from, fromStart, from, to,
                    sourceLength);
        } else {
            m_weights[place * kGroup] = kWeightSum;
            m_firsts.push_back(nearest[place]);
        }
    }
}

// `start` counts fractions of a source pixel, 1 / to, and `from` of them are covered. What lies outside the
// source looks like its edge.
void CoveredPixels::AddArea(std::int64_t start, int fromStart, int from, int to, int sourceLength) {
    const int taps = static_cast<int>(m_groups) * kGroup;
    const int firstCovered = static_cast<int>(start / to);
    const int first = std::clamp(fromStart + firstCovered, 0, sourceLength - 1);
    std::int8_t* const weights = &m_weights[m_firsts.size() * taps];
    std::int64_t weighted = 0;
    for (int tap = 0; tap < taps; ++tap) {
        const std::int64_t covered =
            std::clamp<std::int64_t>(std::int64_t{firstCovered + tap + 1} * to - start, 0, from);
        const std::int64_t sum = (covered * kWeightSum + from / 2) / from;
        const int source = std::clamp(fromStart + firstCovered + tap, 0, sourceLength - 1);
        weights[source - first] += static_cast<std::int8_t>(sum - std::exchange(weighted, sum));
    }
    m_firsts.push_back(first);
}

PixelShrinker::PixelShrinker(const std::uint8_t* topRow, std::ptrdiff_t rowStep, int sourceWidth,
                             CoveredPixels columns, CoveredPixels rows)
    : m_topRow(topRow), m_rowStep(rowStep), m_columns(std::move(columns)), m_rows(std::move(rows)) {
    const int taps = m_columns.GetGroups() * kGroup;
    const int end = m_columns.GetFirst(m_columns.GetCount() - 1) + taps;
    m_sums.resize(std::size_t{kPixelBytes} * (std::min(end, sourceWidth) - m_columns.GetFirst(0)));
    m_means.resize(m_sums.size() + std::size_t{kPixelBytes} * taps);
    for (std::size_t column = 0; column < m_columns.GetCount(); ++column)
        m_offsets.push_back(kPixelBytes * (m_columns.GetFirst(column) - m_columns.GetFirst(0)));
    for (std::size_t column = 0; column + 4 <= m_columns.GetCount(); column += 4) {
        for (int tap = 0; tap < taps; tap += kGroup) {
            for (const int place : {0, 2, 1, 3})
                AddChannelWeights(m_columns.GetWeights(column + place).subspan(tap, kGroup));
        }
    }
}

void PixelShrinker::AddChannelWeights(std::span<const std::int8_t> weights) {
    for (const int tap : {0, 2}) {
        for (int channel = 0; channel < kPixelBytes; ++channel)
            m_channelWeights.insert(m_channelWeights.end(), {weights[tap], weights[tap + 1]});
    }
}

void PixelShrinker::MakeRow(std::size_t place, std::uint32_t* row) {
    AverageRows(place);
    std::size_t column = 0;
#if defined(__x86_64__)
    if (__builtin_cpu_supports("avx2")) column = AverageWithAvx2(row);
#endif
    for (; column < m_columns.GetCount(); ++column)
        row[column] = AverageColumns(column);
}

void PixelShrinker::AverageRows(std::size_t place) {
    const std::uint8_t* source =
        m_topRow + m_rows.GetFirst(place) * m_rowStep + std::ptrdiff_t{m_columns.GetFirst(0)} * kPixelBytes;
    const auto weights = m_rows.GetWeights(place);
    if (weights.size() == kGroup && weights[3] == 0) {
        // A row without weight may lie outside the source.
        const auto rowOf = [&](int tap) { return weights[tap] != 0 ? source + tap * m_rowStep : source; };
        const auto weightOf = [&](int tap) { return static_cast<std::uint16_t>(weights[tap]); };
        return AverageThree(source, rowOf(1), rowOf(2), {weightOf(0), weightOf(1), weightOf(2)},
                            m_means.data(), m_sums.size());
    }
    for (const std::int8_t weight : weights) {
        if (weight != 0)
            AddWeighted(source, static_cast<std::uint16_t>(weight), m_sums.data(), m_sums.size());
        source += m_rowStep;
    }
    TakeMeans(m_sums.data(), m_means.data(), m_sums.size());
}

std::uint32_t PixelShrinker::AverageColumns(std::size_t column) const {
    std::array<int, kPixelBytes> sums;
    sums.fill(kWeightSum / 2);
    const std::uint8_t* from = &m_means[m_offsets[column]];
    for (const std::int8_t weight : m_columns.GetWeights(column)) {
        for (int& sum : sums)
            sum += weight * *from++;
    }
    std::array<std::uint8_t, kPixelBytes> pixel;
    std::ranges::transform(sums, pixel.begin(), [](int sum) { return sum / kWeightSum; });
    std::uint32_t packed;
    std::memcpy(&packed, pixel.data(), sizeof packed);
    return packed;
}

#if defined(__x86_64__)
// Four pixels at a time; returns how many are done. A half of each register works on the first two.
[[gnu::target("avx2")]] std::size_t PixelShrinker::AverageWithAvx2(std::uint32_t* row) const {
    const __m256i byChannel =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15));
    const __m256i half = _mm256_set1_epi16(kWeightSum / 2);
    const std::size_t groups = m_columns.GetGroups();
    const auto* weights = reinterpret_cast<const __m256i*>(m_channelWeights.data());
    const std::uint8_t* const means = m_means.data();
    const auto load = [=](std::uint32_t first, std::uint32_t second) __attribute__((target("avx2"))) {
        return _mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(means + second),
                                   reinterpret_cast<const __m128i*>(means + first));
    };
    std::size_t column = 0;
    for (; column + 4 <= m_columns.GetCount(); column += 4) {
        const std::uint32_t* const offsets = &m_offsets[column];
        __m256i even = _mm256_setzero_si256(), odd = even;
        for (std::uint32_t shift = 0; shift < 16 * groups; shift += 16, weights += 2) {
            const __m256i evenPixels = load(offsets[0] + shift, offsets[2] + shift);
            const __m256i oddPixels = load(offsets[1] + shift, offsets[3] + shift);
            even = _mm256_add_epi16(even, _mm256_maddubs_epi16(_mm256_shuffle_epi8(evenPixels, byChannel),
                                                               _mm256_loadu_si256(weights)));
            odd = _mm256_add_epi16(odd, _mm256_maddubs_epi16(_mm256_shuffle_epi8(oddPixels, byChannel),
                                                             _mm256_loadu_si256(weights + 1)));
        }
        const __m256i sums =
            _mm256_add_epi16(_mm256_unpacklo_epi64(even, odd), _mm256_unpackhi_epi64(even, odd));
        const __m256i wide = _mm256_srli_epi16(_mm256_add_epi16(sums, half), 6);
        const __m256i pixels = _mm256_permute4x64_epi64(_mm256_packus_epi16(wide, wide), 0b1000);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(row + column), _mm256_castsi256_si128(pixels));
    }
    return column;
}
#endif
