#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "engine/camera/protocol/back_codes.h"

class CCameraBackProtocol;
class CY58_ImageDirectory;

// Reads the header slots of a bank back's images in the order of the disk. Neighbouring slots come in one
// transfer, and the next such run arrives while the headers of one are handed out. The exporter owns it.
class CHeaderScan {
public:
    explicit CHeaderScan(CCameraBackProtocol& back) : m_back(back) {}
    ~CHeaderScan() { Pause(); }
    CHeaderScan(const CHeaderScan&) = delete;
    CHeaderScan& operator=(const CHeaderScan&) = delete;

    // The next slot's bytes, valid until the next call. Empty when it could not be read, or none is left. A
    // run that doesn't arrive is noted as bad sectors, and ends the scan of that back.
    std::span<const std::uint8_t> Next(CY58_ImageDirectory& directory);
    // Waits for the running transfer, so that the back is free for other reads.
    void Pause();

private:
    struct Run {
        std::uint32_t firstSlot = 0;
        // Counted from the first slot: those whose headers have yet to be handed out.
        std::deque<std::uint32_t> slots;
        std::vector<std::uint8_t> bytes;
        BackResult result = BackResult::kOK;
    };

    void StartNextRun(const CY58_ImageDirectory& directory);

    CCameraBackProtocol& m_back;
    Run m_arriving;
    Run m_arrived;
    // The header sector of the last image that was taken into a run.
    std::uint32_t m_lastLocation = 0;
    std::optional<std::uint32_t> m_failedBack;
};
