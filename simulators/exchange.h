// One command as a simulated device sees it, with the means to answer or refuse it; and the simulators' own
// byte packing.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "common/scsi_device.h"

using Bytes = std::vector<std::uint8_t>;

// (sense key << 8) | additional sense code
constexpr std::uint16_t kSenseHardwareError = 0x0400;
constexpr std::uint16_t kSenseInvalidOpcode = 0x0520;
constexpr std::uint16_t kSenseInvalidField = 0x0524;
constexpr std::uint16_t kSenseInvalidParameter = 0x0526;
constexpr std::uint16_t kSenseWrongSequence = 0x052C;

struct Refusal {
    std::uint16_t sense;
};

// Ends the command with a check condition.
[[noreturn]] inline void Refuse(std::uint16_t sense) {
    throw Refusal{sense};
}

inline void Require(bool condition, std::uint16_t sense = kSenseInvalidField) {
    if (!condition) Refuse(sense);
}

// Fields of up to four bytes. One that lies outside its block refuses the command.
inline std::uint32_t GetBigEndian(std::span<const std::uint8_t> bytes, std::size_t offset, std::size_t size) {
    Require(offset + size <= bytes.size(), kSenseInvalidParameter);
    std::uint32_t value = 0;
    for (const std::uint8_t byte : bytes.subspan(offset, size))
        value = value << 8 | byte;
    return value;
}

inline std::uint32_t GetLittleEndian(std::span<const std::uint8_t> bytes, std::size_t offset,
                                     std::size_t size) {
    return __builtin_bswap32(GetBigEndian(bytes, offset, size)) >> (32 - 8 * size);
}

inline void PutLittleEndian(std::span<std::uint8_t> bytes, std::size_t offset, std::size_t size,
                            std::int64_t value) {
    Require(offset + size <= bytes.size(), kSenseInvalidParameter);
    for (std::uint8_t& byte : bytes.subspan(offset, size)) {
        byte = static_cast<std::uint8_t>(value);
        value >>= 8;
    }
}

inline void PutBigEndian(std::span<std::uint8_t> bytes, std::size_t offset, std::size_t size,
                         std::int64_t value) {
    PutLittleEndian(bytes, offset, size, value);
    std::ranges::reverse(bytes.subspan(offset, size));
}

class Exchange {
public:
    explicit Exchange(const ScsiCommand& command) : m_command(command) {}

    std::uint8_t GetOpcode() const { return m_command.cdb[0]; }
    // A byte of the CDB, and a big-endian field of it.
    std::uint8_t operator[](std::size_t index) const { return m_command.cdb[index]; }
    std::uint32_t GetField(std::size_t offset, std::size_t size) const {
        return GetBigEndian(m_command.cdb, offset, size);
    }
    // The size of the host's buffer.
    std::size_t GetLength() const { return m_command.data.size(); }
    std::uint64_t GetMilliseconds() const { return m_command.now; }

    // These refuse the command unless the host transfers exactly `length` bytes, in that direction.
    void ExpectNoData() const { Require(GetLength() == 0); }
    std::span<const std::uint8_t> Receive(std::size_t length) { return Transfer(ScsiDirection::Out, length); }
    // For large answers, which are written straight into the host's buffer.
    std::span<std::uint8_t> BeginSend(std::size_t length) { return Transfer(ScsiDirection::In, length); }
    // As much of the answer as fits; a shorter one leaves a residue.
    void Send(std::span<const std::uint8_t> answer, std::size_t length) {
        const std::span<std::uint8_t> buffer = BeginSend(length);
        m_result.transferred = std::min(answer.size(), length);
        std::copy_n(answer.begin(), m_result.transferred, buffer.begin());
    }

    // For data that mean nothing, whichever way they go.
    void AcceptEitherWay() { m_result.transferred = GetLength(); }

    // The host sees the command complete only after this time.
    void TakeTime(std::uint32_t milliseconds) { m_result.duration = milliseconds; }
    const ScsiResult& GetResult() const { return m_result; }

private:
    std::span<std::uint8_t> Transfer(ScsiDirection direction, std::size_t length) {
        Require(GetLength() == length && (length == 0 || m_command.direction == direction));
        m_result.transferred = length;
        return m_command.data;
    }

    const ScsiCommand& m_command;
    ScsiResult m_result;
};
