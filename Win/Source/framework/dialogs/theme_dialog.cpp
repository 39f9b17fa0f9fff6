#include "Win/Source/framework/dialogs/theme_dialog.h"

#include "Win/Source/framework/windows/window_functions.h"

namespace {

constexpr UINT kTestTemplate = 415;
constexpr UINT kTestCombo = 1003;

}  // namespace

CButtonST* CThemeDialog::ThemeButton(UINT id, bool plain) {
    if (!GetDlgItem(id)) return nullptr;
    std::unique_ptr<CButtonST>& button = m_buttons[id];
    if (!button && plain) {
        button = std::make_unique<CButtonST>();
    } else if (!button) {
        auto themed = std::make_unique<CXPStyleButtonST>();
        themed->SetThemeHelper(&m_themeHelper);
        button = std::move(themed);
    }
    // The object outlives its control when the dialog runs a second time.
    if (button->m_hWnd || button->SubclassDlgItem(id, this)) return button.get();
    m_buttons.erase(id);
    return nullptr;
}

CButtonST* CThemeDialog::ThemeButton(CWnd* button) {
    return button ? ThemeButton(button->GetDlgCtrlID(), !dynamic_cast<CXPStyleButtonST*>(button)) : nullptr;
}

void CThemeDialog::ThemeButtons(std::initializer_list<UINT> ids) {
    for (const UINT id : ids)
        ThemeButton(id);
}

CButtonST* CThemeDialog::FindThemedButton(UINT id) const {
    const auto found = m_buttons.find(id);
    return found == m_buttons.end() ? nullptr : found->second.get();
}

CButtonST* CThemeDialog::FindThemedButton(const CWnd* button) const {
    return button ? FindThemedButton(button->GetDlgCtrlID()) : nullptr;
}

std::unique_ptr<CButtonST> CThemeDialog::RemoveThemedButton(UINT id, bool destroy) {
    auto entry = m_buttons.extract(id);
    if (!entry) return nullptr;
    if (!destroy) return std::move(entry.mapped());
    entry.mapped()->UnsubclassWindow();
    return nullptr;
}

bool CThemeDialog::OnInitDialog() {
    SetProgramIcon(*this);
    return CDialog::OnInitDialog();
}

bool CRememberedDialog::OnInitDialog() {
    const bool result = CThemeDialog::OnInitDialog();
    if (m_rememberedRect.IsRectEmpty()) return result;
    if (GetStyle() & WS_THICKFRAME) ResizeWindow(this, m_rememberedRect.Size());
    MoveWindowToStoredPosition(*this, m_rememberedRect.TopLeft());
    return result;
}

void CRememberedDialog::OnDestroy() {
    m_rememberedRect = GetWindowRect();
    CThemeDialog::OnDestroy();
}

CThemeTestDialog::CThemeTestDialog(CWnd* parent) : CThemeDialog(kTestTemplate, parent) {}

bool CThemeTestDialog::OnInitDialog() {
    m_combo.SubclassDlgItem(kTestCombo, this);
    m_combo.SetThemeHelper(&m_themeHelper);
    for (const char* item : {"h", "k", "l", "o", "k", "k", ""})
        m_combo.AddString(item);
    return CThemeDialog::OnInitDialog();
}
