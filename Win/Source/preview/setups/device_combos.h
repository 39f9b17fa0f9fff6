#pragma once

// Fills combo boxes with what the current device offers. The form's Type combo and the service and setup
// windows use it.

#include <cstdint>

class CComboBox;
enum FrameId : std::int32_t;

// The connected scanner's frames in their groups, each with its id as item data; with `withCustomize` after
// "Customize...". The frame that was selected stays so when it is still there, otherwise the first one is.
void FillFrameComboBox(CComboBox& combo, bool withCustomize);
// -1 when the combo lacks the frame.
int FindFrameComboIndex(const CComboBox& combo, FrameId frameId);

// "Preview", then the capture types by their numbers. Nothing is selected afterwards.
void FillCaptureTypeComboBox(CComboBox& combo);

// "Quality", "Speed" and "True resolution"; the item data says whether the scanner offers it.
void FillQualityComboBox(CComboBox* combo);
