/*
 * Scales a row of four-byte pixels horizontally: each output pixel is the weighted mean of a run
 * of neighbouring source pixels. ColumnTaps lays out offsets and weights in the order in which the
 * SIMD loops read them, and ColumnMeans picks a loop once, in its constructor. Average needs the
 * covered source pixels in m_pixels, beginning with the first pixel of the first column. It lets
 * the chosen loop do whole fours of columns and AverageOne the rest, so both ways have to round
 * alike.
 */
#include "platform/window/drawing/column_means.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include <algorithm>
#include <array>
#include <cstring>

namespace {

constexpr int kPixelBytes = 4;
constexpr int kGroup = CoveredPixels::kGroup;
constexpr int kColumns = ColumnTaps::kColumns;
constexpr int kWeightSum = CoveredPixels::kWeightSum;
constexpr int kWeightBits = CoveredPixels::kWeightBits;
// The fourth byte of a pixel in memory, as x86 stores the low byte first.
constexpr std::uint32_t kOpaque = 0xFF000000;
// The widest register.
constexpr int kReadBytes = 64;

#if defined(__x86_64__)
inline void StoreOpaque(std::uint32_t* row, __m128i pixels) {
    const __m128i opaque = _mm_set1_epi32(static_cast<int>(kOpaque));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(row), _mm_or_si128(pixels, opaque));
}

#define WITH_BYTE_PERMUTES [[gnu::target("avx512bw,avx512vbmi,avx512vnni")]]

// Repeats each of four values in a quarter of the register.
WITH_BYTE_PERMUTES inline __m512i Spread(__m128i values) {
    const __m512i quarters = _mm512_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3);
    return _mm512_maskz_permutexvar_epi32(0xFFFF, quarters, _mm512_zextsi128_si512(values));
}

// One read has the taps of four columns. A quarter of each register works on a column, and four bytes of it
// on a channel. The masks leave nothing out: without them the compiler takes registers for uninitialised.
template <int kGroups>
WITH_BYTE_PERMUTES void AverageWithAvx512(const ColumnTaps& taps, const std::uint8_t* pixels,
                                          std::uint32_t* row) {
    // Gathers by channel: bytes 0, 4, 8 and 12 are the first channel of four neighbouring pixels.
    // Each 32-bit lane then holds what one sum needs.
    const __m512i byChannel = _mm512_maskz_broadcast_i32x4(
        0xFFFF, _mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15));
    const auto* weights = reinterpret_cast<const __m128i*>(taps.weights.data());
    const auto* distances = reinterpret_cast<const __m128i*>(taps.distances.data());
    const std::uint32_t* const offsets = taps.offsets.data();
    const std::size_t count = taps.offsets.size();
    for (std::size_t column = 0; column + kColumns <= count; column += kColumns) {
        // Reads 64 bytes for four columns at once; Choose takes this loop only when their taps fit
        // in that.
        const __m512i source = _mm512_loadu_si512(pixels + offsets[column]);
        // A column that starts 8 bytes after the first of its four takes bytes 8, 12, 16 and 20
        // for its first channel.
        __m512i places = _mm512_add_epi8(Spread(_mm_loadu_si128(distances++)), byChannel);
        // Starting at half the weight sum makes the shift below round to nearest.
        __m512i sums = _mm512_set1_epi32(kWeightSum / 2);
        for (int group = 0; group < kGroups; ++group) {
            const __m512i values = _mm512_maskz_permutexvar_epi8(~__mmask64{}, places, source);
            // Multiplies unsigned pixel bytes by signed weights and adds four products to each
            // 32-bit sum.
            sums = _mm512_dpbusd_epi32(sums, values, Spread(_mm_loadu_si128(weights++)));
            places = _mm512_add_epi8(places, _mm512_set1_epi8(kGroup * kPixelBytes));
        }
        const __m512i means = _mm512_maskz_srli_epi32(0xFFFF, sums, kWeightBits);
        StoreOpaque(row + column, _mm512_maskz_cvtepi32_epi8(0xFFFF, means));
    }
}

