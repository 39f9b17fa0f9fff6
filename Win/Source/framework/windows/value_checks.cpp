/*
 * Turns typed text into numbers, compares them with limits and reports through message boxes. Both
 * field functions read text with ReadTypedNumber, so they agree on its value; ReadFieldInRange
 * stays silent, while CheckLeftField goes on to the range error box.
 */
#include "Win/Source/framework/windows/value_checks.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/foundation/application/application_services.h"

constexpr UINT kGeneralHelpContext = 16;

void ShowValueRangeError(double low, double high) {
    const char* format =
        GetLocalizedString("The value must be between %g and %g. Previous value substituted.", 41463);
    ShowMessageBox(FormatCString(format, low, high));
}

bool CheckValueRange(int value, int low, int high) {
    return CheckValueInRange(low, value, high);
}

bool CheckValueInRange(double low, double value, double high) {
    if (value >= low && value <= high) return true;
    ShowValueRangeError(low, high);
    return false;
}

double ReadTypedNumber(const CString& text) {
    std::string digits = text.String();
    std::ranges::replace(digits, ',', '.');
    // from_chars accepts neither leading spaces nor a plus sign. A text of nothing else is erased
    // whole and reads as 0.
    digits.erase(0, digits.find_first_not_of(" +"));
    double value = 0;
    // On failure the value stays 0. Fixed format stops at an exponent, so "1,5e3" gives 1.5; "inf"
    // and "nan" do parse, hence the check below.
    std::from_chars(digits.data(), digits.data() + digits.size(), value, std::chars_format::fixed);
    return std::isfinite(value) ? value : 0;
}

std::optional<double> ReadFieldInRange(double low, const CString& text, double high) {
    const double value = ReadTypedNumber(text);
    // An empty text reads as 0, which could lie within the limits, so it is refused by itself.
    if (text.IsEmpty() || value < low || value > high) return std::nullopt;
    return value;
}

void CheckLeftField(double low, const CString& text, double high) {
    if (!text.IsEmpty()) CheckValueInRange(low, ReadTypedNumber(text), high);
}

int ShowErrorBox(const char* text) {
    return ShowMessageBox(text, MB_ICONERROR);
}

int AskYesNo(const char* text) {
    return ShowMessageBoxHelp(text, MB_YESNO);
}

int AskOkCancel(const char* text) {
    return ShowMessageBoxHelp(text, MB_OKCANCEL);
}

int ShowMessageBoxHelp(const char* text, UINT type) {
    return ShowMessageBox(text, type, kGeneralHelpContext);
}
