// How the keyboard moves in dialogs and forms. A dialog inside another one counts as part of it.
#pragma once

#include <vector>

#include "platform/window/window.h"

// The controls that Tab visits, in its order.
std::vector<CWnd*> GetTabStops(const CWnd& dialog);
// As Tab does: the whole text is selected.
void FocusByKey(CWnd& control);
void MoveFocus(const CWnd& dialog, bool backwards);
// The button that Return presses while no other button has the focus; null without one.
CWnd* FindDefaultButton(const CWnd& dialog);
// Shows which button Return would press now.
void ShowDefaultButton(CWnd& control);
