#include "Win/Source/framework/windows/value_checks.h"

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
