// The overview's overlay, and what is dropped on it.

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/live_video/live_video_view.h"
#include "engine/foundation/application/application_services.h"

bool CLiveVideoView::LoadOverlay(const CString& path, bool remember) {
    // The detail view has no owner, which is needed below.
    if (IsDetail() || path.IsEmpty()) return false;
    // The former overlay goes first, so a failed load leaves none.
    m_overlay.reset();
    auto overlay = std::make_unique<COverlayerImage>(*this);
    if (overlay->LoadOrTell(path)) m_overlay = std::move(overlay);
    // A failed load switches the overlay off. Without `remember` a successful one keeps the switch
    // as it was, so the image may be loaded but stay hidden.
    ShowOverlay(m_overlay && (remember || m_overlayShown));
    // After ShowOverlay, so that the owner's controls find the new state.
    m_owner->UpdateOverlayControls();
    if (m_overlay && remember && GetPreview()) GetPreview()->LoadOverlay(path, false);
    return m_overlay != nullptr;
}

void CLiveVideoView::ShowOverlay(bool show) {
    m_overlayShown = show;
    Invalidate(false);
}

void CLiveVideoView::SetOverlayOpacity(std::uint8_t opacity) {
    m_overlayOpacity = opacity;
    Invalidate(false);
}

void CLiveVideoView::OnSize(UINT type, int width, int height) {
    CWnd::OnSize(type, width, height);
    if (m_overlay) m_overlay->Place(true);
    Invalidate(false);
}

void CLiveVideoView::DrawOverlayHint(CDC& dc) const {
    constexpr std::uint32_t format = DT_CENTER | DT_WORDBREAK | DT_WORD_ELLIPSIS;
    const CString text =
        GetLocalizedString("Drag an image file to this location to use it as an overlay", 43106);
    CFont font;
    font.CreateFontIndirect({.lfHeight = 32, .lfWeight = FW_MEDIUM, .lfFaceName = "Arial"});
    dc.SelectObject(&font);
    dc.SetTextColor(RGB(200, 200, 200));
    dc.SetBkMode(TRANSPARENT);
    CRect place = GetClientRect();
    // A copy, because DT_CALCRECT changes the rectangle it is given.
    CRect needed = place;
    // The measuring call draws nothing and returns the text's height. Half of the rest goes above
    // it: in a view 300 high, a text of 96 starts at 102.
    place.top += (place.Height() - dc.DrawText(text, &needed, format | DT_CALCRECT)) / 2;
    dc.DrawText(text, &place, format);
}

// --- Drops ---

void CLiveVideoView::OnDropFiles(const DroppedFiles& files) {
    if (files.paths.empty()) return;
    // Of several files the first is taken.
    LoadOverlay(files.paths.front(), true);
    GetParent()->SetForegroundWindow();
}

DROPEFFECT CLiveVideoView::CLiveVideoOleDropTarget::OnDragOver(CWnd* window, COleDataObject* data, UINT keys,
                                                               CPoint point) {
    return data->IsDataAvailable(GetApp()->GetClipboardFormat()) ? DROPEFFECT_COPY : DROPEFFECT_NONE;
}

bool CLiveVideoView::CLiveVideoOleDropTarget::OnDrop(CWnd* window, COleDataObject* data, DROPEFFECT effect,
                                                     CPoint point) {
    // The main preview window carries out the drop, and this flag is set just for that call. The
    // former value is put back even if there is no such window or it declines, so that later drops
    // are not affected.
    const bool former = CPreview::ExchangeDropAsOverlay(true);
    const bool isTaken = GetMainPreviewWindow() && GetMainPreviewWindow()->DropOnPreview(data);
    CPreview::ExchangeDropAsOverlay(former);
    return isTaken;
}
