#pragma once

// Asks how the area outside the crop is shown: darkened, or covered with a colour.

#include "Win/Source/framework/dialogs/theme_dialog.h"

class CCropMaskOptionDialog : public CThemeDialog {
public:
    explicit CCropMaskOptionDialog(COLORREF colour = RGB(255, 255, 255), bool transparent = true,
                                   CWnd* parent = nullptr);

    COLORREF GetMaskColor() const { return m_crMaskColor; }
    bool IsTransparent() const { return m_bTransparent; }

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnDrawItem(int id, DRAWITEMSTRUCT* item) override;

private:
    void OnChooseColor();
    void OnTransparency();

    COLORREF m_crMaskColor;
    bool m_bTransparent;
};

// Runs the dialog on the preferences' values; false when the user cancels (controls/view_commands.cpp).
bool EditCropMaskOptions(CWnd& owner);
