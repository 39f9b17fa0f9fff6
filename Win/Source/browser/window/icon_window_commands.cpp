// The commands of a browser window, from its buttons, its menu bar and the viewer's context menu.
#include <algorithm>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/browser/window/preserve_z_order.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/menu_functions.h"

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/shell/services.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

using namespace Viewer;

constexpr UINT kPrint = ID_FILE_PRINT;
// The limit itself still passes without a question: 15 selected pictures open at once, 16 ask
// first.
constexpr std::int32_t kMostWindowsWithoutAsking = 15;

// One row links a command id with the button that stands for it, so that menu, shortcut and button
// end in the same RunCommand.
struct WindowCommand {
    UINT id;
    // The button that does the same; 0 for none.
    UINT button = 0;
};

// This table drives the registration of handlers, the test for selection commands and the way from
// a button back to its command. A new row gets its handlers by itself, but also needs a case in
// RunCommand or RunLongCommand, since an id without one is taken for a preset. The order counts
// where two rows share a button: a search by button finds the first.
constexpr WindowCommand kCommands[] = {
    {kProperties, kPropertiesButton},
    {kShow, kShowButton},
    {kSave, kSaveOrLoadButton},
    {kLoad, kSaveOrLoadButton},
    {kUpdate, kUpdateButton},
    {kDelete, kDeleteButton},
    {kApprove, kApproveButton},
    {kModify, kModifyButton},
    {kPrint},
    {kPrintAll},
    {kPrintSelected},
    {kCreatePreset},
    {kProcess},
    {kUnprocess},
};

bool IsPreset(UINT id) {
    return id >= kFirstPreset && id <= kLastPreset;
}

// What it does with the selected files can't be seen from their thumbnails.
bool WorksOnFiles(UINT id) {
    constexpr UINT commands[] = {kProperties, kSave,         kDelete,  kApprove,
                                 kModify,     kCreatePreset, kProcess, kUnprocess};
    // Presets are a range of ids and have no rows of their own, so each such test asks for them
    // separately.
    return IsPreset(id) || std::ranges::count(commands, id) > 0;
}

}  // namespace

// A single command is registered as a range whose first and last id are the same, so one helper
// serves both the presets and the table. Each id gets a handler that runs it and one that greys
// it.
void CIconWindow::AddCommandHandlers(std::vector<MessageMapEntry>& entries) {
    const auto add = [&entries](UINT first, UINT last) {
        entries.push_back(On::CommandRange(first, last, &CIconWindow::OnMenuCommand));
        entries.push_back(On::UpdateRange(first, last, &CIconWindow::OnUpdateCommand));
    };
    add(kFirstPreset, kLastPreset);
    for (const WindowCommand& command : kCommands) {
        add(command.id, command.id);
        if (command.button != 0) entries.push_back(On::Clicked(command.button, &CIconWindow::OnButton));
    }
}

// Load and Update count here too, although they need no selection. RunCommand relies on this test
// to ignore ids that are neither in the table nor presets.
bool CIconWindow::IsSelectionCommand(UINT id) {
    return IsPreset(id) || std::ranges::count(kCommands, id, &WindowCommand::id) > 0;
}

// --- What can be chosen ---

bool CIconWindow::IsCommandEnabled(UINT id) const {
    CThumbnailHandlerPC* handler = GetThumbnailHandler();
    // While the program is quitting or busy, or has no handler, everything is off, including the
    // commands that need no selection.
    if (!handler || IsAppQuitting() || CBusyLock::IsBusy()) return false;
    const bool hasSelection = handler->GetFirstSelected() != nullptr;
    // The state is worked out only in the cases that call this. The Import window never asks its
    // handler for it and gets a default-constructed one.
    const auto captures = [&] {
        return m_isImport ? CThumbnailHandler::SelectionState()
                          : handler->GetSelectionState(JobScope::kSelected, RawSourceKind::kCameraCapture);
    };
    // All presets share the case of kCreatePreset, so they are available exactly when a new one
    // could be made from the selection.
    switch (IsPreset(id) ? UINT{kCreatePreset} : id) {
        case kLoad:
        case kUpdate:
            return true;
        case kSave:
            return hasSelection && !m_isImport;
        case kPrintAll:
            return handler->GetImageCount() > 0;
        case kModify:
            // The button's own state is the measure here, so the menu item follows whatever has
            // enabled or disabled the button.
            return DlgItemIsEnabled(this, kModifyButton);
        case kCreatePreset:
            return captures().hasSourceKind;
        case kProcess:
            return captures().hasUnprocessed;
        case kUnprocess:
            return captures().hasProcessed;
        default:
            return hasSelection;
    }
}

