#pragma once

#include "engine/foundation/streams/streamable.h"

// A day and a time of day, without a time zone.
class CDateTime : public CStreamable {
public:
    CDateTime() = default;
    CDateTime(std::uint16_t year, std::uint8_t month, std::uint8_t day, std::uint8_t hour,
              std::uint8_t minute, std::uint8_t second);

    // The reader of a single record leaves its last byte unread: keep dates in sized records (WriteSized).
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    std::uint16_t GetYear() const { return m_year; }
    std::uint8_t GetMonth() const { return m_month; }
    std::uint8_t GetDay() const { return m_day; }
    std::uint8_t GetHour() const { return m_hour; }
    std::uint8_t GetMinute() const { return m_minute; }
    std::uint8_t GetSecond() const { return m_second; }

    // Numbers that grow with the date and with the time of day.
    std::int32_t DateValue() const { return m_year * 10000 + m_month * 100 + m_day; }
    std::int32_t TimeValue() const { return m_hour * 3600 + m_minute * 60 + m_second; }
    bool IsEqual(const CDateTime& other) const;
    bool IsLess(const CDateTime& other) const;

private:
    std::uint16_t m_year = 0;
    std::uint8_t m_month = 0;
    std::uint8_t m_day = 0;
    std::uint8_t m_hour = 0;
    std::uint8_t m_minute = 0;
    std::uint8_t m_second = 0;
};
