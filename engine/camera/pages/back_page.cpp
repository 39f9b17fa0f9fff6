/*
 * Moves dates and numbers between typed fields and the raw bytes of a page. Typed access from the
 * header ends in GetNumber and SetNumber, which add the page header and choose the accessor by
 * byte width.
 */
#include "engine/camera/pages/back_page.h"

#include "engine/foundation/time/date_time.h"

CDateTime CBackPage::Get(Date field) const {
    // The five single bytes start right after the two-byte year: for a date at 8 they are bytes 10
    // to 14.
    const Byte rest{field.offset + 2, 5};
    return {Get(Word{field.offset}), Get(rest, 0), Get(rest, 1), Get(rest, 2), Get(rest, 3), Get(rest, 4)};
}

void CBackPage::Set(Date field, const CDateTime& time) {
    Set(Word{field.offset}, time.GetYear());
    SetAll(Byte{field.offset + 2, 5},
           std::array{time.GetMonth(), time.GetDay(), time.GetHour(), time.GetMinute(), time.GetSecond()});
}

std::uint16_t CBackPage::SumBytes(std::size_t first, std::size_t last) const {
    std::uint16_t sum = 0;
    // The last offset is included, and the sum wraps at 65536.
    for (std::size_t offset = first; offset <= last; ++offset)
        sum += Get(Byte{offset});
    return sum;
}

std::uint32_t CBackPage::GetNumber(std::size_t offset, std::size_t size) const {
    offset += kHeaderSize;
    return size == 1 ? GetByte(offset) : size == 2 ? GetUInt16(offset) : GetUInt32(offset);
}

void CBackPage::SetNumber(std::size_t offset, std::size_t size, std::uint32_t value) {
    offset += kHeaderSize;
    if (size == 1) {
        SetByte(offset, static_cast<std::uint8_t>(value));
    } else if (size == 2) {
        SetUInt16(offset, static_cast<std::uint16_t>(value));
    } else {
        SetUInt32(offset, value);
    }
}
