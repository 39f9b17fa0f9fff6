// The keys of a browser window. The program's shortcuts have had their turn when these are asked.
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/tool_buttons.h"
#include "Win/Source/shell/busy.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr UINT kKeypad1 = VK_NUMPAD0 + 1;
constexpr UINT kUpdateCommand = 33503;

bool IsNavigationKey(UINT key) {
    return key >= VK_PRIOR && key <= VK_DOWN;
}

}  // namespace

bool CIconWindow::PreTranslateMessage(MSG* message) {
    m_editTip.RelayEvent(message);
    m_iconTip.RelayEvent(message);
    if (IsAppQuitting()) return false;
    const auto key = static_cast<UINT>(message->wParam);
    if ((message->message == WM_KEYDOWN || message->message == WM_SYSKEYDOWN) && HandleLocationKey(key))
        return true;
    // In a field the shortcut of the same key selects the text.
    const bool selectsAll = message->message == WM_KEYDOWN && (key == 'A' || key == kKeypad1) &&
                            IsControlKeyDown() && !IsShiftKeyDown() && !IsAltKeyDown();
    if (selectsAll && !dynamic_cast<CEdit*>(GetFocus())) return PassToViewer('A');
    return CToolWindow::PreTranslateMessage(message);
}

bool CIconWindow::IsTextInputFocused() const {
    return IsFocusWindow(&m_sortCombo) || IsFocusWindow(&m_sizeCombo) || IsFocusWindow(&m_locations);
}

bool CIconWindow::HandleLocationKey(UINT key) {
    using Kind = CLocationComboBox::Kind;
    if (!IsControlKeyDown()) return false;
    if (NoteLateLocation(key)) return true;
    if (IsAltKeyDown()) {
        const bool isFavourite = key >= '1' && key <= '9';
        if (isFavourite) SelectLocation(Kind::Favourite, static_cast<int>(key - '0'));
        // Without such a favourite a field would take the digit in the place of its text.
        return isFavourite;
    }
    if (key == VK_NUMPAD9 || (key == '8' && IsShiftKeyDown())) {
        CToolButtons::RunCommand(IsShiftKeyDown() ? ToolButton::Import : ToolButton::Thumbnails);
        return true;
    }
    if (!IsShiftKeyDown()) return false;
    if (key == 'L' || key == VK_SEPARATOR) return SelectLocation(Kind::Choose);
    return (key == 'O' || key == VK_DIVIDE) && SelectLocation(Kind::Explore);
}

bool CIconWindow::HandleKeyDown(MSG* message) {
    const auto* combo = dynamic_cast<CComboBox*>(GetFocus());
    if (!GetIconViewer() || (combo && combo->GetDroppedState()) || IsPopupOpen()) return false;
    const auto key = static_cast<UINT>(message->wParam);
    if (IsWithinText(key)) return true;
    // Elsewhere this key takes a picture, which nobody wants who looks at thumbnails.
    if (key == VK_F5) {
        OnMenuCommand(kUpdateCommand);
        return true;
    }
    if (key == VK_BACK || key == VK_DELETE || key == 'A') return HandleEditingKey(key);
    if (key == VK_RETURN || IsNavigationKey(NumpadKeyToArrowKey(key))) return HandleNavigationKey(*message);
    return CToolWindow::HandleKeyDown(message);
}

// A name that is typed or scanned while the list has the keyboard would approve pictures with its "a", and
// open one with Return.
bool CIconWindow::IsWithinText(UINT key) {
    constexpr std::uint64_t longestPause = 700;
    if (dynamic_cast<CEdit*>(GetFocus()) || IsControlKeyDown() || IsAltKeyDown()) return false;
    const std::uint64_t now = GetTickCount64();
    const bool isWithinText = now - m_lastLetter < longestPause;
    const bool isLetter = (key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z');
    const bool isApproval = key == 'A' && !IsShiftKeyDown();
    if (isLetter && (isWithinText || !isApproval)) m_lastLetter = now;
    return isWithinText && (isLetter || key == VK_SPACE || key == VK_RETURN);
}

bool CIconWindow::HandleEditingKey(UINT key) {
    if (IsFocusWindow(&m_nameEdit) && key != 'A' && !m_nameEdit.HasOwnUndo()) return true;
    if (dynamic_cast<CEdit*>(GetFocus())) return false;
    // With Ctrl it was a shortcut.
    return IsControlKeyDown() || (!IsShiftKeyDown() && PassToViewer(key));
}

bool CIconWindow::HandleNavigationKey(MSG& message) {
    const auto key = static_cast<UINT>(message.wParam);
    const UINT arrow = NumpadKeyToArrowKey(key);
    if (IsFocusWindow(m_viewer.get()))
        return IsControlKeyDown() || ((arrow == key || IsShiftKeyDown()) && PassToViewer(arrow));
    if (key != VK_RETURN) return false;
    if (IsFocusWindow(&m_searchEdit)) {
        // The field keeps the keyboard: elsewhere the next letter would be a command.
        OnSearch();
        m_searchEdit.SetSel(0, -1);
        return true;
    }
    if (IsFocusWindow(&m_nameEdit)) {
        // The next name takes its place, whether it is typed or comes from a barcode reader.
        EnterName();
        return true;
    }
    if (!GetFocus() || !IsEnterAsTabControl(GetFocus()->GetDlgCtrlID())) return true;
    message.wParam = VK_TAB;
    return false;
}

bool CIconWindow::PassToViewer(UINT key) {
    m_viewer->OnKeyDown(key, 1, 0);
    return true;
}
