/*
 * Ties the form's buttons to commands of the main menu through one table and keeps their check
 * marks in step with the windows they open. A click is looked up by control id, its command is
 * sent to the main window, and the button is then checked by whether the tool window is visible.
 * Offer uses the same table to show, enable or clear a button. Lookups that find nothing give
 * null, which the callers treat as nothing to do.
 */
#include "Win/Source/preview/controls/tool_buttons.h"

#include <algorithm>

#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/layout/panel_layout.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"

namespace {

struct Entry {
    ToolButton button;
    UINT control;
    UINT command;
};

// Searched by button and by control, and the first match wins, so neither may occur twice. A click
// on control 2016, for example, finds Histogram and sends command 33416.
constexpr Entry kEntries[] = {
    {ToolButton::Gradations, 33418, 32984},      {ToolButton::Histogram, 2016, 33416},
    {ToolButton::ColorCorrection, 33419, 32985}, {ToolButton::Texture, 1030, 32986},
    {ToolButton::BatchScan, 2022, 32988},        {ToolButton::Import, 2143, 33051},
    {ToolButton::Detail, 2021, 32987},           {ToolButton::Thumbnails, 32936, 32990},
    {ToolButton::Exposure, 32939, 32989},        {ToolButton::ColorInfo, 32940, 32991},
    {ToolButton::ScanToRawFile, 32773, 33032},
};

const Entry* Find(ToolButton button) {
    const Entry* entry = std::ranges::find(kEntries, button, &Entry::button);
    return entry != std::end(kEntries) ? entry : nullptr;
}

}  // namespace

CWnd* CToolButtons::GetControl(ToolButton button) const {
    const Entry* entry = Find(button);
    // Null also before the form has a window and while the application quits, so Check and Offer
    // then do nothing.
    return entry && m_form.m_hWnd && !IsAppQuitting() ? m_form.GetDlgItem(entry->control) : nullptr;
}

bool CToolButtons::OnClicked(UINT controlId) {
    const Entry* entry = std::ranges::find(kEntries, controlId, &Entry::control);
    if (entry == std::end(kEntries)) return false;
    // The second half of a double click would close what the first one has opened.
    constexpr std::uint64_t doubleClickTime = 400;
    // A click at 1000 ms runs the command; one on the same control at 1300 ms is only 300 ms later
    // and counts as the second half.
    const bool isSecondHalf =
        m_lastClicked == controlId && GetTickCount64() - m_lastClickTime < doubleClickTime;
    if (!isSecondHalf) RunCommand(entry->button);
    // RunCommand returns only after the command is done, and the command may have ended the
    // application. The tool windows must not be touched then.
    if (IsAppQuitting()) return true;
    // Zero lets a third quick click count as a new one, so clicks at 1000, 1300 and 1500 ms run
    // the command twice.
    m_lastClicked = isSecondHalf ? 0 : controlId;
    // Taken after the command, so that the time a slow command needs does not use up the 400 ms.
    m_lastClickTime = GetTickCount64();
    // The click has switched the button, also when the command was refused.
    const CToolWindows& windows = GetApp()->GetToolWindows();
    const ToolWindowEntry* window = windows.FindCommand(entry->command);
    Check(entry->button, window && windows.IsVisible(window->id));
    return true;
}

void CToolButtons::RunCommand(ToolButton button) {
    if (Find(button) && AfxGetMainWnd() && !IsAppQuitting())
        AfxGetMainWnd()->SendMessage(WM_COMMAND, Find(button)->command);
}

bool CToolButtons::HasWindow(ToolButton button) {
    const CToolWindows& windows = GetApp()->GetToolWindows();
    const ToolWindowEntry* entry = Find(button) ? windows.FindCommand(Find(button)->command) : nullptr;
    return entry && windows.Exists(entry->id);
}

void CToolButtons::Check(ToolButton button, bool checked) {
    if (const CWnd* control = GetControl(button)) m_form.CheckDlgButton(control->GetDlgCtrlID(), checked);
}

void CToolButtons::Offer(ToolButton button, bool offered) {
    CWnd* control = GetControl(button);
    if (!control) return;
    // Hiding also disables and unchecks. Whether the window exists is asked only at this moment,
    // so the grey state is as old as the last call.
    m_layout.SetShown(control, offered);
    m_layout.SetEnabled(control, offered && HasWindow(button));
    if (!offered) Check(button, false);
}

// BatchScan, Import, Exposure and ScanToRawFile are left as they are; they need calls of Offer of
// their own.
void CToolButtons::OfferCommon() {
    using enum ToolButton;
    for (const ToolButton button :
         {Gradations, Histogram, ColorCorrection, Texture, Detail, Thumbnails, ColorInfo})
        Offer(button, true);
}
