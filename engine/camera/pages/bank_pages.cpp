/*
 * Turns the raw fields of the bank backs' pages into values that callers can use, and back again.
 * The anonymous namespace holds the parts of the EEPROM layout that the header does not show, and
 * the fixed-point formats of the piezo table. Getters tolerate short or odd pages, since missing
 * bytes read as 0. The camera body setters also collect request bits in the action word, and its
 * index functions depend on the aperture and shutter types already in the page.
 */
#include "engine/camera/pages/bank_pages.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// The slots follow the slot count at 16 directly. Slot 2 starts at 17 + 2 * 9 = 35.
constexpr std::size_t kFirstSlot = 17;
constexpr std::size_t kSlotSize = 9;

constexpr CBackPage::Word kPiezoFirstWords{4, 16};
constexpr CBackPage::Word kPiezoSecondWords{36, 16};
constexpr CBackPage::Byte kPiezoCoefficients{68, 16};
constexpr CBackPage::Word kPiezoStuff{84, 2};
constexpr CBackPage::Byte kPiezoFlags{125, 2};
constexpr CBackPage::Byte kClearedByReset{127, 13};
constexpr CBackPage::Long kStatistics{142, 5};

// A fixed-point number as sign and magnitude; without a sign bit it is unsigned.
struct FixedPoint {
    std::uint32_t signBit;
    std::uint32_t largest;
    double unit;

    double Decode(std::uint32_t code) const {
        // With sign bit 0x80 and unit 64, code 0xC0 has the magnitude 0x40 and gives -1.0.
        return (code & signBit ? -1.0 : 1.0) * (code & largest) / unit;
    }
    std::uint32_t Encode(double value) const {
        // NaN would pass through the clamp, and converting it to an integer is undefined.
        if (std::isnan(value)) return 0;
        const double rounded = std::floor(value * unit + 0.5);
        // Values out of range saturate: 3.0 in 1/64 would be 192 and becomes 127. Without a sign
        // bit a negative value becomes 0.
        const double magnitude = std::clamp(signBit ? std::abs(rounded) : rounded, 0.0, double(largest));
        return static_cast<std::uint32_t>(magnitude) | (rounded < 0 ? signBit : 0);
    }
};
constexpr FixedPoint kStuffFormat{0x8000, 0x7FFF, 256};

// The first coefficient is unsigned in quarters, up to 63.75. The others are signed in 1/64, up to
// 1.98 either way.
FixedPoint GetCoefficientFormat(std::size_t index) {
    return index == 0 ? FixedPoint{0, 0xFF, 4} : FixedPoint{0x80, 0x7F, 64};
}

bool HasHalfStops(std::uint8_t type) {
    return type == 2;
}

bool HasThirdStops(std::uint8_t type) {
    return type >= 3 && type <= 7;
}

}  // namespace

double CModePageStatus::GetOrientation() const {
    constexpr int fullTurn = 360 * 64;
    auto value = static_cast<std::int16_t>(Get(kOrientation));
    // Such a value is taken as an unsigned angle of 512 degrees or more, and one turn is removed
    // by 16-bit wrapping. Code 40960 reads as -24576, wraps to 17920 and gives 280 degrees, which
    // is 640 - 360.
    if (value < -fullTurn) value = static_cast<std::int16_t>(value - fullTurn);
    return value / 64.0;
}

CModePageMemory::CModePageMemory(std::uint8_t slotCount)
    : CBackPage(0x22, slotCount == 0 ? 0 : static_cast<std::uint16_t>(kFirstSlot + kSlotSize * slotCount)) {}

CModePageMemory::Slot CModePageMemory::GetSlot(std::size_t index) const {
    const std::size_t offset = kFirstSlot + kSlotSize * index;
    return {static_cast<SlotState>(Get(Byte{offset})), {Get(Long{offset + 1}), Get(Long{offset + 5})}};
}

