/*
 * Routes the main menu's commands and shortcuts to whoever can carry them out, and sets the state
 * of their menu items. OnCmdMsg tries the receivers in a fixed order: a thumbnail window, the
 * Import command, the table of form commands, the tool windows, and last the message map of this
 * class. The same path serves both steps, Execute and Update. Since a shortcut can arrive without
 * its menu item having been updated, several handlers test their condition again before they act.
 */
#include "Win/Source/shell/commands/app_commands.h"

#include <algorithm>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/browser/properties/qvx_info_window.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/shell/commands/image_commands.h"
#include "Win/Source/shell/services.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "Win/Source/shell/tool_windows/arrangement.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"

namespace {

// Shortcuts also arrive from tool windows that stay enabled beside a dialog or a running command.
CPreviewWindow* GetFormIfFree() {
    // Null stands for "not now" as well as for "no window", so callers need only one test to
    // disable or ignore a command.
    return CBusyLock::IsBusy() || IsModalDialogOpen() ? nullptr : GetMainPreviewWindow();
}

// They disturb no work, and a name is typed beside it.
bool EditsTextOfField(UINT command) {
    constexpr UINT commands[] = {ID_EDIT_CUT, ID_EDIT_COPY, ID_EDIT_PASTE, ID_EDIT_CLEAR, ID_EDIT_SELECT_ALL};
    return std::ranges::count(commands, command) > 0;
}

// One function for both steps, so that a command runs under exactly the condition that enables its
// menu item.
void HandleFormCommand(const FormCommand& command, CommandStep step, CCmdUI* item) {
    // The text commands skip the test for a busy program or an open dialog, but they still need
    // the window.
    CPreviewWindow* form = EditsTextOfField(command.id) ? GetMainPreviewWindow() : GetFormIfFree();
    // A null isEnabled adds no condition of its own. The capture flow is required of every form
    // command, the text commands included.
    const bool enabled = form && form->GetCaptureFlow() && (!command.isEnabled || command.isEnabled(*form));
    if (step == CommandStep::Execute && enabled) command.run(*form);
    // The item may be null in any step but Update, so nothing below this line may run for Execute.
    if (step != CommandStep::Update) return;
    item->Enable(enabled);
    if (command.isChecked && form) item->SetCheck(command.isChecked(*form));
}

}  // namespace

// A command without a handler is grey.
const MessageMap& CAppCommands::GetMessageMap() const {
    static const MessageMap map(
        CCmdTarget::GetMessageMap(),
        {
            On::Command(kCommandHideTools, &CAppCommands::OnHideTools),
            On::Update(kCommandHideTools, &CAppCommands::OnUpdateHideTools),
            On::Command(kCommandRearrangeAll, &CAppCommands::OnRearrangeAll),
            On::Update(kCommandRearrangeAll, &CAppCommands::EnableIfFree),
            On::Command(ID_FILE_PRINT_SETUP, &CAppCommands::OnPageSetup),
            On::Update(ID_FILE_PRINT_SETUP, &CAppCommands::OnUpdatePageSetup),
            On::CommandRange(kFirstNeutralisationCommand, kLastNeutralisationCommand,
                             &CAppCommands::OnApplyPreset),
            On::UpdateRange(kFirstNeutralisationCommand, kLastNeutralisationCommand,
                            &CAppCommands::OnUpdateApplyPreset),
            On::Command(kCommandRaiseImportWindow, &CAppCommands::OnRaiseImportWindow),
            On::Update(kCommandRaiseImportWindow, &CAppCommands::EnableIfFree),
            On::CommandRange(kFirstInfoWindowCommand, kLastInfoWindowCommand,
                             &CAppCommands::OnRaiseInfoWindow),
            On::Command(ID_APP_ABOUT, &CAppCommands::OnAbout),
            On::Update(ID_APP_ABOUT, &CAppCommands::EnableIfFree),
        });
    return map;
}

