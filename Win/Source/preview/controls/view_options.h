#pragma once

// What Alt and a click on the grid or the overlay button ask, in the form and in the live video window.

#include <functional>

#include "platform/window/window.h"

// Alt is held, without Ctrl.
bool AreOptionsWanted();
void EditGridOptions(CWnd& owner, CSize largestStep);
// The dialog lists files with the extension, which becomes that of a file that `load` has taken.
void ChooseOverlayImage(CWnd& owner, CString& extension, const std::function<bool(const CString&)>& load);
