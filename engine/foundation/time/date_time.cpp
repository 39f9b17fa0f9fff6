/*
 * Stores a date and time as a binary record or as tagged values, and compares two of them. Read
 * and Write must keep the same order of fields, and both let the base class go first. Comparisons
 * use the two combined numbers, not the single fields.
 */
#include "engine/foundation/time/date_time.h"

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"

CDateTime::CDateTime(std::uint16_t year, std::uint8_t month, std::uint8_t day, std::uint8_t hour,
                     std::uint8_t minute, std::uint8_t second)
    : m_year(year), m_month(month), m_day(day), m_hour(hour), m_minute(minute), m_second(second) {}

void CDateTime::Read(CStream& stream) {
    CStreamable::Read(stream);
    m_year = stream.ReadUInt16();
    m_month = stream.ReadUInt8();
    m_day = stream.ReadUInt8();
    m_hour = stream.ReadUInt8();
    m_minute = stream.ReadUInt8();
    // The version must be known before the next step, which is why the base class reads first.
    m_second = stream.ReadUInt8();
    // Records of version 1 have this byte too, but their readers never took it.
    if (m_readVersion > 1) stream.ReadUInt8();
}

void CDateTime::Write(CStream& stream) const {
    CStreamable::Write(stream);
    stream.WriteUInt16(m_year);
    stream.WriteUInt8(m_month);
    stream.WriteUInt8(m_day);
    stream.WriteUInt8(m_hour);
    stream.WriteUInt8(m_minute);
    stream.WriteUInt8(m_second);
    // The byte that Read skips in records above version 1.
    stream.WriteUInt8(0);
}

void CDateTime::WriteTagged(CKeyCoder& coder) const {
    coder.WriteLong("Year", m_year);
    coder.WriteLong("Month", m_month);
    coder.WriteLong("Day", m_day);
    coder.WriteLong("Hour", m_hour);
    coder.WriteLong("Minute", m_minute);
    coder.WriteLong("Second", m_second);
}

void CDateTime::ReadTagged(CKeyCoder& coder) {
    m_year = static_cast<std::uint16_t>(coder.ReadLong("Year"));
    m_month = static_cast<std::uint8_t>(coder.ReadLong("Month"));
    m_day = static_cast<std::uint8_t>(coder.ReadLong("Day"));
    m_hour = static_cast<std::uint8_t>(coder.ReadLong("Hour"));
    m_minute = static_cast<std::uint8_t>(coder.ReadLong("Minute"));
    m_second = static_cast<std::uint8_t>(coder.ReadLong("Second"));
}

// 5 March 2024, 10:30:15 compares as 20240305 and 37815. This holds while each field stays in its
// calendar range.
bool CDateTime::IsEqual(const CDateTime& other) const {
    return DateValue() == other.DateValue() && TimeValue() == other.TimeValue();
}

bool CDateTime::IsLess(const CDateTime& other) const {
    // The time of day counts only when the dates are equal.
    if (DateValue() != other.DateValue()) return DateValue() < other.DateValue();
    return TimeValue() < other.TimeValue();
}