void CIconWindow::OnUpdateCommand(CCmdUI* item) {
    // Closing is no command of the table. Without the exception it would reach the default case,
    // and be grey with nothing selected or during work.
    item->Enable(item->m_nID == kCommandCloseWindow || IsCommandEnabled(item->m_nID));
}

void CIconWindow::OnInitMenuPopup(CMenu* popup, UINT index, bool systemMenu) {
    CToolWindow::OnInitMenuPopup(popup, index, systemMenu);
    // The system menu is left to the base class.
    if (systemMenu || !popup) return;
    // The presets are copied in before the update, so that the fresh items get their state as
    // well.
    RefreshNeutralizeMenu(*popup);
    UpdateMenuItems(*popup);
}

// The main menu keeps the list of presets.
void CIconWindow::RefreshNeutralizeMenu(CMenu& popup) const {
    // Only a popup that holds kCreatePreset itself has the list; others stay as they are.
    if (!m_isImport && MenuFindCommandPos(&popup, kCreatePreset) >= 0)
        CopyMenuItems(FindMenuOfCommand(nullptr, kCreatePreset), &popup, 1);
}

bool CIconWindow::IsContextItemEnabled(UINT id, std::int32_t clickedIndex) const {
    // The clicked picture decides this one, even when others in the selection could be
    // unprocessed.
    if (id == kUnprocess && m_viewer->IsUnprocessedIcon(clickedIndex)) return false;
    const WindowCommand* command = std::ranges::find(kCommands, id, &WindowCommand::id);
    // A command with a button follows that button. Of the rest, those of the table and the presets
    // follow IsCommandEnabled, and foreign ids stay enabled.
    if (command != std::end(kCommands) && command->button != 0)
        return DlgItemIsEnabled(this, command->button);
    return !IsSelectionCommand(id) || IsCommandEnabled(id);
}

// Items are only greyed here and never enabled again, so the menu has to arrive with its items
// enabled. Submenus are handled by the same method with the same clicked picture.
void CIconWindow::UpdateContextMenu(CMenu& menu, std::int32_t clickedIndex) {
    RefreshNeutralizeMenu(menu);
    for (int position = 0; position < menu.GetMenuItemCount(); ++position) {
        if (CMenu* popup = menu.GetSubMenu(position))
            UpdateContextMenu(*popup, clickedIndex);
        else if (!IsContextItemEnabled(menu.GetMenuItemID(position), clickedIndex))
            menu.EnableMenuItem(position, MF_BYPOSITION | MF_DISABLED | MF_GRAYED);
    }
}

// --- Carrying them out ---

LRESULT CIconWindow::WindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    // The menu comes as a pointer in wParam and the clicked index in lParam. The message then
    // still goes on to the base class.
    if (message == kMessageUpdateContextMenu && !IsAppQuitting())
        UpdateContextMenu(*FromParameter<CMenu>(wParam), static_cast<std::int32_t>(lParam));
    // A real click has key flags in place of the viewer.
    const bool isFromViewer =
        message == WM_RBUTTONDOWN && FromParameter<CIconViewer>(wParam) == m_viewer.get();
    if (!isFromViewer) return CToolWindow::WindowProc(message, wParam, lParam);
    // In such a message lParam carries the command id, not a position, so the base class must not
    // see it.
    RunCommand(static_cast<UINT>(lParam));
    return 0;
}

void CIconWindow::OnButton(UINT id) {
    // The keys go on there. A button that the command disables would leave them to the field beside it.
    m_viewer->SetFocus();
    // The result is used without a check, which holds because this handler is registered just for
    // buttons of the table. The shared Save and Load button yields kSave, the first row.
    RunCommand(std::ranges::find(kCommands, id, &WindowCommand::button)->id);
}

// A shortcut arrives also when its command is grey.
void CIconWindow::OnMenuCommand(UINT id) {
    if (IsCommandEnabled(id)) RunCommand(id);
}

