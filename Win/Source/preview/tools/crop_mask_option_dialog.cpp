/*
 * Lets the user choose a mask colour or transparency. Both values are kept in members that start
 * from the constructor's arguments and change as the user works. The swatch is painted from the
 * colour member.
 */
#include "Win/Source/preview/tools/crop_mask_option_dialog.h"

#include "platform/window/dialogs/colour_dialog.h"
#include "platform/window/drawing/dc.h"

namespace {

constexpr UINT kTemplate = 2026;
constexpr UINT kSwatch = 1001;
constexpr UINT kColorButton = 1648;
constexpr UINT kTransparencyBox = 2015;

}  // namespace

CCropMaskOptionDialog::CCropMaskOptionDialog(COLORREF colour, bool transparent, CWnd* parent)
    : CThemeDialog(kTemplate, parent), m_crMaskColor(colour), m_bTransparent(transparent) {}

const MessageMap& CCropMaskOptionDialog::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {
                                    On::Clicked(kColorButton, &CCropMaskOptionDialog::OnChooseColor),
                                    On::Clicked(kTransparencyBox, &CCropMaskOptionDialog::OnTransparency),
                                });
    return map;
}

bool CCropMaskOptionDialog::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL, kColorButton});
    const bool takesFocus = CThemeDialog::OnInitDialog();
    CheckDlgButton(kTransparencyBox, m_bTransparent);
    // Called by hand, because setting the check box from code sends no click. It enables or
    // disables the colour controls to match.
    OnTransparency();
    return takesFocus;
}

void CCropMaskOptionDialog::OnTransparency() {
    m_bTransparent = IsDlgButtonChecked(kTransparencyBox) != 0;
    for (const UINT id : {kSwatch, kColorButton})
        GetDlgItem(id)->EnableWindow(!m_bTransparent);
}

void CCropMaskOptionDialog::OnChooseColor() {
    // Empties the shared custom colours, so that those of an earlier dialog are not offered again.
    CColorDialog::GetSavedCustomColors().fill(0);
    CColorDialog dialog(m_crMaskColor, CC_RGBINIT, this);
    // Cancelling the colour dialog keeps the former colour.
    if (dialog.DoModal() != IDOK) return;
    m_crMaskColor = dialog.GetColor();
    // The repaint comes back through OnDrawItem(), which fills the swatch with the new colour.
    GetDlgItem(kSwatch)->Invalidate();
}

void CCropMaskOptionDialog::OnDrawItem(int id, DRAWITEMSTRUCT* item) {
    if (id != kSwatch) return CThemeDialog::OnDrawItem(id, item);
    item->pDC->FillSolidRect(item->rcItem, m_crMaskColor);
}
