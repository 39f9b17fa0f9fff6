// The numbered commands of the oldest backs.
#include <algorithm>

#include "common/clock.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

struct OldCommandBytes {
    std::uint8_t opcode;
    std::uint8_t commandClass;
    std::uint8_t code;
};

// Bytes 0, 1 and 5 of the CDB, by command number. There is no command 60.
constexpr OldCommandBytes kOldCommands[] = {
    {0x08, 0x82, 0x00},  // 0
    {0x0A, 0x00, 0x00},  // 1
    {0x08, 0x01, 0x00},  // 2
    {0x08, 0x01, 0x01},  // 3
    {0x08, 0x82, 0x01},  // 4
    {0x08, 0xE6, 0x80},  // 5
    {0x08, 0x82, 0x8F},  // 6
    {0x08, 0x82, 0x02},  // 7
    {0x08, 0xE6, 0x94},  // 8
    {0x08, 0xE6, 0x8C},  // 9
    {0x08, 0xE6, 0x8D},  // 10
    {0x0A, 0xE6, 0x17},  // 11
    {0x0A, 0xE6, 0xA9},  // 12
    {0x08, 0xE6, 0x16},  // 13
    {0x0A, 0xE6, 0x14},  // 14
    {0x0A, 0xE6, 0x15},  // 15
    {0x0A, 0xE6, 0x02},  // 16
    {0x0A, 0xE6, 0x11},  // 17
    {0x0A, 0xE6, 0x8E},  // 18
    {0x0A, 0xE6, 0x13},  // 19
    {0x08, 0xE6, 0x76},  // 20
    {0x08, 0xE6, 0x90},  // 21
    {0x08, 0xE6, 0x91},  // 22
    {0x08, 0xE6, 0x92},  // 23
    {0x08, 0xE6, 0x93},  // 24
    {0x0A, 0xE6, 0xA2},  // 25
    {0x0A, 0xE6, 0xA1},  // 26
    {0x08, 0x82, 0x1C},  // 27
    {0x08, 0x82, 0x1D},  // 28
    {0x0A, 0x82, 0x1A},  // 29
    {0x0A, 0x82, 0x1B},  // 30
    {0x0A, 0x82, 0xA0},  // 31
    {0x0A, 0x82, 0xA3},  // 32
    {0x0A, 0x82, 0x05},  // 33
    {0x0A, 0x82, 0xC8},  // 34
    {0x0A, 0xE6, 0xA5},  // 35
    {0x0A, 0xE6, 0xA7},  // 36
    {0x08, 0xE6, 0xA6},  // 37
    {0x08, 0xE6, 0xA8},  // 38
    {0x08, 0xE6, 0xAB},  // 39
    {0x0A, 0xE6, 0xAA},  // 40
    {0x0A, 0xE6, 0xAC},  // 41
    {0x0A, 0xE6, 0xAD},  // 42
    {0x08, 0x82, 0xAE},  // 43
    {0x0A, 0xE6, 0x1A},  // 44
    {0x0A, 0xE6, 0x2D},  // 45
    {0x0A, 0xE6, 0xC9},  // 46
    {0x08, 0x82, 0xCA},  // 47
    {0x08, 0xE6, 0xCB},  // 48
    {0x0A, 0xE6, 0xD2},  // 49
    {0x0A, 0xE6, 0xD3},  // 50
    {0x0A, 0xE6, 0xD4},  // 51
    {0x0A, 0xE6, 0xD5},  // 52
    {0x0A, 0xE6, 0xD6},  // 53
    {0x0A, 0xE6, 0xD7},  // 54
    {0x0A, 0xE6, 0xD8},  // 55
    {0x0A, 0xE6, 0xDC},  // 56
    {0x0A, 0xE6, 0xDD},  // 57
    {0x0A, 0xE6, 0x51},  // 58
    {0x0A, 0xE6, 0x50},  // 59
    {0x00, 0x00, 0x00},  // 60
    {0x08, 0xE6, 0x53},  // 61
    {0x08, 0xE6, 0x54},  // 62
    {0x0A, 0xE6, 0x58},  // 63
    {0x08, 0xE6, 0x5A},  // 64
    {0x0A, 0xE6, 0x59},  // 65
};

