// The commands of the Edit menu.

#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/edit.h"

namespace {

// The window with the focus, when it is a field or a combo box that can be typed in; otherwise null.
CWnd* GetFocusedTextControl() {
    constexpr std::uint32_t comboKindBits = 3;
    CWnd* focus = IsAppQuitting() ? nullptr : CWnd::GetFocus();
    const bool takesText =
        dynamic_cast<CEdit*>(focus) ||
        (dynamic_cast<CComboBox*>(focus) && (focus->GetStyle() & comboKindBits) == CBS_DROPDOWN);
    return takesText ? focus : nullptr;
}

void SendToFocusedText(UINT message) {
    if (CWnd* control = GetFocusedTextControl()) control->SendMessage(message);
}

}  // namespace

void CPreviewWindow::EditClear() {
    SendToFocusedText(WM_CLEAR);
}

void CPreviewWindow::EditCopy() {
    SendToFocusedText(WM_COPY);
}

void CPreviewWindow::EditCut() {
    SendToFocusedText(WM_CUT);
}

void CPreviewWindow::EditPaste() {
    SendToFocusedText(WM_PASTE);
}

void CPreviewWindow::EditSelectAll() {
    CWnd* control = GetFocusedTextControl();
    if (!control || control->GetWindowText().IsEmpty()) return;
    if (auto* field = dynamic_cast<CEdit*>(control)) field->SetSel(0, -1);
    if (auto* comboBox = dynamic_cast<CComboBox*>(control)) comboBox->SetEditSel(0, -1);
}

// A caption or a name takes back its own typing. A number that is still being typed is the newest change of
// the picture, so it first becomes a step. One that changes nothing only goes from its field.
void CPreviewWindow::OnUndo() {
    if (CWnd* field = GetFocusedFieldToUndo()) {
        field->SendMessage(WM_UNDO);
        return;
    }
    for (CIconViewer* list : {CIconViewer::GetThumbnailsViewer(), CIconViewer::GetImportViewer()})
        if (list && list->TellOfLastDeed()) return;
    if (!m_pPreview) return;
    if (COutputSizeFields& fields = m_pControls->outputSize; fields.HasTypedText()) {
        // Before the first preview there may be no step to go back to.
        m_pPreview->RecordChange();
        if (!fields.CommitPendingEdit()) return;
    }
    m_pPreview->Undo();
}

void CPreviewWindow::OnRedo() {
    if (!m_pPreview) return;
    m_pControls->outputSize.CommitPendingEdit();
    m_pPreview->Redo();
}
