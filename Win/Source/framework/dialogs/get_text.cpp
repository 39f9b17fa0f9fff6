/*
 * Runs a dialog with a prompt and one edit field, and can check the answer against the system's
 * ANSI code page. AskText stores the initial text, runs the dialog and returns what the exchange
 * left in m_text.
 */
#include "Win/Source/framework/dialogs/get_text.h"

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/code_pages.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr UINT kTemplate = 138;
constexpr UINT kText = 1005;
constexpr UINT kPrompt = 1025;

// Converts the text with 'x' for each character the code page lacks: under code page 1252, "Ж1"
// becomes "x1". Without a replacement the original is returned; otherwise the user accepts the
// converted text or gets an empty one.
CString CheckCharacters(const CString& text) {
    bool replaced = false;
    const CString converted = WideToMultiByteString(Utf8ToWide(text).c_str(), CP_ACP, 'x', &replaced);
    if (!replaced) return text;
    const char* reason = GetLocalizedString("Reason: The string contains unknown character(s).", 41945);
    return AskUseConvertedString(text, converted, reason) ? converted : CString();
}

}  // namespace

CGetText::CGetText(const CString& prompt, CWnd* parent, bool checkCharacters)
    : CThemeDialog(kTemplate, parent), m_prompt(prompt), m_checkCharacters(checkCharacters) {}

CString CGetText::AskText(const CString& initialText) {
    m_text = initialText;
    // An empty result may also mean that the user confirmed an empty field; callers can't tell the
    // two apart.
    if (DoModalWithAppDisabled(this) != IDOK) return {};
    return m_checkCharacters ? CheckCharacters(m_text) : m_text;
}

bool CGetText::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL});
    CThemeDialog::OnInitDialog();
    if (!m_caption.IsEmpty()) SetWindowText(m_caption);
    if (!m_okText.IsEmpty()) SetDlgItemText(IDOK, m_okText);
    if (!m_cancelText.IsEmpty()) SetDlgItemText(IDCANCEL, m_cancelText);
    // Shots may arrive meanwhile.
    LetUserTypeAlways(*GetDlgItem(kText));
    DlgItemFocusSelectAll(this, kText);
    // False keeps the focus on the edit field, where the text is selected.
    return false;
}

void CGetText::DoDataExchange(CDataExchange* exchange) {
    DDX_Text(exchange, kText, m_text);
    DDX_Text(exchange, kPrompt, m_prompt);
}
