#include "Win/Cross/Source/imaging/weighted_means.h"

#if defined(__x86_64__)

#include <immintrin.h>

#include <algorithm>

namespace {

// The SIMD instruction for products adds those of two neighbouring samples. So two lines are interleaved,
// and each pair of them has a pair of weights. Lines at the same distance from the middle have the same
// weight and are added first. The middle one's weight may have 16 bits, one more than the instruction takes:
// that line stands there twice, with half the weight each.
template <std::int32_t radius>
struct WeightPairs {
    static constexpr std::int32_t kLines = radius + 2;
    static constexpr std::int32_t kCount = (kLines + 1) / 2;

    explicit WeightPairs(const SharpeningKernels::Taps& taps) {
        std::copy_n(taps.weights.begin(), radius, weights);
        weights[radius] = taps.weights[radius] / 2;
        weights[radius + 1] = taps.weights[radius] - weights[radius];
    }
    std::int32_t GetPair(std::int32_t pair) const { return weights[2 * pair] | weights[2 * pair + 1] << 16; }

    std::int32_t weights[2 * kCount] = {};
};

// The scalar form, for what is left at the end of a line.
void AverageRest(const std::uint16_t* const* lines, const SharpeningKernels::Taps& taps, std::int32_t first,
                 std::int32_t count, std::uint16_t* output) {
    for (std::int32_t i = first; i < count; ++i) {
        std::int32_t sum = 0;
        for (std::size_t tap = 0; tap < taps.weights.size(); ++tap) {
            sum += lines[tap][i] * taps.weights[tap];
        }
        output[i] = static_cast<std::uint16_t>(sum / taps.total);
    }
}

namespace sse2 {

using Samples = __m128i;
using Reals = __m128;
Samples Load(const std::uint16_t* samples) {
    return _mm_loadu_si128(reinterpret_cast<const Samples*>(samples));
}
void Store(std::uint16_t* output, Samples samples) {
    _mm_storeu_si128(reinterpret_cast<Samples*>(output), samples);
}
Samples Repeat(std::int32_t value) {
    return _mm_set1_epi32(value);
}
Reals Repeat(float value) {
    return _mm_set1_ps(value);
}
Samples AddSamples(Samples a, Samples b) {
    return _mm_add_epi16(a, b);
}
Samples AddSums(Samples a, Samples b) {
    return _mm_add_epi32(a, b);
}
Samples MultiplyLow(Samples a, Samples b, Samples weights) {
    return _mm_madd_epi16(_mm_unpacklo_epi16(a, b), weights);
}
Samples MultiplyHigh(Samples a, Samples b, Samples weights) {
    return _mm_madd_epi16(_mm_unpackhi_epi16(a, b), weights);
}
Samples Scale(Samples sums, Reals factor) {
    return _mm_cvttps_epi32(_mm_mul_ps(_mm_cvtepi32_ps(sums), factor));
}
Samples Pack(Samples low, Samples high) {
    return _mm_packs_epi32(low, high);
}

#include "Win/Cross/Source/imaging/weighted_means_kernel.inc"

}  // namespace sse2

#pragma GCC push_options
#pragma GCC target("avx2")

namespace avx2 {

using Samples = __m256i;
using Reals = __m256;
Samples Load(const std::uint16_t* samples) {
    return _mm256_loadu_si256(reinterpret_cast<const Samples*>(samples));
}
void Store(std::uint16_t* output, Samples samples) {
    _mm256_storeu_si256(reinterpret_cast<Samples*>(output), samples);
}
Samples Repeat(std::int32_t value) {
    return _mm256_set1_epi32(value);
}
Reals Repeat(float value) {
    return _mm256_set1_ps(value);
}
Samples AddSamples(Samples a, Samples b) {
    return _mm256_add_epi16(a, b);
}
Samples AddSums(Samples a, Samples b) {
    return _mm256_add_epi32(a, b);
}
Samples MultiplyLow(Samples a, Samples b, Samples weights) {
    return _mm256_madd_epi16(_mm256_unpacklo_epi16(a, b), weights);
}
Samples MultiplyHigh(Samples a, Samples b, Samples weights) {
    return _mm256_madd_epi16(_mm256_unpackhi_epi16(a, b), weights);
}
Samples Scale(Samples sums, Reals factor) {
    return _mm256_cvttps_epi32(_mm256_mul_ps(_mm256_cvtepi32_ps(sums), factor));
}
Samples Pack(Samples low, Samples high) {
    return _mm256_packs_epi32(low, high);
}

#include "Win/Cross/Source/imaging/weighted_means_kernel.inc"

}  // namespace avx2

#pragma GCC pop_options

}  // namespace

bool HasWideVectors() {
    return __builtin_cpu_supports("avx2");
}

WeightedMeans GetWeightedMeans(bool wide) {
    return wide ? avx2::AverageLines : sse2::AverageLines;
}

#else

bool HasWideVectors() {
    return false;
}

WeightedMeans GetWeightedMeans(bool) {
    return nullptr;
}

#endif
