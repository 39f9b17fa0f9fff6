#pragma once

#include "platform/window/dialogs/message_box.h"

// Checks of what the user typed, and short forms of the usual message boxes.

void ShowValueRangeError(double low, double high);
// Both limits are allowed. Outside them the user is told.
bool CheckValueRange(int value, int low, int high);
bool CheckValueInRange(double low, double value, double high);

// Each returns the pressed button.
int ShowErrorBox(const char* text);
int AskYesNo(const char* text);
int AskOkCancel(const char* text);
int ShowMessageBoxHelp(const char* text, UINT type);
