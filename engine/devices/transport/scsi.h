// The SCSI vocabulary that all devices share: statuses, opcodes and command descriptor blocks (CDBs).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

// The result of a command: a target status, or a transport's own. Other values are passed up as they are.
enum class [[nodiscard]] ScsiStatus : std::uint16_t{
    Good = 0,
    // An asynchronous command was started and has not completed.
    Pending = 1,
    // A sense error is in the transport's error queue.
    CheckCondition = 2,
    // The device is gone, the command timed out, or the driver failed.
    Failed = 4,
    Busy = 8,
    // Callers take it for success.
    Tolerated = 0xE112,
};

constexpr bool IsGoodOrTolerated(ScsiStatus status) {
    return status == ScsiStatus::Good || status == ScsiStatus::Tolerated;
}

// The standard opcodes, and the scanners' own from 0xC0 on. Camera backs give those other meanings.
enum ScsiOpcode : std::uint8_t {
    kHwiUnitReady = 0x00,
    kHwiReqSense = 0x03,
    kHwiRead = 0x08,
    kHwiWrite = 0x0A,
    kHwiInquiry = 0x12,
    kHwiReserve = 0x16,
    kHwiRelease = 0x17,
    kHwiScan = 0x1B,
    kHwiSendDiagnostic = 0x1D,
    kHwiSetWindow = 0x24,
    kHwiGetWindow = 0x25,
    kHwiReadExt = 0x28,
    kHwiWriteExt = 0x2A,
    kHwiWriteBuffer = 0x3B,
    kHwiReadBuffer = 0x3C,
    kHwiLogSense = 0x4D,
    kHwiModeSelect = 0x55,
    kHwiModeSense = 0x5A,
    kHwiBoot = 0xD0,
    kHwiIShutDown = 0xD1,
    kHwiLightSet = 0xD4,
    kHwiFlashWrite = 0xD8,
    kHwiScanStop = 0xDB,
    kHwiScannerReady = 0xDF,
    kHwiMotorMove = 0xE0,
    kHwiMotorGet = 0xE1,
    kHwiSetFilter = 0xE2,
    kHwiIOGet = 0xE3,
    kHwiIOSet = 0xE4,
    kHwiSetScanMode = 0xF0,
};

// Six-byte commands leave the last four bytes unused.
using Cdb = std::array<std::uint8_t, 10>;

constexpr std::size_t kInquiryLength = 96;
using InquiryData = std::array<std::uint8_t, kInquiryLength>;

// 6 for opcodes below 0x20 and from 0xC0 to 0xDF, else 10.
constexpr std::size_t GetCdbLength(std::uint8_t opcode) {
    const int group = opcode >> 5;
    return group == 0 || group == 6 ? 6 : 10;
}

// True when the command's data goes to the device.
bool IsDataOut(std::uint8_t opcode);

// Six bytes: opcode, address (3 bytes), length (1). Ten bytes: opcode, byte1, address (4), length (3). All
// big-endian.
Cdb MakeCdb(std::uint8_t opcode, std::uint32_t address, std::uint32_t length, std::uint8_t byte1 = 0);

// For logs.
const char* GetCommandName(std::uint8_t opcode);
std::string GetStatusText(ScsiStatus status);
