/*
 * Passes a slider's mouse and key events on to its page, after the base class has handled them. A
 * press begins an adjustment, and the release ends it and has the preview rendered.
 */
#include "Win/Source/spare/compact_sheet/feed_back_slider_ctrl.h"

#include "Win/Source/preview/preview.h"
#include "engine/foundation/application/application_services.h"

CFeedBackSliderCtrl::Page* CFeedBackSliderCtrl::GetPage() const {
    // Page is no window class, so the cast goes sideways from the parent window to its other base
    // class.
    return IsAppQuitting() ? nullptr : dynamic_cast<Page*>(GetParent());
}

// Saturation has no notice of its own, so nothing is sent for it.
void CFeedBackSliderCtrl::NotifyParentPage() {
    Page* page = GetPage();
    if (page && m_index == Index::Contrast) page->OnContrastChange();
    if (page && m_index == Index::Brightness) page->OnBrightnessChange();
}

void CFeedBackSliderCtrl::OnLButtonDown(UINT flags, CPoint point) {
    CSliderCtrl::OnLButtonDown(flags, point);
    Page* page = GetPage();
    if (!page) return;
    if (CPreview* preview = GetPreview()) preview->CaptureDisplayGammaRamp();
    // The start curve must be noted before the adjustment begins, as the lookup table is reckoned
    // from it. Saturation needs none.
    if (m_index == Index::Contrast || m_index == Index::Brightness) page->BeginCurveChange(m_index);
    if (m_index != Index::None) page->SetAdjusting(true);
}

void CFeedBackSliderCtrl::OnLButtonUp(UINT flags, CPoint point) {
    CSliderCtrl::OnLButtonUp(flags, point);
    Page* page = GetPage();
    if (!page || m_index == Index::None) return;
    // Ended first, which also drops a pending update that the next line makes needless.
    page->SetAdjusting(false);
    if (CPreview* preview = GetPreview()) preview->UpdatePreview(0, false);
}

void CFeedBackSliderCtrl::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    CSliderCtrl::OnKeyDown(key, repeatCount, flags);
    if (Page* page = GetPage()) page->OnSliderKeyDown(key, repeatCount, flags);
}

void CFeedBackSliderCtrl::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    CSliderCtrl::OnKeyUp(key, repeatCount, flags);
    if (Page* page = GetPage()) page->OnSliderKeyUp(key, repeatCount, flags);
}
