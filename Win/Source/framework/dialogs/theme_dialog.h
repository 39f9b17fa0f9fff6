#pragma once

#include <map>
#include <memory>

#include "platform/window/dialogs/dialog.h"
#include "platform/window/kits/button_st.h"
#include "platform/window/kits/xp_style_combo_box_st.h"

// The base of the program's small dialogs: it has the program's icon, and makes and owns themed buttons for
// its controls on demand.
class CThemeDialog : public CDialog {
public:
    using CDialog::CDialog;

    // Each returns the same object for the same control, or null. A plain button takes no theme helper.
    CButtonST* ThemeButton(UINT id, bool plain = false);
    CButtonST* ThemeButton(CWnd* button);
    CButtonST* FindThemedButton(UINT id) const;
    CButtonST* FindThemedButton(const CWnd* button) const;
    // Hands the object to the caller, or with `destroy` deletes it and leaves the plain control.
    std::unique_ptr<CButtonST> RemoveThemedButton(UINT id, bool destroy);

    bool OnInitDialog() override;

protected:
    void ThemeButtons(std::initializer_list<UINT> ids);

    CThemeHelperST m_themeHelper;

private:
    std::map<UINT, std::unique_ptr<CButtonST>> m_buttons;
};

// A dialog whose caller keeps its place from one run to the next.
class CRememberedDialog : public CThemeDialog {
public:
    using CThemeDialog::CThemeDialog;

    // On the screen; empty for the middle. It is updated when the dialog closes.
    void SetRememberedRect(const CRect& rect) { m_rememberedRect = rect; }
    const CRect& GetRememberedRect() const { return m_rememberedRect; }

    bool OnInitDialog() override;

protected:
    void OnDestroy() override;

private:
    CRect m_rememberedRect;
};

// Shows every kind of themed control side by side, for developers.
class CThemeTestDialog : public CThemeDialog {
public:
    explicit CThemeTestDialog(CWnd* parent = nullptr);
    bool OnInitDialog() override;

private:
    CXPStyleComboBoxST m_combo;
};
