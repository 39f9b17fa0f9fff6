// The themed buttons kit: push buttons, check boxes and radio buttons with icons that change with their
// state, and texts that explain them.
#pragma once

#include <memory>

#include "platform/window/controls/button.h"

// Returns what the desktop's theme offers. Windows hold one and share it with their buttons.
class CThemeHelperST {
public:
};

class CButtonST : public CButton {
public:
    // `in` shows while the mouse is over the button, or while a check box is checked; `out` otherwise, `in`
    // always without it. 0 removes the picture. The size is the icon's own, at most the button's, when none
    // is given.
    bool SetIcon(int in, int out = 0);
    bool SetIcon(int in, CSize inSize, int out = 0, CSize outSize = {});
    bool SetIcon(HICON in, HICON out = nullptr);

    void SetTooltipText(const char* text, bool activate = true);
    void SetTooltipText(int textId, bool activate = true);
    void ActivateTooltip(bool activate = true);

    // Frameless until the mouse is over it.
    void SetFlat(bool flat = true, bool repaint = true);
    // Whether it keeps a check state. Radio buttons do too.
    bool IsCheckBox() const;
    void SetCheck(int check, bool repaint = true);

protected:
    void PreSubclassWindow() override;

private:
    void ApplyToWindow();

    HICON m_iconIn = nullptr;
    HICON m_iconOut = nullptr;
    CSize m_sizeIn;
    CSize m_sizeOut;
    CString m_tooltip;
    bool m_tooltipActive = true;
    bool m_flat = false;
};

class CXPStyleButtonST : public CButtonST {
public:
    // The helper is not owned. Style 0 is a button, 1 and 2 are those of tool bars: flat.
    void SetThemeHelper(CThemeHelperST* helper, int style = 0);
    CThemeHelperST* GetThemeHelper() const { return m_helper; }

private:
    CThemeHelperST* m_helper = nullptr;
};
