// The preview window's side of the layout: its messages, and what other windows call.

#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/foundation/application/application_services.h"

// Goes through the layout, which remembers the wish. A control shown or hidden directly would be
// set back by the next arranging.
void CPreviewWindow::SetControlShown(CWnd* control, bool show) {
    m_pControls->layout.SetShown(control, show);
}

void CPreviewWindow::SetControlEnabled(CWnd* control, bool enable) {
    m_pControls->layout.SetEnabled(control, enable);
}

void CPreviewWindow::ApplyPendingLayout() {
    m_pControls->layout.ApplyPendingLayout();
}

// A picture that filled the view goes on filling it.
void CPreviewWindow::LayoutPreviewView() {
    if (IsAppQuitting()) return;
    // Must be asked before the picture is moved, because its new size changes the answer. When
    // true it also proves that m_pPreview is set, as the line after the arranging needs.
    const bool wasFitted = m_pCaptureFlow && m_pPreview && m_pPreview->IsFitted();
    m_pControls->layout.Arrange();
    if (wasFitted && !m_pPreview->IsScanRunning()) OnFitToWindow();
}

void CPreviewWindow::OnSize(UINT type, int width, int height) {
    CFormView::OnSize(type, width, height);
    LayoutPreviewView();
}

// Only the panel scrolls.
bool CPreviewWindow::OnScrollBy(CSize by, bool scroll) {
    const bool moved = CFormView::OnScrollBy(by, scroll);
    // The base class moves the child windows along, the picture too. Arranging puts that one back.
    if (moved) m_pControls->layout.Arrange();
    return moved;
}

void CPreviewWindow::OnLayoutButton(UINT id) {
    CPanelLayout& layout = m_pControls->layout;
    // A locked column ignores this call, so only unlocking hides it.
    if (id == FormItem::kLockPanel) return layout.SetToolColumnShown(false);
    // Maximizing can hide the button that was pressed, so the focus goes to the picture first.
    m_pPreview->SetFocus();
    layout.SetMaximized(!layout.IsMaximized());
    UpdateSaveAndCaptureButtons();
    m_pPreview->FitToPage();
    ShowZoomPercent();
}

void CPreviewWindow::TrackToolColumn(CPoint screen) {
    CPanelLayout& layout = m_pControls->layout;
    if (IsAppQuitting() || !layout.IsMaximized()) return;
    layout.SetToolColumnShown(layout.IsInToolStrip(screen));
}

void CPreviewWindow::OnMouseMove(UINT flags, CPoint point) {
    CPoint screen = point;
    // TrackToolColumn expects screen coordinates, while the message brings client ones.
    ClientToScreen(&screen);
    TrackToolColumn(screen);
    CFormView::OnMouseMove(flags, point);
}