// A half of each register works on two columns.
[[gnu::target("avx2")]] void AverageWithAvx2(const ColumnTaps& taps, const std::uint8_t* pixels,
                                             std::uint32_t* row) {
    // Puts the same channel of two neighbouring pixels side by side, because maddubs multiplies
    // bytes and adds them in pairs.
    const __m256i byChannel =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15));
    // Picks the weights of columns 0 and 2 from the sixteen loaded; oddWeights, four bytes on,
    // those of columns 1 and 3.
    const __m256i evenWeights = _mm256_setr_epi8(0, 1, 0, 1, 0, 1, 0, 1, 2, 3, 2, 3, 2, 3, 2, 3,  //
                                                 8, 9, 8, 9, 8, 9, 8, 9, 10, 11, 10, 11, 10, 11, 10, 11);
    const __m256i oddWeights = _mm256_add_epi8(evenWeights, _mm256_set1_epi8(kGroup));
    const __m256i half = _mm256_set1_epi16(kWeightSum / 2);
    const auto* weights = reinterpret_cast<const __m128i*>(taps.weights.data());
    const auto load = [=](std::uint32_t first, std::uint32_t second) __attribute__((target("avx2"))) {
        return _mm256_shuffle_epi8(_mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(pixels + second),
                                                       reinterpret_cast<const __m128i*>(pixels + first)),
                                   byChannel);
    };
    const std::uint32_t groupBytes = kGroup * kPixelBytes, end = groupBytes * taps.groups;
    const std::uint32_t* offsets = taps.offsets.data();
    const std::size_t count = taps.offsets.size();
    for (std::size_t column = 0; column + kColumns <= count; column += kColumns, offsets += kColumns) {
        __m256i even = _mm256_setzero_si256(), odd = even;
        // Each column is loaded from its own offset, so there is no limit to how far four columns
        // reach. The sums have 16 bits: 255 times the weight sum, plus the half, must fit.
        for (std::uint32_t shift = 0; shift < end; shift += groupBytes) {
            const __m256i four = _mm256_broadcastsi128_si256(_mm_loadu_si128(weights++));
            even = _mm256_add_epi16(even, _mm256_maddubs_epi16(load(offsets[0] + shift, offsets[2] + shift),
                                                               _mm256_shuffle_epi8(four, evenWeights)));
            odd = _mm256_add_epi16(odd, _mm256_maddubs_epi16(load(offsets[1] + shift, offsets[3] + shift),
                                                             _mm256_shuffle_epi8(four, oddWeights)));
        }
        // Each column still has two part sums, one for each pair of pixels in a group. The unpacks
        // line them up to be added, which also brings columns 0 and 1 together in the low half.
        const __m256i sums =
            _mm256_add_epi16(_mm256_unpacklo_epi64(even, odd), _mm256_unpackhi_epi64(even, odd));
        const __m256i wide = _mm256_srli_epi16(_mm256_add_epi16(sums, half), kWeightBits);
        // Packing works within halves and leaves columns 0 and 1 in quarter 0, columns 2 and 3 in
        // quarter 2. The permute puts these two next to each other.
        const __m256i four = _mm256_permute4x64_epi64(_mm256_packus_epi16(wide, wide), 0b1000);
        StoreOpaque(row + column, _mm256_castsi256_si128(four));
    }
}
#endif

}  // namespace

