/*
 * Turns a scanner's identity, optics rows and faulty pixels into text at fixed byte offsets, and
 * back. Numbers are written by Print, which returns where the next slot starts, and read by
 * ParseNumbers, so both sides must agree on the slot sizes. The header fills the first 1024 bytes,
 * with the texts at 0, the rows from 66 and the serial record at 1002. The faulty pixel block
 * follows, and its length depends on its counts, so these are checked before its lists are read.
 */
#include "engine/devices/scanner/calibration/calibration_record.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "engine/devices/scanner/calibration/faulty_pixels.h"

namespace {

using namespace std::string_view_literals;

// Each with its closing zero.
constexpr std::string_view kSignature = "TAVRIN    \0"sv;
constexpr std::string_view kFaultyPixelSignature = "Faul Pixs\0"sv;

constexpr std::size_t kTextSlot = 11;
constexpr std::size_t kSignatureOffset = 44;
constexpr std::size_t kRowsOffset = 66;
constexpr std::size_t kRowSlot = 24;
constexpr std::size_t kSerialRecordOffset = 1002;
constexpr std::size_t kCountSlot = 4;
constexpr std::size_t kListHeadSlot = 8;
constexpr std::size_t kPixelSlot = 10;
constexpr std::size_t kFlagSlot = 2;

// 1024 and the 10 bytes of the signature give 1034; three counts of 4 bytes end at 1046, where the
// lists start.
constexpr std::size_t kCountsOffset = CCalibrationRecord::kHeaderSize + kFaultyPixelSignature.size();
constexpr std::size_t kListsOffset =
    CCalibrationRecord::kHeaderSize + CCalibrationRecord::kFaultyPixelHeadSize;

}  // namespace

// Ends at the first zero, or after ten characters when there is none.
std::string CScannerIdentity::GetText(std::size_t index) const {
    const auto first = m_infoTexts.begin() + index * kTextSlot;
    return {first, std::find(first, first + kTextSlot - 1, '\0')};
}

// Text 3 covers bytes 33 to 43 and so contains the flags at 39, 41 and 42: setting it replaces
// them.
void CScannerIdentity::SetText(std::size_t index, std::string_view text) {
    char* const slot = &m_infoTexts[index * kTextSlot];
    // Removes the rest of a longer old text and leaves a closing zero after the new one.
    std::fill_n(slot, kTextSlot, '\0');
    text.copy(slot, kTextSlot - 1);
}

bool CScannerIdentity::HasSignedSerialRecord() const {
    return std::equal(kSignature.begin(), kSignature.end(), m_serialRecord.begin());
}

// --- Slots ---

bool CCalibrationRecord::HasText(std::size_t offset, std::string_view text) const {
    return std::equal(text.begin(), text.end(), m_bytes.begin() + offset);
}

void CCalibrationRecord::PutText(std::size_t offset, std::string_view text) {
    std::ranges::copy(text, m_bytes.begin() + offset);
}

// Fills exactly `slot` bytes, at most 64: shorter text is followed by zeros, longer text is cut,
// and no closing zero is stored when the text fills the slot.
std::size_t CCalibrationRecord::Print(std::size_t offset, std::size_t slot, const char* format, ...) {
    char text[64] = {};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    PutText(offset, {text, slot});
    return offset + slot;
}

// Decimal numbers with blanks, tabs or commas between them. Missing ones are 0.
std::array<std::int32_t, 3> CCalibrationRecord::ParseNumbers(std::size_t offset, std::size_t slot) const {
    // The copy ends in a zero, so strtol cannot run on into the next slot.
    std::string text(m_bytes.begin() + offset, m_bytes.begin() + offset + slot);
    std::ranges::replace(text, ',', ' ');
    std::array<std::int32_t, 3> numbers{};
    char* next = text.data();
    for (std::int32_t& number : numbers) {
        // Without digits strtol returns 0 and leaves `next` in place, so the remaining numbers
        // become 0 too.
        number = ClampPosition(static_cast<double>(std::strtol(next, &next, 10)));
    }
    return numbers;
}

// --- The header ---

bool CCalibrationRecord::IsSigned() const {
    return HasText(kSignatureOffset, kSignature);
}

void CCalibrationRecord::Sign() {
    PutText(kSignatureOffset, kSignature);
}

CScannerIdentity CCalibrationRecord::GetIdentity() const {
    CScannerIdentity identity;
    std::copy_n(m_bytes.begin(), identity.m_infoTexts.size(), identity.m_infoTexts.begin());
    std::copy_n(m_bytes.begin() + kSerialRecordOffset, identity.m_serialRecord.size(),
                identity.m_serialRecord.begin());
    if (!identity.HasSignedSerialRecord()) {
        identity.m_serialRecord.fill('0');
        // Leaves out the signature's closing zero, so HasSignedSerialRecord stays false for this
        // substitute.
        kSignature.copy(identity.m_serialRecord.data(), kSignature.size() - 1);
    }
    return identity;
}

OpticsRows CCalibrationRecord::GetOpticsRows() const {
    OpticsRows rows;
    for (std::size_t key = 0; key < rows.size(); ++key) {
        const auto [focus, zoom, value] = ParseNumbers(kRowsOffset + key * kRowSlot, kRowSlot);
        rows[key] = {focus, zoom, value};
    }
    return rows;
}

