// The white levels of the calibration sheet, which shade the scans of prints: three tables, one for each
// group of holders, each with a section for every take. They are kept in a text file and, by newer scanners,
// in the device. The scanner owns the set that is loaded.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

enum class WhiteSet { kNormal = 0, kGlass = 1 };

class CWhiteTables {
public:
    static constexpr std::size_t kTableCount = 3;
    // Measured against the white strip in front of the frame, so that it can be taken anew for every scan.
    static constexpr std::uint8_t kVersionOnTheFly = 5;
    static constexpr std::uint8_t kVersionPlain = 4;
    static constexpr std::size_t kDeviceHeaderSize = 3;

    CWhiteTables(std::int32_t model, std::int32_t sensorKind);

    static std::size_t GetTableOfHolder(std::int32_t holderType);
    static const char* GetFileName(WhiteSet set);

    std::optional<WhiteSet> GetLoadedSet() const { return m_loaded; }
    void SetLoaded(std::optional<WhiteSet> set) { m_loaded = set; }
    std::uint8_t GetVersion() const { return m_version; }
    void SetVersion(std::uint8_t version) { m_version = version; }
    // From the take's section to the end of the table.
    std::span<std::uint16_t> GetSection(std::size_t table, std::int32_t take);
    std::uint8_t GetLamp(std::size_t table) const { return m_lamps[table]; }
    void SetLamp(std::size_t table, std::uint8_t lamp) { m_lamps[table] = lamp; }

    std::string ToText() const;
    // False, and nothing changes, when the text ends early.
    bool FromText(const std::string& text);

    // The device's form, without its header in the size and for Unpack.
    std::size_t WhiteTableByteSize(WhiteSet set) const;
    std::uint8_t GetDataType(WhiteSet set, std::size_t table) const;
    std::vector<std::uint8_t> Pack(WhiteSet set, std::size_t table) const;
    void Unpack(WhiteSet set, std::size_t table, std::span<const std::uint8_t> bytes);

private:
    bool IsPacked(WhiteSet set) const;

    std::int32_t m_model;
    std::int32_t m_sensorKind;
    std::array<std::vector<std::uint16_t>, kTableCount> m_tables;
    std::array<std::uint8_t, kTableCount> m_lamps{};
    std::uint8_t m_version = 0;
    std::optional<WhiteSet> m_loaded;
};
