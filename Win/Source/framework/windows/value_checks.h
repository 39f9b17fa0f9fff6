#pragma once

#include <optional>

#include "platform/base/string.h"
#include "platform/window/dialogs/message_box.h"

// Checks of what the user typed, and short forms of the usual message boxes.

void ShowValueRangeError(double low, double high);
// Both limits are allowed. Outside them the user is told.
bool CheckValueRange(int value, int low, int high);
bool CheckValueInRange(double low, double value, double high);

// The decimal number that a text begins with, or 0. A comma counts as the point.
double ReadTypedNumber(const CString& text);
// A field has two moments. While the user types, a number takes effect as soon as it lies within the limits;
// another one may only be half typed, and waits without a word. When the field is left, CheckLeftField tells
// the user of a number that was not taken, and the caller shows the one that counts.
std::optional<double> ReadFieldInRange(double low, const CString& text, double high);
void CheckLeftField(double low, const CString& text, double high);

// Each returns the pressed button.
int ShowErrorBox(const char* text);
int AskYesNo(const char* text);
int AskOkCancel(const char* text);
int ShowMessageBoxHelp(const char* text, UINT type);
