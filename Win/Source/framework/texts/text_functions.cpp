/*
 * Formats numbers, dates and status codes as text, and tests, trims or parses short texts. Both
 * date functions end in FormatDateTime, one with the current local time and one with the fields of
 * a record, whose weekday must be worked out first. The name functions share FindName, which gives
 * an empty text for a number outside its table. TrimSpaces and IntToRadixString write into what
 * the caller passes; the others return their result.
 */
#include "Win/Source/framework/texts/text_functions.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <span>

#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/time/date_time.h"

namespace {

constexpr const char* kCameraStates[] = {"kCameraOnline", "kCameraOffline", "kBankOnline", "kCameraError"};

// The place in the table is the status number, so a name put in between would shift those after
// it.
constexpr const char* kCaptureStatuses[] = {
    "kOkStatus",          "kRemoteCaptureStatus", "kBlackCalibrateStatus", "kDeviceFoundStatus",
    "kFWUpdateStatus",    "kCtrlOnlineStatus",    "kBusyStatus",           "kErrorStatus",
    "kOfflineStatus",     "kCameraUnknownStatus", "kNoCameraLinkStatus",   "kCtrlBatWarningStatus",
    "kUnsupportedDevice", "kRemoteSetupChanged",  "kCameraStatusChanged",
};

const char* FindName(std::span<const char* const> names, std::int32_t index) {
    return index >= 0 && static_cast<std::size_t>(index) < names.size()
               ? names[static_cast<std::size_t>(index)]
               : "";
}

// The month is checked here, but the weekday indexes its table directly and must be 0 to 6.
CString FormatDateTime(const LocalTime& time) {
    static constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                              "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const char* month = time.month >= 1 && time.month <= 12 ? kMonths[time.month - 1] : "???";
    return FormatCString("%s, %s %2d %02d:%02d:%02d %d", kDays[time.dayOfWeek], month, time.day, time.hour,
                         time.minute, time.second, time.year);
}

}  // namespace

char* IntToRadixString(std::uint32_t value, char* buffer, std::uint32_t radix) {
    if (radix < 2 || radix > 36) return nullptr;
    char* end = buffer;
    for (; value > 0; value /= radix)
        *end++ = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[value % radix];
    *end = 0;
    // The division yields the lowest digit first: 10 in radix 2 is written as "0101" and turned
    // into "1010".
    std::reverse(buffer, end);
    return buffer;
}

bool IsDigitsOnly(const CString& text) {
    return !text.IsEmpty() && text.SpanIncluding("0123456789").GetLength() == text.GetLength();
}

void TrimSpaces(std::string& text) {
    // For a text of blanks alone the search gives npos, so this erases everything. In the next
    // line npos + 1 wraps to 0, which is harmless on the empty text.
    text.erase(0, text.find_first_not_of(' '));
    text.erase(text.find_last_not_of(' ') + 1);
}

CString LocalizeString(const CString& text, char decimalPoint) {
    CString localized = text;
    // Each occurrence is replaced, not just the last: "1,234.5" becomes "1.234.5" for a full stop.
    if (decimalPoint == ',') localized.Replace('.', ',');
    if (decimalPoint == '.') localized.Replace(',', '.');
    return localized;
}

bool FloatsEqual(float a, float b) {
    // The tolerance is absolute. From 2 upwards only identical floats pass, while 1e-8 and 2e-8
    // count as equal. NaN equals nothing.
    return std::fabs(a - b) <= std::numeric_limits<float>::epsilon();
}

bool DoublesEqual(double a, double b) {
    return std::fabs(a - b) <= std::numeric_limits<double>::epsilon();
}

CString GetDateTimeText() {
    return FormatDateTime(GetLocalTime());
}

CString FormatRecordDateTime(const CDateTime& dateTime) {
    LocalTime time{.year = dateTime.GetYear(),
                   .month = dateTime.GetMonth(),
                   .day = dateTime.GetDay(),
                   .dayOfWeek = 0,
                   .hour = dateTime.GetHour(),
                   .minute = dateTime.GetMinute(),
                   .second = dateTime.GetSecond()};
    const bool isDate =
        time.year >= 1900 && time.month >= 1 && time.month <= 12 && time.day >= 1 && time.day <= 31;
    // The way through milliseconds and back computes the weekday. It must come before the year is
    // corrected, as only a full year passed the test above: year 126 becomes 2026 but keeps
    // weekday 0.
    if (isDate) time.dayOfWeek = ToLocalTime(ToUniversalMilliseconds(time)).dayOfWeek;
    if (time.year < 1900) time.year += 1900;
    return FormatDateTime(time);
}

const char* GetCameraStateName(std::int32_t state) {
    return FindName(kCameraStates, state);
}

const char* GetCaptureStatusName(std::int32_t status) {
    return FindName(kCaptureStatuses, status);
}

CString IntToString(int value) {
    return std::to_string(value);
}

int CStringToInt(const CString& text) {
    // Clamping keeps a number beyond the int range at its limit: "3000000000" gives 2147483647.
    return static_cast<int>(std::clamp<long>(std::strtol(text, nullptr, 10), INT_MIN, INT_MAX));
}

CString ReplaceHashSign(const CString& text, const CString& replacement) {
    const int position = text.Find('#');
    return position < 0 ? text : text.Left(position) + replacement + text.Mid(position + 1);
}

CString GetMessageGroupText(std::int32_t group, std::int32_t number) {
    constexpr std::int32_t kFirstScannerErrorString = 33000;
    if (group != kMessScannerErrors) return {};
    if (gMessageFactory) return gMessageFactory->GetMessage(group, number);
    // Without a factory the string table serves: number 1 is string 33000, number 5 is 33004.
    return GetLocalizedString("", kFirstScannerErrorString + number - 1);
}

CString FormatMegabytes(std::uint32_t bytes) {
    return FormatCString("%3.2f", bytes / 1048576.0);
}

CString FormatHoursMinutesSeconds(std::int32_t seconds) {
    // Hours do not wrap at a day: 90061 seconds give "25:01:01".
    return FormatCString("%02i:%02i:%02i", seconds / 3600, seconds / 60 % 60, seconds % 60);
}