constexpr std::uint32_t kCommandGap = 17;
constexpr int kMaxAttempts = 10;

bool IsWorthRetrying(ScsiStatus status) {
    return status == ScsiStatus{0xE10A} || status == ScsiStatus{0xE132};
}

Cdb MakeOldCdb(std::int32_t command, std::uint32_t lengthField) {
    const OldCommandBytes& bytes = kOldCommands[command];
    return {bytes.opcode,           bytes.commandClass,     ByteOf(lengthField, 2),
            ByteOf(lengthField, 1), ByteOf(lengthField, 0), bytes.code};
}

}  // namespace

BackResult CCameraBackProtocol::SendNumberedCommand(std::int32_t command, std::span<std::uint8_t> data,
                                                    bool async, bool resend) {
    const auto byteAt = [&](std::size_t i) { return i < data.size() ? data[i] : std::uint8_t{0}; };
    m_trace.Add(static_cast<std::uint8_t>(command), byteAt(0), byteAt(1), byteAt(2));
    // A command that was never taken has failed.
    if (m_pending) AbandonCommand(BackResult::kFailed);
    const bool exists =
        command >= 0 && command < std::ssize(kOldCommands) && kOldCommands[command].opcode != 0;
    if (!IsConnected() || !exists) {
        m_lastStatus = ScsiStatus{0xFFFF};
        return IsConnected() ? BackResult::kNotInFirmware : BackResult::kUnavailable;
    }
    if (command == kOldBootWriteData && !Is(BackType::kOldBoot)) return BackResult::kOutOfRange;
    return SendOldCdb(MakeOldCdb(command, static_cast<std::uint32_t>(data.size())), data, async, resend);
}

BackResult CCameraBackProtocol::SendOldBytes(std::int32_t command,
                                             std::initializer_list<std::uint8_t> bytes) {
    std::vector<std::uint8_t> data(bytes);
    return SendNumberedCommand(command, data);
}

BackResult CCameraBackProtocol::SendOldCdb(const Cdb& cdb, std::span<std::uint8_t> data, bool async,
                                           bool resend) {
    BackResult result = BackResult::kFailed;
    for (int attempt = 0; attempt < kMaxAttempts; ++attempt) {
        while (!HasFirmware(5013, 5026) && !m_commandPacing.IsDue(kCommandGap))
            Sleep(1);
        result = Send(cdb, data, async);
        m_commandPacing.Note();
        if (result != BackResult::kFailed || !IsWorthRetrying(m_lastStatus)) break;
    }
    if (result != BackResult::kBusy || !resend) return result;
    m_pending = Command{cdb, data, async};
    return BackResult::kRunning;
}

// The address travels in the upper bytes of the CDB's length.
BackResult CCameraBackProtocol::ReadMemoryWords(std::span<std::uint16_t> words, std::uint16_t wordAddress) {
    if (!Is(BackType::kOld) || !HasFirmware(5018, 5026)) return BackResult::kOutOfRange;
    if (!IsConnected()) return BackResult::kUnavailable;
    for (std::uint16_t& word : words) {
        std::array<std::uint8_t, 4> reply{};
        m_trace.Add(kOldMemoryWord);
        const Cdb cdb = MakeOldCdb(kOldMemoryWord, std::uint32_t{wordAddress++} << 8 | 4);
        if (const BackResult result = SendOldCdb(cdb, reply, false, false); result != BackResult::kOK)
            return result;
        word = static_cast<std::uint16_t>(ReadBigEndian(reply, 2, 2));
    }
    return BackResult::kOK;
}
