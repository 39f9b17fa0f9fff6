// The gain and the offset of a back's analogue front end, as values and as the codes of its registers.
#pragma once

#include <cstdint>

class CCameraBackProtocol;

struct AdcRegisters {
    std::uint16_t gain = 0;
    std::uint16_t offset = 0;
    bool operator==(const AdcRegisters&) const = default;
};

struct AdcSetting {
    double gain = 1;
    // In millivolts; the edition back's is its code.
    double offset = 0;
};

struct CCameraBackParams {
    // What the back has stored.
    static CCameraBackParams Of(const CCameraBackProtocol& back);

    AdcSetting DecodeGainOffset() const;
    AdcRegisters EncodeGainOffset(const AdcSetting& setting) const;
    // Returns the codes, and keeps them unless it is an old back's.
    AdcRegisters SetGainOffset(const AdcSetting& setting);

    // The sensor variant.
    int model = 2;
    AdcRegisters codes;
};

// They hold until the back restarts; only the edition back stores them.
bool WriteAdcGainOffset(CCameraBackProtocol& back, const AdcRegisters& codes);
// The offset that keeps an old back's black level at another gain.
double OffsetToLevel(const CCameraBackParams& params, double gain);