bool CAppCommands::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    // False leaves the command to the application's own message map. Only Execute is filtered by
    // its code; an Update passes with any.
    if (code != 0 && step == CommandStep::Execute) return false;
    if (CIconWindow* browser = m_app.GetActiveThumbnailWindow();
        browser && CIconWindow::IsSelectionCommand(id))
        return browser->OnCmdMsg(id, code, step, item);
    // Whoever clicks on the main menu has left the Thumbnails window.
    if (id == ID_FILE_PRINT && GetFormIfFree() && m_app.GetToolWindows().IsVisible(ToolWindowId::Browser))
        return m_app.GetBrowserWindow()->OnCmdMsg(id, code, step, item);
    // Only Execute is caught here, so an Update of the same command goes on to the tool windows
    // below. While the program is busy the command is swallowed: true keeps it from being offered
    // to anyone else.
    if (id == kCommandImport && step == CommandStep::Execute) {
        if (GetFormIfFree()) m_app.ShowImportWindow();
        return true;
    }
    // A form command ends here even when it is disabled, so no later receiver can run it instead.
    if (const FormCommand* command = FindFormCommand(id)) {
        HandleFormCommand(*command, step, item);
        return true;
    }
    CToolWindows& tools = m_app.GetToolWindows();
    // A tool window that does not exist falls through to the message map.
    if (const ToolWindowEntry* window = tools.FindCommand(id); window && tools.Exists(window->id)) {
        // Import never gets here with Execute, as it was dealt with above; it must not be toggled
        // like the others.
        if (step == CommandStep::Execute) tools.Toggle(*window);
        // The Import window asks the back for its pictures.
        const bool isFree = id != kCommandImport || GetFormIfFree();
        if (step == CommandStep::Update) item->Enable(isFree && tools.CanToggle(*window));
        return true;
    }
    return CCmdTarget::OnCmdMsg(id, code, step, item);
}

void CAppCommands::OnUpdateHideTools(CCmdUI* item) {
    item->Enable(m_app.GetToolWindows().CanHideTools());
    item->SetCheck(!m_app.GetToolWindows().AreToolsShown());
}

void CAppCommands::OnHideTools() {
    m_app.GetToolWindows().ToggleAllTools();
}

void CAppCommands::EnableIfFree(CCmdUI* item) {
    // Less strict than GetFormIfFree: neither an open dialog nor a missing preview window disables
    // these commands.
    item->Enable(!CBusyLock::IsBusy());
}

void CAppCommands::OnRearrangeAll() {
    RearrangeAllWindows(m_app);
}

void CAppCommands::OnRaiseImportWindow() {
    if (CIconWindow* window = m_app.GetImportWindow()) window->ShowAndList();
}

void CAppCommands::OnRaiseInfoWindow(UINT id) {
    for (CWnd* window : CWnd::GetTopLevelWindows()) {
        auto* info = dynamic_cast<CQvxInfoWindow*>(window);
        // Each information window knows its own menu command. The first match is activated and
        // ends the search; if its window has gone, nothing happens.
        if (info && info->GetMenuCommand() == static_cast<std::int32_t>(id)) return info->Activate();
    }
}

// Only thumbnails are printed.
void CAppCommands::OnUpdatePageSetup(CCmdUI* item) {
    item->Enable(m_app.GetToolWindows().Exists(ToolWindowId::Browser) && !CBusyLock::IsBusy());
}

void CAppCommands::OnPageSetup() {
    RunWithAppDisabled([this] {
        m_app.OnFilePrintSetup();
        return 0;
    });
}

void CAppCommands::OnUpdateApplyPreset(CCmdUI* item) {
    CPreviewWindow* form = GetFormIfFree();
    item->Enable(form && ShowsCameraCapture(*form));
}

void CAppCommands::OnApplyPreset(UINT id) {
    CPreviewWindow* form = GetFormIfFree();
    // The command's place in its range selects the preset, and there may be none for it.
    const CNeutralization* preset =
        m_app.GetPreferences()->GetNeutralization(GetNeutralisationOfCommand(static_cast<std::int32_t>(id)));
    // The same condition as in the update handler, and the preset must exist. The three gains are
    // set in one call.
    if (preset && form && ShowsCameraCapture(*form))
        form->GetPreview()->SetNeutralGains(preset->GetGain(0), preset->GetGain(1), preset->GetGain(2));
}

// It asks the scanner, which may be in the middle of a scan.
void CAppCommands::OnAbout() {
    if (!CBusyLock::IsBusy()) CAboutDlg::Open(CAboutDlg::Mode::About);
}
