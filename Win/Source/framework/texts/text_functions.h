#pragma once

#include <cstdint>
#include <string>

#include "platform/base/string.h"

class CDateTime;

// Small functions on texts, numbers and dates.

// printf formats, always with a decimal point.
template <typename... Arguments>
CString FormatCString(const char* format, const Arguments&... arguments) {
    return FormatText(format, {FormatArgument(arguments)...});
}
template <typename... Arguments>
std::string FormatStdString(const char* format, const Arguments&... arguments) {
    return FormatCString(format, arguments...).String();
}

// The value's digits, none for 0. Radixes go from 2 to 36; null for others. The buffer needs 33 bytes.
char* IntToRadixString(std::uint32_t value, char* buffer, std::uint32_t radix);
bool IsDigitsOnly(const CString& text);
// Takes away blanks only.
void TrimSpaces(std::string& text);

// The program shows and reads numbers with a full stop, whatever the user's language.
constexpr char kDecimalPoint = '.';
// Puts the decimal point in place of a typed comma, or the other way round.
CString LocalizeString(const CString& text, char decimalPoint = kDecimalPoint);

// Equal as far as numbers of that size can tell values around 1 apart.
bool FloatsEqual(float a, float b);
bool DoublesEqual(double a, double b);
inline bool FloatsDiffer(float a, float b) {
    return !FloatsEqual(a, b);
}
inline bool DoublesDiffer(double a, double b) {
    return !DoublesEqual(a, b);
}

// "1.50" for one and a half MiB.
CString FormatMegabytes(std::uint32_t bytes);
// "01:02:05".
CString FormatHoursMinutesSeconds(std::int32_t seconds);

// "Sat, Dec 26 09:13:19 2026".
CString GetDateTimeText();
// Years below 1900 count from 1900. A date without a weekday of its own shows Sunday.
CString FormatRecordDateTime(const CDateTime& dateTime);

// Names for the log; empty for other numbers.
const char* GetCameraStateName(std::int32_t state);
const char* GetCaptureStatusName(std::int32_t status);

CString IntToString(int value);
// The number that the text begins with, 0 when there is none.
int CStringToInt(const CString& text);
// Only the first "#" is replaced.
CString ReplaceHashSign(const CString& text, const CString& replacement);
// The scanner's error texts (group 809), numbered from 1. Empty for other groups.
CString GetMessageGroupText(std::int32_t group, std::int32_t number);
