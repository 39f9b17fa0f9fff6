#include "Win/Source/framework/dialogs/question_dialogs.h"

#include <algorithm>

#include "Win/Cross/Source/system/system_version.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/drawing/window_dc.h"

namespace {

constexpr UINT kTemplate = 297;
constexpr UINT kMessage = 1141;
constexpr int kTopMargin = 10;
constexpr int kButtonDistance = 10;

// With its line breaks.
int MeasureWrappedHeight(const CWnd& window, const CString& text, int width) {
    CClientDC dc(&window);
    CFont* former = dc.SelectObject(window.GetFont());
    CRect rect(0, 0, width, 0);
    dc.DrawText(text, &rect, DT_CALCRECT | DT_WORDBREAK | DT_NOPREFIX);
    dc.SelectObject(former);
    return rect.Height();
}

CRect GetPlaceInParent(const CWnd& control) {
    CRect place = control.GetWindowRect();
    control.GetParent()->ScreenToClient(&place);
    return place;
}

void SetTextUnlessEmpty(CWnd& window, const CString& text) {
    if (!text.IsEmpty()) window.SetWindowText(text);
}

// Systems with visual styles have the buttons closer to the text.
bool HasVisualStyles() {
    CString name;
    std::int32_t kind = 0;
    GetOSVersion(name, kind);
    return kind == kSystemWindowsXP || kind == kSystemServer2003 || kind == kSystemWindowsVista;
}

}  // namespace

COKCancel::COKCancel(const CString& message, CWnd* parent) : CDialog(kTemplate, parent), m_message(message) {}

bool COKCancel::OnInitDialog() {
    m_cancelButton.SubclassDlgItem(IDCANCEL, this);
    m_okButton.SubclassDlgItem(IDOK, this);
    m_cancelButton.SetThemeHelper(&m_themeHelper);
    m_okButton.SetThemeHelper(&m_themeHelper);
    CDialog::OnInitDialog();
    SetProgramIcon(*this);
    return true;
}

void COKCancel::DoDataExchange(CDataExchange* exchange) {
    CDialog::DoDataExchange(exchange);
    DDX_Text(exchange, kMessage, m_message);
    if (exchange->m_bSaveAndValidate) return;
    LayoutDialog();
    MessageBeep();
    ShowWindow(SW_SHOW);
    BringWindowToTop();
}

void COKCancel::LayoutDialog() {
    SetTextUnlessEmpty(*this, m_caption);
    SetTextUnlessEmpty(m_okButton, m_okText);
    SetTextUnlessEmpty(m_cancelButton, m_cancelText);

    const int messageHeight = LayoutMessage();
    const int top = kTopMargin + messageHeight + (HasVisualStyles() ? 1 : 8);
    const CSize okSize = m_okButton.GetWindowRect().Size();
    const CSize cancelSize = m_cancelButton.GetWindowRect().Size();
    const int width = GetClientRect().Width();
    const CWnd* message = GetDlgItem(kMessage);
    const int margin = message ? (width - message->GetClientRect().Width()) / 2 : kTopMargin;
    const int cancelLeft = width - margin - cancelSize.cx;
    m_cancelButton.MoveWindow(cancelLeft, top, cancelSize.cx, cancelSize.cy);
    m_okButton.MoveWindow(cancelLeft - kButtonDistance - okSize.cx, top, okSize.cx, cancelSize.cy);

    const CRect window = GetWindowRect();
    const int frame = window.Height() - GetClientRect().Height();
    SetWindowPos(nullptr, 0, 0, window.Width(), frame + top + okSize.cy + kTopMargin,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

// Returns the message's height.
int COKCancel::LayoutMessage() {
    CWnd* message = GetDlgItem(kMessage);
    if (!message) return 0;
    const int width = message->GetClientRect().Width();
    const CSize text = GetWindowTextExtent(m_message, message);
    // One line more than the text needs, for the words that don't fit at the ends of its lines.
    const int estimated = static_cast<int>(text.cy * (static_cast<double>(text.cx) / width + 1));
    const int wrapped = MeasureWrappedHeight(*message, m_message, width);
    // Several lines stand clear of the buttons.
    const int height = std::max(estimated, wrapped > text.cy ? wrapped + 8 : wrapped);
    message->MoveWindow((GetClientRect().Width() - width) / 2, kTopMargin, width, height);
    return height;
}

void COK::LayoutDialog() {
    COKCancel::LayoutDialog();
    CWnd* cancel = GetDlgItem(IDCANCEL);
    CWnd* ok = GetDlgItem(IDOK);
    if (!cancel || !ok) return;
    cancel->EnableWindow(false);
    cancel->ShowWindow(SW_HIDE);
    ok->MoveWindow(GetPlaceInParent(*cancel));
}

void CYesNo::LayoutDialog() {
    COKCancel::LayoutDialog();
    SetDlgItemText(IDCANCEL, GetLocalizedString("No", 41556));
    SetDlgItemText(IDOK, GetLocalizedString("Yes", 41557));
}

CGenericLabelDialog::CGenericLabelDialog(const CString& message, const CString& firstLabel,
                                         const CString& secondLabel, CWnd* parent)
    : CYesNo(message, parent), m_firstLabel(firstLabel), m_secondLabel(secondLabel) {}

void CGenericLabelDialog::LayoutDialog() {
    CYesNo::LayoutDialog();
    SetDlgItemText(IDCANCEL, m_secondLabel);
    SetDlgItemText(IDOK, m_firstLabel);
}

bool AskOKCancel(const char* caption, const char* text) {
    COKCancel dialog(CString(text), nullptr);
    dialog.m_caption = caption;
    return DoModalWithAppDisabled(&dialog) == IDOK;
}

bool AskOKCancelLocalized(const char* caption, std::int32_t stringId, const char* defaultText) {
    return AskOKCancel(caption, GetLocalizedString(defaultText, stringId));
}

static int ShowPlainBox(CWnd* owner, const char* text, UINT type) {
    return owner ? ShowMessageBoxEx(text, -1, nullptr, type, owner) : ShowMessageBox(text, type);
}

bool AskOKCancelMessage(CWnd* owner, const char* text) {
    return ShowPlainBox(owner, text, MB_OKCANCEL) == IDOK;
}

void ShowOKMessage(CWnd* owner, const char* text) {
    ShowPlainBox(owner, text, MB_OK);
}

bool AskYesNoMessage(CWnd* owner, const char* text, bool isYesDefault) {
    return ShowPlainBox(owner, text, isYesDefault ? MB_YESNO : MB_YESNO | MB_DEFBUTTON2) == IDYES;
}

int AskWithButtonLabels(const char* message, const char* firstLabel, const char* secondLabel, CWnd* owner) {
    const CKeepForegroundWindow foreground;
    CGenericLabelDialog dialog(message, firstLabel, secondLabel, owner);
    return static_cast<int>(dialog.DoModal());
}
