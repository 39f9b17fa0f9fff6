#include "Win/Source/framework/windows/window_functions.h"

#include <memory>

#include "platform/window/drawing/window_dc.h"

static std::unique_ptr<CThemeHelperST> sharedThemeHelper;

CSize GetWindowTextExtent(const CString& text, const CWnd* window) {
    if (!window) return {18, 18};
    CClientDC dc(window);
    CFont* former = dc.SelectObject(window->GetFont());
    const CSize size = dc.GetTextExtent(text.IsEmpty() ? "Hello World" : text);
    dc.SelectObject(former);
    return size;
}

bool FlashWindowOnce(CWnd* window, bool invert) {
    return window && window->FlashWindow(invert);
}

bool GetSpinRange32(const CSpinButtonCtrl* spinButton, int& lower, int& upper) {
    if (!spinButton) return false;
    spinButton->GetRange32(lower, upper);
    return true;
}

bool SetupThemedButton(CWnd* parent, UINT itemId, CXPStyleButtonST* button, int style, bool subclass) {
    if (!parent || !button || !parent->GetDlgItem(itemId)) return false;
    if (!sharedThemeHelper) sharedThemeHelper = std::make_unique<CThemeHelperST>();
    button->SetThemeHelper(sharedThemeHelper.get(), style);
    return !subclass || button->SubclassDlgItem(itemId, parent);
}

void FreeSharedThemeHelper() {
    sharedThemeHelper.reset();
}
