// What a film scanner's INQUIRY data says.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/devices/transport/scsi.h"

class CScannerInquiry {
public:
    CScannerInquiry() = default;
    explicit CScannerInquiry(const InquiryData& data) : m_data(data) {}

    bool HasScannerVendor() const { return HasText(8, "Tavrin"); }
    // 0 when no model matches.
    std::int32_t DetectModel() const;
    // Vendor, product and revision.
    std::string GetName() const;
    std::int32_t GetSensorKind() const { return m_data[48] & 1; }

    std::int32_t GetFirmwareVersion() const;
    // The three digits after the revision's letter.
    std::int32_t GetRevisionNumber() const { return 100 * GetDigit(33) + 10 * GetDigit(34) + GetDigit(35); }
    // False for a scanner that runs its boot code and waits for microcode.
    bool RunsFirmware() const;

    // The older protocols have no status page and tell these here.
    std::int32_t GetBufferedLines() const { return GetCount(37) - GetCount(41); }
    bool IsFlatbedReady() const { return !(m_data[80] & 0x04); }
    bool IsGlassWhiteInUse() const { return m_data[80] & 0x10; }
    bool NeedsAttention() const { return m_data[81] != 0; }

private:
    bool HasText(std::size_t offset, std::string_view text) const;
    std::int32_t GetDigit(std::size_t offset) const { return m_data[offset] - '0'; }
    std::int32_t GetCount(std::size_t offset) const {
        return m_data[offset] | m_data[offset + 1] << 8 | m_data[offset + 2] << 16;
    }

    InquiryData m_data{};
};
