// A vendor log page, and the scanners' page of usage counters.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/devices/transport/scsi.h"

class CHWInterface;

class CLogPage {
public:
    CLogPage(std::uint8_t pageCode, std::size_t length) : m_buffer(length), m_pageCode(pageCode) {}

    // Without a transport it does nothing and returns Good.
    ScsiStatus Read(CHWInterface* transport);

protected:
    // Little-endian.
    std::int32_t GetCounter(std::size_t offset) const;

private:
    std::vector<std::uint8_t> m_buffer;
    std::uint8_t m_pageCode;
};

// Times are in the scanner's own unit.
class CLogPageInfo : public CLogPage {
public:
    CLogPageInfo() : CLogPage(0x30, 28) {}

    std::int32_t GetTransmissionLightTime() const { return GetCounter(4); }
    std::int32_t GetReflectiveLightTime() const { return GetCounter(8); }
    std::int32_t GetTransmissionScans() const { return GetCounter(12); }
    std::int32_t GetReflectiveScans() const { return GetCounter(16); }
    std::int32_t GetPowerUps() const { return GetCounter(20); }
    std::int32_t GetPowerOnTime() const { return GetCounter(24); }
    std::int64_t GetScanCount() const { return std::int64_t{GetTransmissionScans()} + GetReflectiveScans(); }
};
