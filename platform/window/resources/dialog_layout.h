// Places the controls of a dialog whose script gives no positions: labels beside their fields, check boxes
// below each other, groups in frames, OK and Cancel at the lower right.
#pragma once

#include <vector>

struct DialogTemplate;

// What the script said about a control's place.
enum class GivenPlace { Nothing, Size, All };

// `given` has one entry for each control. Controls with a place keep it; the others go below them.
// A dialog without a size gets the one that its controls need.
void LayOutDialog(DialogTemplate& dialog, const std::vector<GivenPlace>& given);
