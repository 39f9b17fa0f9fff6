/*
 * Works out the scanner's model, name and firmware version from fixed offsets in its INQUIRY data.
 * The first revision byte decides how the model is found: L marks boot code, whose variant byte
 * tells the model, R goes by the product name, and otherwise the second revision byte stands for
 * the generation. The data are only read here, so the calls need no order.
 */
#include "engine/devices/scanner/protocol/scanner_inquiry.h"

#include <algorithm>
#include <utility>

#include "engine/pipeline/source/scanner_models.h"

namespace {

constexpr std::size_t kVendor = 8;
constexpr std::size_t kProduct = 16;
constexpr std::size_t kRevision = 32;
constexpr std::size_t kBootVariant = 59;
constexpr std::size_t kNameLength = 28;

constexpr std::pair<std::string_view, ScannerModelCode> kProducts[] = {
    {"Rolvenfax T50", kScannerT50}, {"Rolvenfax T40", kScannerT40}, {"Rolvenfax T55", kScannerT55},
    {"Rolvenfax T25", kScannerT20}, {"Rolvenfax T20", kScannerT20}, {"Rolvenfax T70", kScannerT70},
    {"Rolvenfax TQ", kScannerTQ},
};

ScannerModelCode GetModelOfBootCode(std::uint8_t variant, std::uint8_t generation) {
    // These variants say nothing about the model, so the generation decides: '2' or lower is a
    // T10.
    if (variant == 0 || variant == ' ') return generation <= '2' ? kScannerT10 : kScannerBirch;
    if (variant == 1) return kScannerAlder;
    return variant == 2 ? kScannerCedar : kScannerUnknown;
}

}  // namespace

bool CScannerInquiry::HasText(std::size_t offset, std::string_view text) const {
    return std::equal(text.begin(), text.end(), m_data.begin() + offset);
}

std::int32_t CScannerInquiry::DetectModel() const {
    const std::uint8_t generation = m_data[kRevision + 1];
    if (m_data[kRevision] == 'L') return GetModelOfBootCode(m_data[kBootVariant], generation);
    if (m_data[kRevision] == 'R') {
        for (const auto& [product, model] : kProducts) {
            // Only the beginning is compared, so text after the listed name does not matter.
            if (HasText(kProduct, product)) return model;
        }
        return kScannerUnknown;
    }
    switch (generation) {
        case '3':
            if (HasText(kProduct, "RolvenFax III")) return kScannerBirchIII;
            // Generation 3 without the III in its name is split by the sensor bit.
            return GetSensorKind() == 1 ? kScannerBirchII : kScannerBirch;
        case '4':
            return kScannerAlder;
        case '5':
            return HasText(kProduct, "Cedar III") ? kScannerCedarIII : kScannerCedar;
        default:
            return kScannerUnknown;
    }
}

std::string CScannerInquiry::GetName() const {
    const auto first = m_data.begin() + kVendor;
    // The 28 bytes are vendor (8), product (16) and revision (4), cut at the first zero byte.
    return {first, std::find(first, first + kNameLength, 0)};
}

// "R162" is version 162; "83.4" is version 34.
std::int32_t CScannerInquiry::GetFirmwareVersion() const {
    if (m_data[kRevision] == 'R') return GetRevisionNumber();
    return 10 * GetDigit(kRevision + 1) + GetDigit(kRevision + 3);
}

bool CScannerInquiry::RunsFirmware() const {
    constexpr std::string_view firmwareLetters = "8ABMR";
    return firmwareLetters.find(static_cast<char>(m_data[kRevision])) != std::string_view::npos ||
           HasText(kProduct + 1, "RolvenFax");
}
