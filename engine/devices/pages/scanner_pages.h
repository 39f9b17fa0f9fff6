// The film scanners' mode pages. Colours are counted 0 red, 1 green, 2 blue; positions are motor steps.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/devices/pages/mode_page.h"

// The sensor's exposure and amplifier.
class CModePageMainboard : public CModePage {
public:
    CModePageMainboard() : CModePage(0x20, 25) {}

    std::int16_t GetOffset(int colour) const { return GetInt16(19 + 2 * colour); }
    std::int32_t GetIntegrationTime() const { return GetInt32(27); }
    // Of the running scan.
    std::uint16_t GetScannedLines() const { return GetUInt16(31); }

    void SetIntegrationTime(std::int32_t time) { SetInt32(27, time); }
};

struct FaultyPixel {
    std::uint16_t column = 0;
    std::int16_t deviation = 0;
    bool operator==(const FaultyPixel&) const = default;
};

struct FaultyPixelList {
    std::int16_t largestDeviation = 0;
    std::int16_t smallestDeviation = 0;
    std::vector<FaultyPixel> pixels;
    bool operator==(const FaultyPixelList&) const = default;
};

struct FaultyPixelTable {
    std::array<FaultyPixelList, 3> colours;
    std::uint16_t flag = 0;
    bool operator==(const FaultyPixelTable&) const = default;
};

// The sensor's centre and its faulty pixels.
class CModePageCCD : public CModePage {
public:
    CModePageCCD();
    void SetDefaults() override;

    // 4000 by default.
    std::uint16_t GetCentre() const { return GetUInt16(11); }
    void SetCentre(std::uint16_t pixel) { SetUInt16(11, pixel); }
    // 0 by default.
    void SetSecondValue(std::uint16_t value) { SetUInt16(13, value); }

    // Only entries that really lie in the page count, whatever the device states.
    std::size_t GetTotalCount() const;
    FaultyPixelTable GetTable() const;
    void SetTable(const FaultyPixelTable& table);
};

// The values are buffer offsets. Those with a short name are known by their code in the service window.
enum class DrumPosition : std::uint8_t {
    Home = 11,
    WhiteCalibration = 15,
    BlackCalibration = 19,
    FrameIdentification = 23,
    Shom = 27,
    Fhom = 31,
    Slbc = 35,
    Slwc = 39,
    FlatbedHome = 43,
    Fbwc = 47,
    Fbbc = 51,
    Fbnh = 55,
    Sflp = 59,
    Sflo = 63,
    // One model has two more holder configurations, each with a home and three further positions.
    SecondHome = 67,
    Second1 = 71,
    Second2 = 75,
    Second3 = 79,
    ThirdHome = 83,
    Third1 = 87,
    Third2 = 91,
    Third3 = 95,
};

class CModePageDrum : public CModePage {
public:
    CModePageDrum() : CModePage(0x22, 91) {}
    // Home to Fhom become -1.
    void SetDefaults() override;

    std::int32_t GetPosition(DrumPosition which) const { return GetInt32(static_cast<std::size_t>(which)); }
    void SetPosition(DrumPosition which, std::int32_t steps) {
        SetInt32(static_cast<std::size_t>(which), steps);
    }
};

class CModePageFocus : public CModePage {
public:
    using Record = std::array<std::int32_t, 3>;

    CModePageFocus();
    void SetDefaults() override;

    // Only records that really lie in the page count, whatever the device states.
    std::size_t GetCount() const;
    // At most 255. Records that stay keep their values.
    void SetCount(std::size_t count);
    // Beyond the count a record reads as zeros and is not written.
    Record GetRecord(std::size_t index) const;
    void SetRecord(std::size_t index, const Record& record);
};

class CModePageMotorConv : public CModePage {
public:
    CModePageMotorConv() : CModePage(0x24, 23) {}

    // Index 0 to 9.
    std::uint16_t GetFactor(std::size_t index) const { return GetUInt16(kDataOffset + 2 * index); }
    // For the autofocus; 0 when the device's divisor is 0.
    std::int32_t GetMotorRatio(bool reflective) const;
};

class CModePageExtConf : public CModePage {
public:
    CModePageExtConf() : CModePage(0x25, 15) {}

    std::uint16_t GetRamSize() const { return GetUInt16(11); }
    std::uint8_t GetMainboardId() const { return GetByte(13); }
    std::uint8_t GetCcdBoardId() const { return GetByte(14); }
    std::uint8_t GetMainboardFpgaSoftware() const { return GetByte(15); }
    std::uint8_t GetCcdFpgaSoftware() const { return GetByte(16); }
    std::uint8_t GetMainboardFpgaHardware() const { return GetByte(17); }
    std::uint8_t GetSensorId() const { return GetByte(18); }
    std::uint8_t GetCcdTemperature() const { return GetByte(20); }
    std::uint8_t GetMainboardTemperature() const { return GetByte(21); }
    std::uint8_t GetScsiId() const { return GetByte(22); }
};

// Four texts of up to ten characters, index 0 to 3.
class CModePageConf : public CModePage {
public:
    CModePageConf() : CModePage(0x26, 47) {}
    void SetDefaults() override;

    std::string GetField(std::size_t index) const;
    void SetField(std::size_t index, std::string_view text);
};

class CModePageScannerStatus : public CModePage {
public:
    CModePageScannerStatus() : CModePage(0x27, 12) {}

    bool IsLightTableOn() const { return GetByte(11) == 1; }
    bool IsSlideInPosition() const { return GetByte(12) == 1; }
    // 0 for none, else 1 to 3.
    std::uint8_t GetHolderType() const { return GetByte(13); }
    bool HasHolder() const { return GetHolderType() != 0; }
    bool UsesOtherWhiteTables() const { return GetByte(16) == 1; }
    bool IsFlatbedReady() const { return GetByte(17) == 1; }
    std::uint8_t GetHolderConfiguration() const { return GetByte(19); }
};

class CModePageTiming : public CModePage {
public:
    CModePageTiming() : CModePage(0x28, 21) {}

    std::uint16_t GetPowerDownSeconds() const { return GetUInt16(11); }
    void SetPowerDownSeconds(std::uint16_t seconds) { SetUInt16(11, seconds); }
    std::uint16_t GetLightOff() const { return GetUInt16(13); }
    void SetLightOff(std::uint16_t value) { SetUInt16(13, value); }
};

// Three option flags, bit 0 to 2.
class CModePageRegistry : public CModePage {
public:
    CModePageRegistry() : CModePage(0x29, 6) {}
    void SetDefaults() override { SetByte(kDataOffset, 0); }

    bool GetFlag(int bit) const;
    void SetFlag(int bit, bool on);
};

class CModePageMotorTable : public CModePage {
public:
    CModePageMotorTable() : CModePage(0x2C, 4) {}
};
