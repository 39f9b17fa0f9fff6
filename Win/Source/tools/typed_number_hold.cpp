#include "Win/Source/tools/typed_number_hold.h"

#include "Win/Source/tools/adjustment_window.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/edit.h"
#include "platform/window/user_beside_work.h"

CTypedNumberHold::CTypedNumberHold() {
    auto* field = dynamic_cast<CEdit*>(CWnd::GetFocus());
    const CAdjustmentWindow* window = field ? CAdjustmentWindow::FindTyped() : nullptr;
    if (!window) return;
    m_field = field->m_hWnd;
    m_text = field->GetWindowText();
    field->GetSel(m_start, m_end);
    if (m_text != window->GetWholeText()) field->SetWindowText(window->GetWholeText());
    LetUserTypeAlways(*field);
}

CTypedNumberHold::~CTypedNumberHold() {
    auto* field = dynamic_cast<CEdit*>(CWnd::FromHandle(m_field));
    if (!field || IsAppQuitting()) return;
    LetUserTypeAlways(*field, false);
    CAdjustmentWindow::NoteWholeText();
    if (field->GetWindowText() != m_text) field->SetWindowText(m_text);
    field->SetSel(m_start, m_end);
}
