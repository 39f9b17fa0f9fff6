#include "Win/Source/tools/typed_number_hold.h"

#include "Win/Source/tools/adjustment_window.h"
#include "common/scope_exit.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/edit.h"
#include "platform/window/user_beside_work.h"

CTypedNumberHold::CTypedNumberHold(Values values) : m_values(values) {
    const CAdjustmentWindow* window = CAdjustmentWindow::FindTyped();
    if (!window || s_isHeld) return;
    s_isHeld = true;
    auto& field = dynamic_cast<CEdit&>(*CWnd::GetFocus());
    m_field = field.m_hWnd;
    m_text = field.GetWindowText();
    field.GetSel(m_start, m_end);
    m_isTyping = IsUserInAMove(kWithinText);
    if (!m_isTyping || m_values == Values::OfSamePicture) return;
    if (m_text != window->GetWholeText()) field.SetWindowText(window->GetWholeText());
    LetUserTypeAlways(field);
}

CTypedNumberHold::~CTypedNumberHold() {
    if (!m_field) return;
    const ScopeExit end([] { s_isHeld = false; });
    auto* field = dynamic_cast<CEdit*>(CWnd::FromHandle(m_field));
    if (!field || IsAppQuitting()) return;
    if (m_values == Values::OfAnotherPicture) {
        LetUserTypeAlways(*field, false);
        CToolWindow::NoteWholeText();
    }
    if (m_isTyping && field->GetWindowText() != m_text) field->SetWindowText(m_text);
    // The first digit replaces what is selected, whatever has come there.
    const bool isSelected = !m_isTyping && m_start != m_end;
    isSelected ? field->SetSel(0, -1) : field->SetSel(m_start, m_end);
}
