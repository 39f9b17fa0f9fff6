// The request block of the ASPI library's command "execute SCSI command". Both transports describe a command
// and its result with it.
#pragma once

#include <array>
#include <cstdint>

class CEvent;

constexpr std::uint8_t kAspiExecuteCommand = 2;

enum AspiStatus : std::uint8_t {
    kAspiPending = 0,
    kAspiCompleted = 1,
    kAspiError = 4,
    kAspiInvalidCommand = 0x80,
    kAspiInvalidAdapter = 0x81,
};

enum AspiFlag : std::uint8_t { kAspiDataIn = 0x08, kAspiDataOut = 0x10, kAspiNotifyByEvent = 0x40 };

struct AspiRequestBlock {
    std::uint8_t command = kAspiExecuteCommand;
    std::uint8_t status = kAspiPending;
    std::uint8_t hostAdapter = 0;
    std::uint8_t flags = 0;
    std::uint32_t reservedHeader = 0;
    std::uint8_t target = 0;
    std::uint8_t lun = 0;
    std::uint16_t reservedWord = 0;
    std::uint32_t bufferLength = 0;
    std::uint8_t* buffer = nullptr;
    std::uint8_t senseLength = 14;
    std::uint8_t cdbLength = 0;
    std::uint8_t hostAdapterStatus = 0;
    std::uint8_t targetStatus = 0;
    // Set by the library when a pending request has completed.
    CEvent* completionEvent = nullptr;
    std::array<std::uint8_t, 20> reserved{};
    std::array<std::uint8_t, 16> cdb{};
    std::array<std::uint8_t, 16> sense{};
};