std::vector<CModePageMemory::Slot> CModePageMemory::GetSlots() const {
    std::vector<Slot> slots;
    // The count comes from the page, not from the constructor, so the page must hold the back's
    // answer first.
    for (std::size_t i = 0; i < Get(kSlotCount); ++i)
        slots.push_back(GetSlot(i));
    return slots;
}

void CModePageMemory::SetSlot(std::size_t index, const Slot& slot) {
    const std::size_t offset = kFirstSlot + kSlotSize * index;
    Set(Byte{offset}, static_cast<std::uint8_t>(slot.state));
    Set(Long{offset + 1}, slot.id.serial);
    Set(Long{offset + 5}, slot.id.image);
}

bool CModePageBackEEPROM::IsProgrammed() const {
    constexpr std::size_t first = 8;
    constexpr std::size_t last = 102;
    // An erased EEPROM reads 0xFF throughout. The 95 bytes reach 95 * 255 = 24225 only if each is
    // 0xFF, and that sum is too small to wrap.
    return SumBytes(first, last) != 0xFF * (last - first + 1);
}

PiezoTable CModePageBackEEPROM::GetPiezoTable() const {
    PiezoTable table;
    GetAll(kPiezoFirstWords, table.first);
    GetAll(kPiezoSecondWords, table.second);
    for (std::size_t i = 0; i < table.coefficients.size(); ++i) {
        table.coefficients[i] = GetCoefficientFormat(i).Decode(Get(kPiezoCoefficients, i));
    }
    for (std::size_t i = 0; i < 2; ++i) {
        table.stuff[i] = kStuffFormat.Decode(Get(kPiezoStuff, i));
        // Both flags sit in the first flag byte, as bits 0 and 1.
        table.flags[i] = (Get(kPiezoFlags) >> i & 1) != 0;
    }
    return table;
}

void CModePageBackEEPROM::SetPiezoTable(const PiezoTable& table) {
    SetAll(kPiezoFirstWords, table.first);
    SetAll(kPiezoSecondWords, table.second);
    for (std::size_t i = 0; i < table.coefficients.size(); ++i) {
        Set(kPiezoCoefficients, GetCoefficientFormat(i).Encode(table.coefficients[i]), i);
    }
    for (std::size_t i = 0; i < 2; ++i)
        Set(kPiezoStuff, kStuffFormat.Encode(table.stuff[i]), i);
    Set(kPiezoFlags, (table.flags[0] ? 1 : 0) | (table.flags[1] ? 2 : 0));
    Set(kPiezoFlags, 0, 1);
}

BackStatistics CModePageBackEEPROM::GetStatistics() const {
    BackStatistics statistics;
    GetAll(kStatistics, statistics);
    return statistics;
}

void CModePageBackEEPROM::SetStatistics(const BackStatistics& statistics) {
    // A reset also clears bytes 127 to 139, which end just before the check sum.
    if (statistics[0] == 0) SetAll(kClearedByReset, std::array<std::uint8_t, kClearedByReset.count>{});
    SetAll(kStatistics, statistics);
}

void CModePageCameraBody::SetCameraBody(std::uint8_t body) {
    // The comparison must come before the write, or a change could not be noticed. The OR keeps
    // requests already in the action word.
    if (body != Get(kCameraBody)) Set(kAction, Get(kAction) | kSetBody);
    Set(kCameraBody, body);
}

void CModePageCameraBody::SetAperture(std::uint16_t fNumber10) {
    // A body whose aperture cannot be set gets neither the value nor the request bit.
    if (Get(kApertureType) == 0) return;
    Set(kAction, Get(kAction) | kSetAperture);
    Set(kAperture, fNumber10);
}

void CModePageCameraBody::SetShutterMicroSecs(std::uint32_t time) {
    if (Get(kShutterType) == 0) return;
    Set(kAction, Get(kAction) | kSetShutter);
    Set(kShutterMicroSecs, time);
}

