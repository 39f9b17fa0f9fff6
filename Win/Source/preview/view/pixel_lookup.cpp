/*
 * Replaces the blue, green and red bytes of each pixel by their entries in three 256-entry tables
 * and clears the fourth byte. PixelLookup::Apply first offers the pixels to a vector path, which
 * does whole blocks of 64 bytes where the processor can, and a scalar loop goes on from the byte
 * count that it returns.
 */
#include "Win/Source/preview/view/pixel_lookup.h"

#include <cstring>

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace {

#ifdef __x86_64__
#define WITH_BYTE_PERMUTES __attribute__((target("avx512bw,avx512vbmi")))

// One permute looks up 64 bytes in half a table; each byte's top bit chooses the half.
WITH_BYTE_PERMUTES inline __m512i LookUp(__m512i bytes, const LevelTable& table) {
    const std::uint8_t* entries = table.data();
    // The permute reads only the low seven bits of an index. Byte 200 has 72 there, which is entry
    // 8 of the upper register, so `high` yields entry 192 + 8 = 200.
    const __m512i low =
        _mm512_permutex2var_epi8(_mm512_loadu_si512(entries), bytes, _mm512_loadu_si512(entries + 64));
    const __m512i high =
        _mm512_permutex2var_epi8(_mm512_loadu_si512(entries + 128), bytes, _mm512_loadu_si512(entries + 192));
    return _mm512_mask_blend_epi8(_mm512_movepi8_mask(bytes), low, high);
}

// The tables are a copy, so that they stay in registers.
WITH_BYTE_PERMUTES std::size_t ApplyWithPermutes(const LevelTables tables, std::span<const std::uint8_t> from,
                                                 std::uint8_t* to) {
    // One bit for each byte, set for the first of every four. The zeroing move clears the other
    // three, and no later move fills the fourth.
    constexpr __mmask64 blueBytes = 0x1111111111111111;
    std::size_t place = 0;
    // A rest under 64 bytes is left to the caller: of 100 bytes this does 64, and the scalar loop
    // does the other 9 pixels.
    for (; place + sizeof(__m512i) <= from.size(); place += sizeof(__m512i)) {
        const __m512i bytes = _mm512_loadu_si512(&from[place]);
        __m512i result = _mm512_maskz_mov_epi8(blueBytes, LookUp(bytes, tables.blue));
        result = _mm512_mask_mov_epi8(result, blueBytes << 1, LookUp(bytes, tables.green));
        result = _mm512_mask_mov_epi8(result, blueBytes << 2, LookUp(bytes, tables.red));
        _mm512_storeu_si512(to + place, result);
    }
    return place;
}
#endif

// Returns how many bytes it has done: none on a processor without the instructions.
std::size_t ApplyWithSimd(const LevelTables& tables, std::span<const std::uint8_t> from, std::uint8_t* to) {
#ifdef __x86_64__
    if (__builtin_cpu_supports("avx512vbmi")) return ApplyWithPermutes(tables, from, to);
#endif
    return 0;
}

}  // namespace

PixelLookup::PixelLookup(const LevelTables& tables) : m_tables(tables) {
    for (std::size_t level = 0; level < tables.red.size(); ++level) {
        m_shifted[0][level] = tables.blue[level];
        m_shifted[1][level] = std::uint32_t{tables.green[level]} << 8;
        m_shifted[2][level] = std::uint32_t{tables.red[level]} << 16;
    }
}

// The size of `from` must be a multiple of four, since the loop reads and writes whole pixels.
void PixelLookup::Apply(std::span<const std::uint8_t> from, std::uint8_t* to) const {
    std::uint32_t pixel;
    const std::size_t done = ApplyWithSimd(m_tables, from, to);
#pragma GCC unroll 4
    for (std::size_t place = done; place < from.size(); place += sizeof pixel) {
        std::memcpy(&pixel, &from[place], sizeof pixel);
        pixel =
            m_shifted[0][pixel & 0xFF] | m_shifted[1][pixel >> 8 & 0xFF] | m_shifted[2][pixel >> 16 & 0xFF];
        std::memcpy(to + place, &pixel, sizeof pixel);
    }
}