void CIconWindow::RunCommand(UINT id) try {
    CThumbnailHandlerPC* handler = GetThumbnailHandler();
    // Buttons and the viewer's message come here without IsCommandEnabled, so the general
    // conditions are tested again.
    if (!handler || !handler->GetCaptureFlow() || IsAppQuitting() || CBusyLock::IsBusy()) return;
    // A text that was typed last hides pictures, which are not meant then. One that is to be looked at is.
    if (id != kShow && id != kProperties) ApplySearch();
    // This follows the search, so that it judges the selection that is left after filtering.
    if (WorksOnFiles(id) && m_viewer->RefuseReplacedSelection()) return;
    switch (id) {
        case kProperties:
            return OnProperties();
        case kShow:
            return m_viewer->OpenSelected();
        case kSave:
        case kLoad:
            return m_viewer->SaveOrLoadSelected();
        case kApprove:
            return m_viewer->ApproveSelected();
        case kProcess:
            return handler->PreprocessSelected();
        case kCreatePreset:
            // A copy, since the list can change while the name is asked for.
            if (const CRawImageFile* selected = handler->GetFirstSelected()) {
                CRawImageFile file(selected->GetFileSpec());
                handler->GetCaptureFlow()->AddNeutralizationPreset(file);
            }
            return;
        default:
            // Whatever is neither in the table nor a preset ends here without effect.
            if (IsSelectionCommand(id)) RunLongCommand(id);
    }
} catch (...) {
    ReportCommandFailure(__FILE__, __LINE__);
}

void CIconWindow::RunLongCommand(UINT id) {
    // The guard lasts until the method returns, and so spans any question or progress that the
    // command shows.
    const CPreverveZOrder guard(*this);
    switch (id) {
        case kUpdate:
            return m_viewer->Refresh();
        case kDelete:
            m_viewer->DeleteSelected();
            return;
        case kModify:
            // The keys are read when the command runs, so Ctrl and Alt held together turn Modify
            // into the import.
            return IsControlKeyDown() && IsAltKeyDown() ? m_viewer->ImportRawTIFF(this)
                                                        : m_viewer->ModifySelected();
        case kPrint:
        case kPrintAll:
        case kPrintSelected:
            // kPrint means the selection, just like kPrintSelected.
            return m_viewer->Print(id == kPrintAll ? PrintScope::kAll : PrintScope::kSelected);
        case kUnprocess:
            GetThumbnailHandler()->UnprocessSelected();
            return;
        default:
            // Only presets are left by now, as RunCommand and the cases above have dealt with
            // every row of the table.
            return OnApplyPreset(id);
    }
}

void CIconWindow::OnApplyPreset(UINT id) {
    const std::int32_t index = GetNeutralisationOfCommand(static_cast<std::int32_t>(id));
    // A number without a preset gives null, and then nothing happens.
    if (const CNeutralization* preset = GetApp()->GetPreferences()->GetNeutralization(index))
        GetThumbnailHandler()->NeutraliseSelected(*preset);
}

void CIconWindow::OnProperties() {
    if (IsControlKeyDown() && IsAltKeyDown()) {
        GetApp()->ShowImportWindow();
        return;
    }
    // With 16 selected the question names that number, and any answer but Yes opens nothing.
    if (const std::int32_t count = m_viewer->CountSelected(); count > kMostWindowsWithoutAsking) {
        const CString question = FormatCString("%s %d %s?", GetLocalizedString("Do you want to open", 43009),
                                               count, GetLocalizedString("windows", 43010));
        if (ShowMessageBoxEx(question, -1, nullptr, MB_YESNO | MB_ICONQUESTION, this) != IDYES) return;
    }
    // The handler is fetched only now, since messages can be handled while the question is open.
    if (GetThumbnailHandler()) GetThumbnailHandler()->OpenInfoWindowsOfSelection();
}

// In a text field it means the text.
void CIconWindow::OnSelectAll() {
    // SetSel from 0 to -1 marks the whole text of an edit field.
    if (auto* field = dynamic_cast<CEdit*>(CWnd::GetFocus()))
        field->SetSel(0, -1);
    else
        m_viewer->SelectAll();
}

void CIconWindow::OnUpdateSelectAll(CCmdUI* item) {
    // The condition mirrors the two branches of OnSelectAll: a focused field is enough even when
    // the list is empty.
    item->Enable(dynamic_cast<CEdit*>(CWnd::GetFocus()) || m_viewer->GetIconCount() > 0);
}