std::uint16_t CModePageCameraBody::FNumberToIndex(std::uint16_t fNumber10) {
    if (fNumber10 <= 10) return 0;
    if (fNumber10 >= 900) return 130;
    // An f-number doubles over two stops. The 0.05 makes up for rounded nominal values: f/5.6
    // gives 4.97 stops, and without it the index would be 49 instead of 50.
    return static_cast<std::uint16_t>(10 * (2 * std::log2(fNumber10 / 10.0) + 0.05));
}

std::uint16_t CModePageCameraBody::IndexToFNumber(std::uint16_t index) const {
    double fNumber10 = 10.0;
    // Ten index steps are one stop, a factor of the square root of 2. What remains, 0 to 9, is the
    // part between stops.
    for (; index >= 10; index -= 10)
        fNumber10 *= std::numbers::sqrt2;
    const std::uint8_t type = Get(kApertureType);
    // Half an aperture stop is the fourth root of 2, so index 65 gives 80 * 1.1892, cut to 95.
    // Third stops use the sixth and the third root.
    if (HasHalfStops(type) && index >= 5) fNumber10 *= 1.1892;
    if (HasThirdStops(type) && index >= 3) fNumber10 *= index >= 6 ? 1.2599 : 1.1225;
    // A huge index makes the number infinite, and the limit keeps the conversion defined.
    return static_cast<std::uint16_t>(std::min(fNumber10, 65535.0));
}

std::uint16_t CModePageCameraBody::MicroSecsToIndex(std::uint32_t time) const {
    if (time <= 125) return 0;
    if (time >= 30'000'000) return 180;
    std::uint16_t index = 0;
    std::uint32_t wholeStop = 125;
    // Finds the last whole stop not above the time, doubling from 125. The 30-second limit above
    // keeps the doubling within 32 bits.
    for (; time >= 2 * wholeStop; wholeStop *= 2)
        index += 10;
    const double ratio = double(time) / wholeStop;
    const std::uint8_t type = Get(kShutterType);
    // A time just short of the next stop moves up to it: 8 s is 1.95 times 4.096 s, so 150 becomes
    // 160. For 1500 microseconds the ratio is 1.5, giving 35 with half stops and 33 with third
    // stops.
    if (HasHalfStops(type)) return index + (ratio > 1.9 ? 10 : ratio > 1.414 ? 5 : 0);
    if (HasThirdStops(type)) return index + (ratio > 1.9 ? 10 : ratio > 1.587 ? 7 : ratio > 1.259 ? 3 : 0);
    return index;
}

FatSummary CModePageFAT::GetSummary() const {
    const FatSummary summary{Get(kMaximumFileCount), Get(kFileCount), Get(kSmallSize), Get(kLargeSize),
                             Get(kFirstBlock),       Get(kLastBlock), Get(kFATVersion)};
    // Accepts 100 to 4999 entries and versions 0 to 2, so a page of zeros is refused.
    const bool usable = summary.entryCount >= 100 && summary.entryCount < 5000 && summary.version < 3;
    return usable ? summary : FatSummary{};
}

std::vector<std::uint8_t> CModePageI2Crelay::GetReceivedMessage() const {
    // The length byte can say up to 255, but the buffer has 32 bytes.
    std::vector<std::uint8_t> message(std::min<std::size_t>(Get(kReceiveLength), kRelayData.count));
    for (std::size_t i = 0; i < message.size(); ++i)
        message[i] = Get(kRelayData, i);
    return message;
}

void CModePageI2Crelay::SetMessage(std::span<const std::uint8_t> message) {
    const std::size_t length = std::min(message.size(), kRelayData.count);
    for (std::size_t i = 0; i < length; ++i)
        Set(kRelayData, message[i], i);
    // Bytes of an earlier, longer message stay in the buffer, so the length must match what was
    // just stored.
    Set(kTransmitLength, static_cast<std::uint32_t>(length));
    Set(kTransmitRequest, true);
}
