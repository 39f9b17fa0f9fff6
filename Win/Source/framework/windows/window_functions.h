#pragma once

#include "platform/window/controls/spin_button.h"
#include "platform/window/kits/button_st.h"

// Small functions on windows and controls. All accept null.

// In the window's font. An empty text is as large as "Hello World"; without a window it is 18 x 18.
CSize GetWindowTextExtent(const CString& text, const CWnd* window);

// Asks for the user's attention. Answers whether the window was active.
bool FlashWindowOnce(CWnd* window, bool invert);

// False, and nothing changed, without a control.
bool GetSpinRange32(const CSpinButtonCtrl* spinButton, int& lower, int& upper);

// Gives the button the theme helper that the whole program shares, which the first call makes, and lets it
// take over the parent's control when asked to. False when there is no such control.
bool SetupThemedButton(CWnd* parent, UINT itemId, CXPStyleButtonST* button, int style, bool subclass);
// Only after the buttons that share it are gone.
void FreeSharedThemeHelper();
