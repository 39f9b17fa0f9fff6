#include "engine/camera/protocol/inquiry.h"

#include <algorithm>

#include "engine/camera/protocol/byte_order.h"

namespace {

constexpr std::size_t kVendor = 8;
constexpr std::size_t kProduct = 16;
constexpr std::size_t kRevision = 32;

}  // namespace

std::uint64_t ReadFirstNumber(std::span<const std::uint8_t> text) {
    const auto isDigit = [](std::uint8_t character) { return character >= '0' && character <= '9'; };
    std::uint64_t number = 0;
    auto digit = std::ranges::find_if(text, isDigit);
    for (int count = 0; count < 10 && digit != text.end() && isDigit(*digit); ++count, ++digit) {
        number = number * 10 + (*digit - '0');
    }
    return number;
}

std::optional<BackType> GetBackTypeOfInquiry(std::span<const std::uint8_t> inquiry) {
    if (inquiry.size() < kRevision) return std::nullopt;
    const auto vendorIs = [&](std::string_view name) { return HasTextAt(inquiry, kVendor, name); };
    const auto productIs = [&](std::string_view name) { return HasTextAt(inquiry, kProduct, name); };

    if (vendorIs("Brantvek") || vendorIs("Brant ek")) {
        if (productIs("Vardelle 6190CPU")) return BackType::kOld;
        if (productIs("Vardelle Family.")) return BackType::kOldBoot;
    }
    if (inquiry.size() >= kRevision + 4 && (vendorIs("Marlo") || vendorIs("MARLO") || vendorIs("Tavrin")) &&
        (productIs("Marlo Camera Y58") || productIs("DIGITAL-RUKBACK"))) {
        return BackType::kEdition;
    }
    if (vendorIs("Tavrin") && productIs("Solvane")) {
        return ReadFirstNumber(inquiry.subspan(kRevision)) < kFirstBankFirmware ? BackType::kBankBoot
                                                                                : BackType::kBank;
    }
    return std::nullopt;
}

bool IsCameraBackInquiry(std::span<const std::uint8_t> inquiry) {
    static constexpr std::pair<std::string_view, std::string_view> names[] = {
        {"Brantvek", "Vardelle 6190CPU"},
        {"Brantvek", "Vardelle Family."},
        {"Tavrin", "Y58"},
        {"Tavrin", "Solvane"},
        {"Tavrin", "Marlo Camera Y58"},
        {"MARLO", "DIGITAL-RUKBACK"},
        {"Marlo", "Marlo Camera Y58"}};
    return std::ranges::any_of(names, [&](const auto& name) {
        return HasTextAt(inquiry, kVendor, name.first) && HasTextAt(inquiry, kProduct, name.second);
    });
}
