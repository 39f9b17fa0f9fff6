// The calibration record that scanners of the older protocols keep in a vendor buffer: identification texts,
// optics rows and faulty pixels, all as text in fixed slots.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/devices/pages/scanner_pages.h"
#include "engine/devices/scanner/optics/optics_table.h"

constexpr std::uint8_t kWorkingCalibrationBuffer = 0xE0;
constexpr std::uint8_t kStoredCalibrationBuffer = 0xD8;

// Six texts of ten characters, with option flags among them. Newer scanners keep three of them in a mode
// page.
class CScannerIdentity {
public:
    static constexpr std::size_t kTextCount = 6;
    static constexpr std::size_t kSerialText = 5;

    std::string GetText(std::size_t index) const;
    void SetText(std::size_t index, std::string_view text);
    void ClearTexts() { m_infoTexts.fill(0); }
    bool HasSignedSerialRecord() const;

    // Prints can be scanned: the scanner has white tables.
    bool HasPrintOption() const { return m_infoTexts[kPrintOptionFlag] == '1'; }
    void SetPrintOption() { m_infoTexts[kPrintOptionFlag] = '1'; }
    bool HasOptionB() const { return m_infoTexts[kOptionBFlag] == '1'; }
    bool HasAltProfileFamily() const { return m_infoTexts[kProfileFamilyFlag] == '1'; }

private:
    friend class CCalibrationRecord;
    static constexpr std::size_t kProfileFamilyFlag = 39;
    static constexpr std::size_t kOptionBFlag = 41;
    static constexpr std::size_t kPrintOptionFlag = 42;

    std::array<char, 66> m_infoTexts{};
    std::array<char, 22> m_serialRecord{};
};

class CCalibrationRecord {
public:
    static constexpr std::size_t kIdentitySize = 66;
    static constexpr std::size_t kSerialOffset = 55;
    static constexpr std::size_t kSerialSize = 10;
    // The faulty pixels follow the header. They start with their signature and their three counts.
    static constexpr std::size_t kHeaderSize = 1024;
    static constexpr std::size_t kFaultyPixelHeadSize = 22;
    static constexpr std::size_t kFullSize = 7072;

    std::span<std::uint8_t> GetBytes() { return m_bytes; }

    bool IsSigned() const;
    void Sign();
    CScannerIdentity GetIdentity() const;
    OpticsRows GetOpticsRows() const;
    // Nothing without the block's signature, or with counts that it has no room for.
    std::optional<std::size_t> GetFaultyPixelBlockSize() const;
    std::optional<FaultyPixelTable> GetFaultyPixels() const;

    void BuildCalibrationHeader(const CScannerIdentity& identity, bool optionB);
    void BuildOpticsRows(const OpticsRows& rows, bool optionB);
    // Returns the offset after the block.
    std::size_t BuildFaultyPixelBlock(const FaultyPixelTable& table);

private:
    bool HasText(std::size_t offset, std::string_view text) const;
    void PutText(std::size_t offset, std::string_view text);
    // Returns the offset after the slot.
    std::size_t Print(std::size_t offset, std::size_t slot, const char* format, ...)
        __attribute__((format(printf, 4, 5)));
    std::array<std::int32_t, 3> ParseNumbers(std::size_t offset, std::size_t slot) const;

    std::vector<std::uint8_t> m_bytes = std::vector<std::uint8_t>(kFullSize);
};
