// How the view paints itself.

#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/form_codes.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/tools/color_info_pick_tool.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "Win/Source/preview/view/preview_grid.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"

namespace {

constexpr COLORREF kEmptyArea = Look::Grey(100);
constexpr COLORREF kSlideShowSurround = Look::Grey(0);
constexpr int kHintHeight = 32;

// With the image cut out of the clip region, its pixels are not painted over, which avoids
// flicker. An empty image cuts out nothing, and the whole window is filled. RestoreDC brings the
// former clip region back for later drawing.
void FillAround(CDC& dc, const CRect& window, const CRect& image, COLORREF colour) {
    const int saved = dc.SaveDC();
    dc.ExcludeClipRect(image);
    dc.FillSolidRect(window, colour);
    dc.RestoreDC(saved);
}

}  // namespace

void CPreview::OnDraw(CDC* dc) {
    if (m_bUsingShadowBuffer && !m_bShowShadowImage) {
        // Nothing is painted, not even the surround; the flag records that a paint is owed.
        m_bPaintSkipped = true;
        return;
    }
    // Adding the scroll position turns the client area into the coordinates of m_rcImage.
    const CRect window = GetClientRect() + GetScrollPosition();
    if (IsSlideShow()) {
        const CRect display = CenterRectOnRect(window, m_rcImage);
        // Without a picture the empty rectangle lets the surround cover the whole window.
        FillAround(*dc, window, m_bHasImage ? display : CRect(), kSlideShowSurround);
        if (m_bHasImage) DrawImage(*dc, display);
        return;
    }

    if (m_bHasImage) {
        DrawImage(*dc, m_rcImage);
    } else {
        // Only the visible part is filled, however far the image area reaches at a high zoom.
        dc->FillSolidRect(m_rcImage & window, kEmptyArea);
        dc->DrawFocusRect(m_rcImage);
    }
    if (HasOverlay()) {
        m_pOverlayImage->AlphaSetMax(m_nOverlayOpacity);
        m_pOverlayImage->Draw(*dc);
    }
    if (m_bHasImage && !FormHasState(kStateScanningToRawFiles)) DrawDecorations(*dc);
    if (ShowsOverlayHint()) DrawOverlayHint(*dc);
    // Last, since it also cuts off what sticks out of the image.
    FillAround(*dc, window, m_rcImage, Look::kPhotoSurround);
}

// The device context stretches only what is visible and invalid, and always onto the same pixels.
void CPreview::DrawImage(CDC& dc, const CRect& display) {
    CPreviewImageDIB& picture = m_bShowShadowImage ? m_ShadowImageDIB : m_ImageDIB;
    CRect crop = m_pCropTracker && m_bShowCropTracker && !IsSlideShow() ? m_pCropTracker->GetRect() : CRect();
    // Puts swapped sides in order: left 80 and right 20 become 20 and 80.
    crop.NormalizeRect();
    picture.DrawWhole(dc, display, crop);
    TraceOffScreenParamRects(&dc, picture.GetRect(), display);
    // InvalidateScanLines sets this flag again with the next lines.
    m_bLinesArriving = false;
}

void CPreview::DrawDecorations(CDC& dc) {
    if (m_bShowColorInfoPoints && GetPointTool()) GetPointTool()->DrawPoints(dc);
    // While the crop mask is shown, the tracker appears only as long as it is being dragged.
    if (m_pCropTracker && m_bShowCropTracker && (!IsCropMaskShown() || m_pCropTracker->IsTracking()))
        m_pCropTracker->Draw(dc);
    if (m_bShowGrid) DrawGrid(dc, m_rcImage.Size());
}

bool CPreview::ShowsOverlayHint() const {
    return m_bOverlayMode && !m_pOverlayImage;
}

void CPreview::DrawOverlayHint(CDC& dc) {
    const char* text =
        GetLocalizedString("Drag an image file to this location to use it as an overlay", 43106);
    constexpr std::uint32_t format = DT_CENTER | DT_WORDBREAK | DT_WORD_ELLIPSIS;
    CFont font;
    font.CreateFontIndirect({.lfHeight = kHintHeight, .lfWeight = FW_MEDIUM, .lfFaceName = "Arial"});

    // The saved state also holds the former font. RestoreDC selects that again before the local
    // font is destroyed, as GDI cannot delete a font that is still selected.
    const int saved = dc.SaveDC();
    dc.SelectObject(&font);
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(Look::Grey(m_bHasImage ? 200 : 150));
    CRect place = GetVisibleImageRect();
    dc.IntersectClipRect(place);
    // DT_CALCRECT changes the rectangle that it is given, so it gets a copy, and the text is still
    // centred in the full width.
    CRect needed = place;
    // Centres the text vertically: in a place 400 high, a text of 64 moves the top down by (400 -
    // 64) / 2 = 168. A text higher than the place starts above it and is clipped.
    place.top += (place.Height() - dc.DrawText(text, &needed, format | DT_CALCRECT)) / 2;
    dc.DrawText(text, &place, format);
    dc.RestoreDC(saved);
}
