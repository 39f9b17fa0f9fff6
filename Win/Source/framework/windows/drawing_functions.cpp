/*
 * Helps controls that draw their own items with colours, row backgrounds and text sizes.
 * DrawItemBackground saves the context's colours for its caller, fills the row and then draws the
 * selection frame over it. It leaves the fill colour set as background colour, so the caller has
 * to put the old one back after drawing its text.
 */
#include "Win/Source/framework/windows/drawing_functions.h"

#include "platform/window/drawing/look.h"

namespace {

COLORREF BlendTowards(int target, double factor, COLORREF colour) {
    // Written as a negation so that NaN is refused too. Otherwise the result is cut to a whole
    // number: halfway from 100 to 255 is 177.5, stored as 177.
    if (!(factor > 0 && factor <= 1)) return colour;
    const auto blend = [&](int channel) { return static_cast<int>(channel + factor * (target - channel)); };
    return RGB(blend(GetRValue(colour)), blend(GetGValue(colour)), blend(GetBValue(colour)));
}

}  // namespace

COLORREF LightenColor(double factor, COLORREF colour) {
    return BlendTowards(255, factor, colour);
}

COLORREF DarkenColor(double factor, COLORREF colour) {
    return BlendTowards(0, factor, colour);
}

COLORREF GetSelectedRowColor() {
    return Look::kButton;
}

void DrawItemSelectionFrame(const DRAWITEMSTRUCT* item, CDC* dc) {
    if (!item || !(item->itemState & ODS_SELECTED) || item->rcItem.IsRectEmpty()) return;
    const CBrush highlight(GetSysColor(COLOR_HIGHLIGHT));
    (dc ? dc : item->pDC)->FrameRect(item->rcItem, &highlight);
}

void DrawItemBackground(CDC* dc, const DRAWITEMSTRUCT* item, COLORREF& oldBackground, COLORREF& oldText,
                        COLORREF& fillColour) {
    // Without an item the three output colours stay unset, so the caller should initialise them.
    if (!item) return;
    if (!dc) dc = item->pDC;
    oldBackground = dc->GetBkColor();
    oldText = dc->GetTextColor();
    if (item->itemState & ODS_SELECTED)
        fillColour = GetSelectedRowColor();
    else if (item->itemAction & ODA_DRAWENTIRE)
        fillColour = GetSysColor(COLOR_WINDOW);
    // The old colours are read before this call, as it changes the background colour itself. The
    // frame has to follow it, or the fill would cover the frame.
    dc->FillSolidRect(item->rcItem, fillColour);
    dc->SetBkColor(fillColour);
    DrawItemSelectionFrame(item, dc);
}

std::unique_ptr<CRgn> GetClipRegion(CDC* dc) {
    auto region = std::make_unique<CRgn>();
    // GetClipRgn copies into a region that exists already, so an empty one is made first.
    region->CreateRectRgn(0, 0, 0, 0);
    return dc && dc->GetClipRgn(region.get()) >= 0 ? std::move(region) : nullptr;
}

int GetTextWidth(const CString& text, const CDC* dc) {
    return dc && !text.IsEmpty() ? dc->GetTextExtent(text).cx : 0;
}

int GetTextHeight(const CString& text, const CDC* dc) {
    return dc && !text.IsEmpty() ? dc->GetTextExtent(text).cy : 0;
}
