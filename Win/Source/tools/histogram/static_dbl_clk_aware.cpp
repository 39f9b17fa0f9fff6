/*
 * A label that is edited in place. A double click lays an edit box over it, after the parent has
 * been told and asked for the limits. When the box loses the focus, EndEdit checks the text, puts
 * it into the label and posts a message, upon which the parent reads the level back from the
 * label. m_editing tells whether the box is open, and makes a second call of BeginEdit or EndEdit
 * harmless.
 */
#include "Win/Source/tools/histogram/static_dbl_clk_aware.h"

#include <algorithm>

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/foundation/application/application_services.h"

namespace {

constexpr UINT kFirstEditorId = 7777;

}  // namespace

const CCamera* GetCameraForStops() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    if (!form) return nullptr;
    // The selected camera wins even if it has no raw processor; the result is then null, without
    // falling back to the other.
    const CCamera* camera = form->GetCurrentCamera() ? form->GetCurrentCamera() : form->GetCamera();
    return camera && camera->GetRawProcessor() ? camera : nullptr;
}

void CEditFocusAware::OnKillFocus(CWnd* winner) {
    CEdit::OnKillFocus(winner);
    m_label.EndEdit();
}

void CStaticDblClkAware::SetDigitsOnly(bool digitsOnly) {
    m_digitsOnly = digitsOnly;
    // The editor exists only after the first double click; CreateEditor applies the stored setting
    // then.
    if (m_editor.m_hWnd) m_editor.ModifyStyle(ES_NUMBER, digitsOnly ? ES_NUMBER : 0);
}

void CStaticDblClkAware::SetVisible(bool visible) {
    m_visible = visible;
    // An open editor stays when the label is to be visible anyway. Hiding the label drops what was
    // typed.
    if (!visible || !m_editing) HideEditor();
}

void CStaticDblClkAware::SetText(const CString& text) {
    if (GetWindowText() != text) SetWindowText(text);
}

// ---- Texts and levels

const CCamera* CStaticDblClkAware::GetCamera() const {
    return m_digitsOnly ? nullptr : GetCameraForStops();
}

void CStaticDblClkAware::ShowLevel(int level) {
    const CCamera* camera = GetCamera();
    if (!camera) return SetText(FormatCString("%d", level));
    // Level 0 has no logarithm, so it gets a fixed text, which ToLevel turns back into 0.
    SetText(level == 0 ? CString(kNoLight) : FormatCString("%4.1f", LevelToStops(*camera, level)));
}

int CStaticDblClkAware::ToLevel(const CString& text) const {
    if (text == kNoLight) return 0;
    const double value = ReadTypedNumber(text);
    // One step beyond either end is enough for Check to notice the excess: 9999 becomes 256. The
    // clamp comes before the cast because an int cannot hold every double.
    return GetCamera() ? StopsToLevel(*GetCamera(), value) : static_cast<int>(std::clamp(value, -1.0, 256.0));
}

std::optional<CString> CStaticDblClkAware::Check(const CString& text) const {
    std::string digits = text.String();
    // Separators are removed only for this test, so "-2,5" passes as "25" when stops are allowed.
    std::erase_if(digits,
                  [this](char c) { return c == '.' || c == ',' || c == ' ' || (c == '-' && !m_digitsOnly); });
    const bool isNumber = !digits.empty() && digits.find_first_not_of("0123456789") == std::string::npos;
    if (!isNumber && text != kNoLight) return {};

    const int level = ToLevel(text);
    // With a range of 0 to 190, a typed 300 is read as 256 and comes back as "190". A level within
    // the range keeps the text as typed.
    const int limited = std::clamp(level, m_range.low, m_range.high);
    if (limited == level) return text;
    return GetCamera() ? FormatCString("%.0f", LevelToStops(*GetCamera(), limited))
                       : FormatCString("%i", limited);
}

// ---- Editing

LRESULT CStaticDblClkAware::TellParent(LabelMessage message, LPARAM lParam) {
    return GetParent()->SendMessage(message, reinterpret_cast<WPARAM>(this), lParam);
}

void CStaticDblClkAware::OnLButtonDblClk(UINT flags, CPoint point) {
    if (m_editor.m_hWnd || CreateEditor()) BeginEdit();
}

bool CStaticDblClkAware::CreateEditor() {
    // The editors of several labels share one parent, so each takes the next free id.
    UINT id = kFirstEditorId;
    while (GetParent()->GetDlgItem(id))
        ++id;
    if (!m_editor.Create(WS_CHILD | WS_BORDER | WS_TABSTOP | ES_AUTOHSCROLL, GetClientRect(), GetParent(),
                         id))
        return false;
    m_editor.SetFont(GetFont());
    SetDigitsOnly(m_digitsOnly);
    return true;
}

void CStaticDblClkAware::BeginEdit() {
    if (!m_visible || m_editing) return;
    TellParent(kMessageLabelEditBegins);
    CRect place = GetWindowRect();
    // The editor is a child of the parent, not of the label, so it is placed in the parent's
    // coordinates.
    GetParent()->ScreenToClient(&place);
    place.InflateRect(2, 2);
    m_editor.MoveWindow(place);
    m_editor.SetWindowText(GetWindowText());
    // The full range applies if the parent leaves a question unanswered.
    m_range = {};
    TellParent(kMessageLabelMinimum, ToParameter(&m_range.low));
    TellParent(kMessageLabelMaximum, ToParameter(&m_range.high));
    m_editor.ShowWindow(SW_SHOW);
    m_editor.BringWindowToTop();
    m_editor.SetFocus();
    m_editor.SetSel(0, -1);
    ShowWindow(SW_HIDE);
    m_editing = true;
}

void CStaticDblClkAware::EndEdit() {
    if (!m_editing || IsAppQuitting()) return;
    TellParent(kMessageLabelEditEnds);
    HideEditor();
    const std::optional<CString> text = Check(m_editor.GetWindowText());
    // Text that is no number leaves the label as it was, and the parent hears of no change.
    if (!text || *text == GetWindowText()) return;
    SetWindowText(*text);
    // Posted, so that the focus change can finish before the parent acts. The label must have its
    // new text by then, as the parent reads it from there.
    GetParent()->PostMessage(kMessageLabelChanged, reinterpret_cast<WPARAM>(this));
}

void CStaticDblClkAware::CloseEditor() {
    if (!m_editing) return;
    SetText(m_editor.GetWindowText());
    HideEditor();
}

// The edit is over before the editor hides, since that takes its focus away.
void CStaticDblClkAware::HideEditor() {
    m_editing = false;
    if (m_editor.m_hWnd) m_editor.ShowWindow(SW_HIDE);
    WindowShow(this, m_visible);
}
