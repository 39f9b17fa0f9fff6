// How the black rows, offsets and gains of the pixel correction data are stored: as 16-bit little-endian
// words, or, with any of the header's flags, each as a length of four bits and that many bits of two's
// complement, most significant bit first. A length of 15 stands for 17 bits. With prediction the difference
// from the value two places before is stored.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "engine/calibration/edition/pixel_correction_header.h"

// The last two values of one kind.
class CPredictor {
public:
    std::int32_t Get() const { return m_beforeLast; }
    void Add(std::int32_t value) { m_beforeLast = std::exchange(m_last, value); }

private:
    std::int32_t m_last = 0;
    std::int32_t m_beforeLast = 0;
};

class CValueWriter {
public:
    explicit CValueWriter(std::uint32_t flags) : m_flags(flags) {}

    // Of at most 16 bits.
    void Write(std::int32_t value, CPredictor& predictor) {
        if (m_flags == 0) return Put((value & 0xFF) << 8 | (value >> 8 & 0xFF), 16);
        const std::int32_t coded =
            value - (m_flags & PixelCorrectionHeader::kPredicted ? predictor.Get() : 0);
        predictor.Add(value);
        const std::int32_t bits =
            coded == 0 ? 0 : 1 + std::bit_width(static_cast<std::uint32_t>(coded ^ coded >> 31));
        Put(std::min(bits, 15), 4);
        Put(coded, bits < 15 ? bits : 17);
    }
    // Padded to a multiple of four bytes.
    std::vector<std::uint8_t> Finish() {
        Put(0, (8 - m_bitCount) % 8);
        m_bytes.resize((m_bytes.size() + 3) / 4 * 4);
        return std::move(m_bytes);
    }

private:
    void Put(std::uint32_t value, std::int32_t bits) {
        m_bits = m_bits << bits | (value & ((1u << bits) - 1));
        for (m_bitCount += bits; m_bitCount >= 8; m_bitCount -= 8)
            m_bytes.push_back(static_cast<std::uint8_t>(m_bits >> (m_bitCount - 8)));
    }

    std::uint32_t m_flags;
    std::vector<std::uint8_t> m_bytes;
    std::uint32_t m_bits = 0;
    std::int32_t m_bitCount = 0;
};

// The bytes are not owned.
class CValueReader {
public:
    CValueReader(std::span<const std::uint8_t> bytes, std::uint32_t flags) : m_bytes(bytes), m_flags(flags) {}

    // Whether so many values can be there at all.
    bool CanHold(std::uint64_t count) const { return count * (m_flags == 0 ? 16 : 4) <= 8 * m_bytes.size(); }
    // False once a value has gone past the end.
    bool IsOK() const { return 8 * m_next - m_bitCount <= 8 * m_bytes.size(); }

    std::int16_t Read(CPredictor& predictor) {
        if (m_bitCount < 32) Refill();
        if (m_flags == 0)
            return static_cast<std::int16_t>(std::rotl(static_cast<std::uint16_t>(Take(16)), 8));
        const auto length = static_cast<std::int32_t>(Take(4) & 15);
        const std::int32_t coded = length == 0 ? 0 : Take(length < 15 ? length : 17);
        const auto value = static_cast<std::int16_t>(
            coded + (m_flags & PixelCorrectionHeader::kPredicted ? predictor.Get() : 0));
        predictor.Add(value);
        return value;
    }

private:
    void Refill() {
        for (int i = 0; i < 4; ++i, ++m_next, m_bitCount += 8)
            m_bits |= std::uint64_t{m_next < m_bytes.size() ? m_bytes[m_next] : 0u} << (56 - m_bitCount);
    }
    // With its sign.
    std::int32_t Take(std::int32_t bits) {
        const auto value = static_cast<std::int32_t>(static_cast<std::int64_t>(m_bits) >> (64 - bits));
        m_bits <<= bits;
        m_bitCount -= bits;
        return value;
    }

    std::span<const std::uint8_t> m_bytes;
    std::uint32_t m_flags;
    std::size_t m_next = 0;
    // The next bits are the highest.
    std::uint64_t m_bits = 0;
    std::int32_t m_bitCount = 0;
};
