/*
 * Lays out scanner values in the buffer of CModePage and reads them back, for pages whose size
 * varies or whose fields need a rule. No value is kept outside the buffer, so accessors compute an
 * offset and work on the bytes there. Writes beyond the used length are dropped, so SetTable and
 * SetCount call Reserve before they set a value. Readers of counted entries put the buffer's real
 * length above the count stated in it.
 */
#include "engine/devices/pages/scanner_pages.h"

#include <algorithm>

namespace {

// The CCD page: three counts, then for each colour a header and its entries, then the flag.
constexpr std::size_t kCountsOffset = 15;
constexpr std::size_t kListsOffset = 21;
constexpr std::size_t kEntrySize = 4;
// 21 bytes up to the lists, three colour headers of 4 bytes and 2 bytes for the flag.
constexpr std::size_t kEmptyCcdPageSize = 35;
constexpr std::uint16_t kDefaultCentre = 4000;

constexpr std::size_t kFocusRecordsOffset = 12;
constexpr std::size_t kFocusRecordSize = 12;
constexpr std::size_t kMaxFocusRecords = 255;

constexpr std::size_t kConfFieldSize = 11;
constexpr std::size_t kConfFieldCount = 4;

}  // namespace

CModePageCCD::CModePageCCD() : CModePage(0x21, 0) {
    CModePageCCD::SetDefaults();
}

void CModePageCCD::SetDefaults() {
    // Comes first because it gives the page its length; the centre at 11 could otherwise lie
    // beyond the used length and be lost.
    SetTable({});
    SetCentre(kDefaultCentre);
    SetSecondValue(0);
}

std::size_t CModePageCCD::GetTotalCount() const {
    std::size_t total = 0;
    for (const FaultyPixelList& list : GetTable().colours)
        total += list.pixels.size();
    return total;
}

// With counts 2, 0 and 1 the red header is at 21 with entries at 25 and 29, the green header at
// 33, the blue one at 37 with its entry at 41, and the flag at 45.
FaultyPixelTable CModePageCCD::GetTable() const {
    FaultyPixelTable table;
    std::size_t offset = kListsOffset;
    for (std::size_t colour = 0; colour < table.colours.size(); ++colour) {
        FaultyPixelList& list = table.colours[colour];
        list.largestDeviation = GetInt16(offset);
        list.smallestDeviation = GetInt16(offset + 2);
        offset += kEntrySize;
        const std::size_t end = offset + kEntrySize * GetUInt16(kCountsOffset + 2 * colour);
        for (; offset < end && offset + kEntrySize <= GetUsedLength(); offset += kEntrySize)
            list.pixels.push_back({GetUInt16(offset), GetInt16(offset + 2)});
        // Moves on by the stated count even if the page ended sooner; what follows then lies
        // beyond the used length and reads as 0.
        offset = end;
    }
    table.flag = GetUInt16(offset);
    return table;
}

void CModePageCCD::SetTable(const FaultyPixelTable& table) {
    std::size_t total = 0;
    for (const FaultyPixelList& list : table.colours)
        total += list.pixels.size();
    // The centre and the second value lie before the lists and survive the resize.
    Reserve(kEmptyCcdPageSize + kEntrySize * total);

    std::size_t offset = kListsOffset;
    const auto append = [&](std::uint16_t first, std::int16_t second) {
        SetUInt16(offset, first);
        SetInt16(offset + 2, second);
        offset += kEntrySize;
    };
    for (std::size_t colour = 0; colour < table.colours.size(); ++colour) {
        const FaultyPixelList& list = table.colours[colour];
        SetUInt16(kCountsOffset + 2 * colour, static_cast<std::uint16_t>(list.pixels.size()));
        append(static_cast<std::uint16_t>(list.largestDeviation), list.smallestDeviation);
        for (const FaultyPixel& pixel : list.pixels)
            append(pixel.column, pixel.deviation);
    }
    SetUInt16(offset, table.flag);
}

void CModePageDrum::SetDefaults() {
    using enum DrumPosition;
    for (const DrumPosition which :
         {Home, WhiteCalibration, BlackCalibration, FrameIdentification, Shom, Fhom})
        SetPosition(which, -1);
}

CModePageFocus::CModePageFocus() : CModePage(0x23, 0) {
    // Makes the page 12 bytes long, so that the count byte at 11 exists.
    SetCount(0);
}

void CModePageFocus::SetDefaults() {
    SetCount(0);
}

std::size_t CModePageFocus::GetCount() const {
    // The min keeps a page shorter than 12 bytes from wrapping around. A stated count of 3 in a
    // page of 36 bytes leaves room for 24 bytes, thus 2 records.
    const std::size_t room = GetUsedLength() - std::min(GetUsedLength(), kFocusRecordsOffset);
    return std::min<std::size_t>(GetByte(kDataOffset), room / kFocusRecordSize);
}

void CModePageFocus::SetCount(std::size_t count) {
    count = std::min(count, kMaxFocusRecords);
    // Has to precede the count byte, which may not exist yet. Added records start as zeros.
    Reserve(kFocusRecordsOffset + kFocusRecordSize * count);
    SetByte(kDataOffset, static_cast<std::uint8_t>(count));
}

CModePageFocus::Record CModePageFocus::GetRecord(std::size_t index) const {
    if (index >= GetCount()) return {};
    const std::size_t offset = kFocusRecordsOffset + kFocusRecordSize * index;
    return {GetInt32(offset), GetInt32(offset + 4), GetInt32(offset + 8)};
}

void CModePageFocus::SetRecord(std::size_t index, const Record& record) {
    if (index >= GetCount()) return;
    for (std::size_t i = 0; i < record.size(); ++i)
        SetInt32(kFocusRecordsOffset + kFocusRecordSize * index + 4 * i, record[i]);
}

// Divides factor 1 by factor 0, or factor 7 by factor 6 if `reflective` is set, in whole numbers:
// 7 by 2 gives 3.
std::int32_t CModePageMotorConv::GetMotorRatio(bool reflective) const {
    const std::size_t first = reflective ? 6 : 0;
    const std::int32_t divisor = GetFactor(first);
    return divisor == 0 ? 0 : GetFactor(first + 1) / divisor;
}

void CModePageConf::SetDefaults() {
    for (std::size_t index = 0; index < kConfFieldCount; ++index)
        SetField(index, index == 0 ? "----------" : "");
}

std::string CModePageConf::GetField(std::size_t index) const {
    return GetText(kDataOffset + kConfFieldSize * index, kConfFieldSize - 1);
}

void CModePageConf::SetField(std::size_t index, std::string_view text) {
    // Cut to ten characters so that the eleventh byte of the slot stays zero. Index 1 starts at
    // 22.
    SetText(kDataOffset + kConfFieldSize * index, kConfFieldSize, text.substr(0, kConfFieldSize - 1));
}

// Memory that was never written has all bits set; bit 2 must not read as an option then.
bool CModePageRegistry::GetFlag(int bit) const {
    const int flags = GetByte(kDataOffset);
    if (bit == 2 && (flags & 0x80)) return false;
    return (flags >> bit & 1) != 0;
}

void CModePageRegistry::SetFlag(int bit, bool on) {
    // Replaces one bit and keeps the other two: with 1 stored, switching bit 2 on gives 5.
    const int others = GetByte(kDataOffset) & ~(1 << bit);
    SetByte(kDataOffset, static_cast<std::uint8_t>((others | int{on} << bit) & 0x07));
}