// The weights of four columns lie together, group by group, so the last, incomplete four needs the
// room of a full one. Hence the extra kColumns.
ColumnTaps::ColumnTaps(const CoveredPixels& columns)
    : groups(columns.GetGroups()), weights((columns.GetCount() + kColumns) * groups * kGroup) {
    offsets.reserve(columns.GetCount());
    distances.reserve(columns.GetCount());
    for (std::size_t column = 0; column < columns.GetCount(); ++column) {
        offsets.push_back(kPixelBytes * (columns.GetFirst(column) - columns.GetFirst(0)));
        // The distance from the first column of the same four, repeated in each byte: 8 becomes
        // 0x08080808. Only the AVX-512 loop reads it, where it stays below 64.
        distances.push_back((offsets[column] - offsets[column / kColumns * kColumns]) * 0x01010101);
        for (int group = 0; group < groups; ++group)
            std::memcpy(&weights[FindWeights(column, group)], &columns.GetWeights(column)[group * kGroup],
                        kGroup);
    }
}

ColumnMeans::Simd ColumnMeans::GetSimd() {
#if defined(__x86_64__)
    // The byte permute needs VBMI and the dot product VNNI; a processor with just one of them
    // falls back to AVX2.
    if (__builtin_cpu_supports("avx512vbmi") && __builtin_cpu_supports("avx512vnni")) return Simd::Avx512;
    if (__builtin_cpu_supports("avx2")) return Simd::Avx2;
#endif
    return Simd::None;
}

// Null means that AverageOne does every column.
ColumnMeans::AverageFours ColumnMeans::Choose(const CoveredPixels& columns, Simd simd) {
#if defined(__x86_64__)
    if (simd == Simd::Avx512 && columns.GetReach(kColumns) * kPixelBytes <= kReadBytes)
        return columns.GetGroups() == 1 ? AverageWithAvx512<1> : AverageWithAvx512<2>;
    if (simd != Simd::None) return AverageWithAvx2;
#endif
    return nullptr;
}

ColumnMeans::ColumnMeans(const CoveredPixels& columns, int sourceWidth, Simd simd)
    : m_taps(columns), m_averageFours(Choose(columns, simd)) {
    // Needs at least one column. With taps from pixel 10 to 98 and a source 96 wide, 86 pixels or
    // 344 bytes are covered.
    const int end = columns.GetFirst(columns.GetCount() - 1) + columns.GetGroups() * kGroup;
    m_covered = std::size_t{kPixelBytes} * (std::min(end, sourceWidth) - columns.GetFirst(0));
    // The last column's taps may end beyond what is covered, and registers read further still.
    m_pixels.resize(m_covered + std::size_t{kReadBytes} * columns.GetGroups());
}

void ColumnMeans::Average(std::uint32_t* row) const {
    std::size_t column = 0;
    if (m_averageFours) {
        m_averageFours(m_taps, m_pixels.data(), row);
        // Of 10 columns the loop has done 8, and two remain.
        column = m_taps.offsets.size() / kColumns * kColumns;
    }
    for (; column < m_taps.offsets.size(); ++column)
        row[column] = AverageOne(column);
}

std::uint32_t ColumnMeans::AverageOne(std::size_t column) const {
    std::array<int, kPixelBytes> sums;
    sums.fill(kWeightSum / 2);
    // A column's pixels follow one another, but its weights don't: between its groups lie those of
    // the other columns of the four. So the weights are looked up anew for each group.
    const std::uint8_t* from = &m_pixels[m_taps.offsets[column]];
    for (int group = 0; group < m_taps.groups; ++group) {
        const std::int8_t* const weights = &m_taps.weights[m_taps.FindWeights(column, group)];
        for (int tap = 0; tap < kGroup; ++tap) {
            for (int& sum : sums)
                sum += weights[tap] * *from++;
        }
    }
    std::array<std::uint8_t, kPixelBytes> pixel;
    // For sums that aren't negative, this division gives the same as the shift by kWeightBits in
    // the SIMD loops.
    std::ranges::transform(sums, pixel.begin(), [](int sum) { return sum / kWeightSum; });
    std::uint32_t packed;
    std::memcpy(&packed, pixel.data(), sizeof packed);
    return packed | kOpaque;
}
