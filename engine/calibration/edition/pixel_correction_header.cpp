/*
 * Turns the header into bytes and back through one list of its fields, so that reading and writing
 * can't disagree on order or position. VisitFields walks that list, and Read and Write only supply
 * what happens to a field at its offset.
 */
#include "engine/calibration/edition/pixel_correction_header.h"

#include <algorithm>

#include "engine/camera/protocol/byte_order.h"

namespace {

// Calls visit(field, offset) for every number, in the order of the file.
template <class Header, class Visit>
void VisitFields(Header& h, Visit visit) {
    // Offsets are sums of the field sizes, so padding in the struct has no effect on the file. A
    // field added, moved or resized here shifts all that follow it.
    std::size_t offset = 0;
    const auto fields = [&](auto&... field) { ((visit(field, offset), offset += sizeof field), ...); };
    const auto array = [&](auto& values) { std::ranges::for_each(values, fields); };
    fields(h.magic, h.fileLength);
    array(h.reserved);
    fields(h.headerLength, h.flags, h.version, h.date.year, h.date.month, h.date.day, h.date.hour,
           h.date.minute, h.date.second, h.kernelShift, h.reservedAfterShift, h.width, h.height, h.xOffset,
           h.yOffset);
    array(h.farCorner);
    fields(h.blackRows, h.leftMargin, h.topMargin, h.firstBlackRow, h.temperature, h.checkSum);
    array(h.backValues);
    fields(h.rangeCount, h.reservedAfterCount, h.blackOffset, h.offsetGainOffset, h.rowKernelsOffset,
           h.defectsOffset, h.rowKernelSize);
    std::ranges::for_each(h.ranges, array);
}

}  // namespace

bool PixelCorrectionHeader::Read(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < kSize) return false;
    VisitFields(*this, [&]<class Field>(Field& field, std::size_t offset) {
        field = static_cast<Field>(ReadLittleEndian(bytes, offset, sizeof field));
    });
    return true;
}

std::vector<std::uint8_t> PixelCorrectionHeader::Write() const {
    // Bytes behind the last field stay zero. A headerLength of 512 gives 512 bytes, one of 100
    // still gives kSize.
    std::vector<std::uint8_t> bytes(std::max<std::size_t>(headerLength, kSize));
    VisitFields(*this, [&](auto field, std::size_t offset) {
        WriteLittleEndian(bytes, offset, sizeof field, field);
    });
    return bytes;
}