void CCalibrationRecord::BuildCalibrationHeader(const CScannerIdentity& identity, bool optionB) {
    PutText(0, {identity.m_infoTexts.data(), identity.m_infoTexts.size()});
    PutText(2 * kTextSlot, "----------\0"sv);
    // Six characters cover bytes 33 to 38, so the flags at 39 and 42 stay as the identity has
    // them.
    PutText(3 * kTextSlot, "000000");
    m_bytes[CScannerIdentity::kOptionBFlag] = optionB ? '1' : '0';
    m_bytes[kSignatureOffset - 1] = 0;
    Sign();
    PutText(kSerialRecordOffset, {identity.m_serialRecord.data(), identity.m_serialRecord.size()});
    // Written over the start of the copied record, this time with the closing zero, so that even a
    // substitute from GetIdentity ends up signed.
    PutText(kSerialRecordOffset, kSignature);
}

void CCalibrationRecord::BuildOpticsRows(const OpticsRows& rows, bool optionB) {
    m_bytes[CScannerIdentity::kOptionBFlag] = optionB ? '1' : '0';
    // Seven characters hold -999999 to 9999999; a longer number would push the rest of the row out
    // of its 24 bytes.
    const auto fit = [](std::int32_t value) { return std::clamp(value, -999'999, 9'999'999); };
    std::size_t offset = kRowsOffset;
    for (const OpticsRow& row : rows) {
        offset = Print(offset, kRowSlot, "%7d,%7d,%7d,", fit(row.focus), fit(row.zoom), fit(row.value));
    }
    // Ends the rows as a text, since a full slot has no zero of its own.
    m_bytes[offset] = 0;
}

// --- The faulty pixels ---

std::optional<std::size_t> CCalibrationRecord::GetFaultyPixelBlockSize() const {
    if (!HasText(kHeaderSize, kFaultyPixelSignature)) return std::nullopt;
    std::size_t size = kFaultyPixelHeadSize + kFlagSlot;
    for (const std::int32_t count : ParseNumbers(kCountsOffset, 3 * kCountSlot)) {
        // A negative count would wrap around in the unsigned sum.
        if (count < 0) return std::nullopt;
        size += kListHeadSlot + kPixelSlot * count;
    }
    return kHeaderSize + size <= kFullSize ? std::optional(size) : std::nullopt;
}

std::optional<FaultyPixelTable> CCalibrationRecord::GetFaultyPixels() const {
    // Guarantees that the slots read below lie within the record.
    if (!GetFaultyPixelBlockSize()) return std::nullopt;
    const std::array<std::int32_t, 3> counts = ParseNumbers(kCountsOffset, 3 * kCountSlot);
    FaultyPixelTable table;
    std::size_t offset = kListsOffset;
    for (std::size_t colour = 0; colour < 3; ++colour) {
        FaultyPixelList& list = table.colours[colour];
        const std::array<std::int32_t, 3> head = ParseNumbers(offset, kListHeadSlot);
        list.largestDeviation = static_cast<std::int16_t>(head[0]);
        list.smallestDeviation = static_cast<std::int16_t>(head[1]);
        offset += kListHeadSlot;
        for (std::int32_t i = 0; i < counts[colour]; ++i, offset += kPixelSlot) {
            const std::array<std::int32_t, 3> pair = ParseNumbers(offset, kPixelSlot);
            list.pixels.push_back({static_cast<std::uint16_t>(pair[0]), static_cast<std::int16_t>(pair[1])});
        }
    }
    table.flag = static_cast<std::uint16_t>(ParseNumbers(offset, kFlagSlot)[0]);
    return table;
}

std::size_t CCalibrationRecord::BuildFaultyPixelBlock(const FaultyPixelTable& table) {
    PutText(kHeaderSize, kFaultyPixelSignature);
    // The counts advance through 1034, 1038 and 1042 while the lists grow from 1046.
    std::size_t countOffset = kCountsOffset;
    std::size_t offset = kListsOffset;
    for (const FaultyPixelList& list : table.colours) {
        const auto pixels = std::span(list.pixels).first(std::min(list.pixels.size(), kMostFaultyPixels));
        countOffset = Print(countOffset, kCountSlot, "%3zu\n", pixels.size());
        offset = Print(offset, kListHeadSlot, "%3i\t%3i\n", std::clamp<int>(list.largestDeviation, 0, 999),
                       std::clamp<int>(list.smallestDeviation, 0, 999));
        for (const FaultyPixel& pixel : pixels) {
            // The limits keep the text within 10 bytes. 105 and -120 fill them; 105 and +5 take 9,
            // and the zero after them ends the parsing of that slot without harm.
            offset = Print(offset, kPixelSlot, "%4i\t%+3i\n", std::min<int>(pixel.column, 9999),
                           std::clamp<int>(pixel.deviation, -999, 999));
        }
    }
    // One digit has room here, so a larger flag is stored as 9.
    return Print(offset, kFlagSlot, "%1i\n", std::min<int>(table.flag, 9));
}
