/*
 * Creates, shows, hides, stores and destroys the tool windows as their table entries say.
 * m_windows owns them by id. Two further collections note windows that are hidden for a while:
 * m_HiddenToolWindows for "Hide Tools", and m_waiting for those that need a capture. Toggling,
 * hiding and restoring all go through Show, which keeps the form's button in step. SaveStates must
 * run before DestroyAll, since it reads the windows themselves.
 */
#include "Win/Source/shell/tool_windows/tool_windows.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/controls/mode_button.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_codes.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/arrangement.h"
#include "Win/Source/tools/tool_window.h"
#include "Win/Source/tools/typed_number_hold.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"

namespace {

// In a collapsible window: where the lower part begins, and the button that folds it away.
constexpr int kLowerPart = 1188;
constexpr int kFoldButton = 1187;

std::int32_t GetStateNumber(const ToolWindowEntry& entry) {
    return static_cast<std::int32_t>(entry.id);
}

bool IsCollapsed(const ToolWindowEntry& entry, const CToolWindow& window) {
    const auto* button = dynamic_cast<CModeButton*>(window.GetDlgItem(kFoldButton));
    // Mode 0 of the button means folded. A window that lacks the flag or the button counts as
    // open.
    return entry.Has(kToolCollapsible) && button && !button->GetMode();
}

// From the screen's right edge towards the picture, the most used first.
constexpr ToolWindowId kSideBySide[] = {
    ToolWindowId::Exposure, ToolWindowId::Histogram,       ToolWindowId::Gradation, ToolWindowId::ColorInfo,
    ToolWindowId::Texture,  ToolWindowId::ColorCorrection, ToolWindowId::Detail};

// Two of the lists open by themselves, and in the middle they would hide the picture and each other.
void GiveFirstPlace(ToolWindowId id, CToolWindow& window, const CPreviewWindow& form) {
    using enum ToolWindowId;
    if (id == Import) PlaceInCorner(window, ScreenCorner::TopRight);
    if (id == Browser || id == BatchScan) PlaceInCorner(window, ScreenCorner::BottomRight);
    // The other windows have no corner of their own. Create puts those in kSideBySide into
    // columns.
    if (id != Tasks) return;
    PlaceInCorner(window, ScreenCorner::BottomLeft);
    // On a low screen it would hide the button that opens it.
    const CRect place = window.GetWindowRect();
    // The button's height is the measure of nearness. With a button from 700 to 730, a window
    // whose top is above 760 moves to 60 pixels right of the button.
    const CRect button = form.GetDlgItem(kSaveButton)->GetWindowRect();
    if (place.top < button.bottom + button.Height())
        MoveWindowTo(&window, {button.right + 2 * button.Height(), place.top});
}

}  // namespace

CToolWindows::CToolWindows(CApp& app, std::span<const ToolWindowEntry> table) : m_app(app), m_table(table) {}

// Defined here, where CToolWindow is a complete type, as deleting the owned windows requires.
CToolWindows::~CToolWindows() = default;

// --- From start to end ---

void CToolWindows::Create(ToolCreation creation, CToolManager* tools) {
    for (const ToolWindowEntry& entry : m_table) {
        // Windows that exist are passed over, so the same stage can run more than once.
        if (entry.creation == creation && !Get(entry.id)) Create(entry, tools);
    }
    // Without stored places they would all open in the middle.
    if (creation != ToolCreation::AtStart || !m_app.GetPreferences()->WasKeyedFileMissing()) return;
    // May hold nulls for windows that could not be made. PlaceSideBySide skips them.
    std::vector<CWnd*> besidePicture;
    for (const ToolWindowId id : kSideBySide)
        besidePicture.push_back(Get(id));
    PlaceSideBySide(besidePicture);
    // After the columns, since it goes by the place that the histogram has now.
    KeepBeside(Get(ToolWindowId::BatchScan), Get(ToolWindowId::Histogram));
}

void CToolWindows::CreateHidden(ToolWindowId id) {
    // The id must be in the table, as the result is used without a test.
    const ToolWindowEntry& entry = *std::ranges::find(m_table, id, &ToolWindowEntry::id);
    // Create restores the stored state, which may show the window, so it is hidden again until the
    // caller wants it.
    if (!Get(id) && Create(entry, m_app.GetToolManager())) Show(entry, false);
}

CToolWindow* CToolWindows::Create(const ToolWindowEntry& entry, CToolManager* tools) {
    const CPreviewWindow* form = m_app.GetPreviewWindow();
    if (!entry.make || !form) return nullptr;
    if (entry.splashText != 0) ShowStartupStatus(GetLocalizedString("", entry.splashText));
    std::unique_ptr<CToolWindow> window = entry.make(entry, tools, form->GetPreview());
    // An object without a window is dropped here, so m_windows gets only those that were really
    // created.
    if (!window || !window->m_hWnd) return nullptr;
    // Must be in the map before RestoreState, because Show finds the window through Get.
    CToolWindow& created = *(m_windows[entry.id] = std::move(window));
    RestoreState(entry, created);
    return &created;
}

void CToolWindows::RestoreState(const ToolWindowEntry& entry, CToolWindow& window) {
    CPreferencesPC& preferences = *m_app.GetPreferences();
    const CWindowState& state = preferences.GetWindowState(GetStateNumber(entry));
    // A width or height of 0 means that no size is stored, and the window keeps the one from its
    // template.
    const bool withSize = entry.Has(kToolResizable) && state.Width() != 0 && state.Height() != 0;
    const bool collapsed = preferences.RestoreWindowState(GetStateNumber(entry), window, withSize);
    // Folded before it is placed, since its corner is reckoned from its size.
    if (entry.Has(kToolCollapsible)) window.SetExpanded(!collapsed, kLowerPart, kFoldButton);
    if (preferences.WasKeyedFileMissing() || state.Width() == 0)
        GiveFirstPlace(entry.id, window, *m_app.GetPreviewWindow());
    KeepOnScreen(window);
    // Called even if the visibility stays as it is, because Show also sets the enabled state and
    // the form's button.
    Show(entry, window.IsWindowVisible() && !entry.Has(kToolStartsHidden));
    // The form tells what is shown when it knows the device.
    if (entry.Has(kToolNeedsCapture)) FollowPicture(false);
}

void CToolWindows::SaveStates() {
    // First, since live video brings back the windows that it has hidden.
    for (const ToolWindowEntry& entry : m_table) {
        // SendMessage returns after the window has handled the closing, so the next loop stores
        // what that has left.
        if (entry.Has(kToolStartsHidden) && IsVisible(entry.id)) Get(entry.id)->SendMessage(WM_CLOSE);
    }
    for (const ToolWindowEntry& entry : m_table) {
        const CToolWindow* window = Get(entry.id);
        // Nothing is written for a window that was not made in this session.
        if (!window) continue;
        CPreferencesPC& preferences = *m_app.GetPreferences();
        preferences.StoreWindowState(*window, GetStateNumber(entry), IsCollapsed(entry, *window));
        // What "Hide Tools" or a slide show has hidden can't be brought back after the next start.
        const bool waits =
            m_waiting.contains(entry.id) || std::ranges::count(m_HiddenToolWindows, &entry) > 0;
        // Has to follow StoreWindowState, which finds such a window hidden.
        if (waits) preferences.StoreWindowAsOpen(GetStateNumber(entry));
    }
}

// Later windows may refer to earlier ones.
void CToolWindows::DestroyAll() {
    // RestoreToolWindows uses the windows of this list without a test, so no entry may outlast its
    // window.
    m_HiddenToolWindows.clear();
    for (auto entry = m_table.rbegin(); entry != m_table.rend(); ++entry) {
        // Taken out of the map first, so Get returns null for it while DestroyWindow runs. The
        // node keeps the object alive until the end of this turn.
        const auto node = m_windows.extract(entry->id);
        if (node) node.mapped()->DestroyWindow();
    }
}

// --- Looking up ---

CToolWindow* CToolWindows::Get(ToolWindowId id) const {
    const auto found = m_windows.find(id);
    return found == m_windows.end() ? nullptr : found->second.get();
}

bool CToolWindows::Exists(ToolWindowId id) const {
    const auto entry = std::ranges::find(m_table, id, &ToolWindowEntry::id);
    // A window made on first use counts before it is made, so that its command can create it. One
    // that failed at the start does not.
    return Get(id) || (entry != m_table.end() && entry->make && entry->creation == ToolCreation::OnFirstUse);
}

bool CToolWindows::IsVisible(ToolWindowId id) const {
    return WindowIsVisible(Get(id));
}

const ToolWindowEntry* CToolWindows::FindCommand(UINT command) const {
    const auto entry = std::ranges::find(m_table, command, &ToolWindowEntry::command);
    // Several lines have command 0, and a search for it would return the first of them,
    // CustomFrames.
    return command == 0 || entry == m_table.end() ? nullptr : &*entry;
}

const ToolWindowEntry* CToolWindows::FindEntry(const CWnd* window) const {
    const auto entry = std::ranges::find_if(
        m_table, [&](const ToolWindowEntry& candidate) { return Get(candidate.id) == window; });
    // A null window would match the first entry whose window is not made.
    return !window || entry == m_table.end() ? nullptr : &*entry;
}

bool CToolWindows::BelongsToMode(const ToolWindowEntry& entry) const {
    const CPreviewWindow* form = m_app.GetPreviewWindow();
    // This flag decides before the device flags. Exposure has kToolForCamera too, but for it the
    // form's setups count, in either mode.
    if (entry.Has(kToolNeedsCapture)) return form && form->UseCameraSetups();
    // Only the flag of the other device shuts a window out, so one with neither flag belongs to
    // both modes.
    return !entry.Has(m_app.IsCameraMode() ? kToolForScanner : kToolForCamera);
}

std::vector<CWnd*> CToolWindows::GetWindowsOfMode() const {
    std::vector<CWnd*> windows = CWnd::GetTopLevelWindows();
    std::erase_if(windows, [this](const CWnd* window) {
        const ToolWindowEntry* entry = FindEntry(window);
        return !entry || !BelongsToMode(*entry);
    });
    return windows;
}

// --- Showing and hiding ---

void CToolWindows::Show(const ToolWindowEntry& entry, bool show) {
    // The window must exist.
    CToolWindow& window = *Get(entry.id);
    // A minimized window still counts as visible, so it is tested separately and restored when it
    // is to be shown.
    if (show != window.IsWindowVisible() || window.IsIconic())
        window.ShowWindow(!show ? SW_HIDE : window.IsIconic() ? SW_RESTORE : SW_SHOW);
    window.EnableWindow(show);
    if (CPreviewWindow* form = m_app.GetPreviewWindow())
        form->GetControls().toolButtons.Check(entry.button, show);
}

void CToolWindows::Show(ToolWindowId id, bool show) {
    // An id without a window finds no entry, and the call does nothing.
    if (const ToolWindowEntry* entry = FindEntry(Get(id))) Show(*entry, show);
}

void CToolWindows::FollowPicture(bool isCapture) {
    for (const ToolWindowEntry& entry : m_table) {
        if (!entry.Has(kToolNeedsCapture)) continue;
        // Only a visible window is noted, so one that the user has closed does not return with the
        // next capture.
        if (!isCapture && IsVisible(entry.id)) {
            m_waiting.insert(entry.id);
            Show(entry, false);
        } else if (isCapture && m_waiting.erase(entry.id) > 0) {
            // While "Hide Tools" is in force the window joins the hidden ones and comes back with
            // them.
            m_bToolsShown ? Show(entry, true) : m_HiddenToolWindows.push_back(&entry);
        }
    }
}

bool CToolWindows::CanToggle(const ToolWindowEntry& entry) const {
    return !IsAppQuitting() && Exists(entry.id) && BelongsToMode(entry);
}

void CToolWindows::Toggle(const ToolWindowEntry& entry) {
    if (!CanToggle(entry)) return;
    CToolWindow* window = Get(entry.id);
    // Taken before the window may be created below. A new one can restore itself as visible, and
    // would otherwise be hidden at once.
    const bool wasOpen = window && window->IsWindowVisible() && !window->IsIconic();
    // It may lie over this one.
    const bool isOtherInFront = std::ranges::any_of(m_table, [&](const ToolWindowEntry& other) {
        const CToolWindow* tool = Get(other.id);
        return tool && tool != window && tool->m_hWnd == m_lastInFront;
    });
    if (!window) window = Create(entry, m_app.GetToolManager());
    if (!window) return;

    // Using one tool ends the hidden state. The others stay in the list until a later hide and
    // restore brings them back.
    m_bToolsShown = true;
    std::erase(m_HiddenToolWindows, &entry);
    // An open Browser behind the Histogram is raised, while an open Histogram behind the Browser
    // is hidden, since it lacks kToolRaises.
    const bool show = !wasOpen || (entry.Has(kToolRaises) && isOtherInFront);
    // The screen that it was on may have gone.
    if (show) KeepOnScreen(*window);
    Show(entry, show);
    if (show && entry.Has(kToolRaises)) {
        window->BringWindowToTop();
        window->SetForegroundWindow();
    }
    if (show && entry.Has(kToolNeedsCapture)) window->OnImageChanged();
    // Set without waiting for TrackFocus, so that the same command given again at once hides the
    // window.
    m_lastInFront = show ? window->m_hWnd : nullptr;
}

void CToolWindows::TrackFocus() {
    // A click on a button may itself change the foreground window. Nothing is noted while it
    // lasts, so Toggle still learns which window was in front before.
    if (m_windows.empty() || IsPrimaryButtonDown()) return;
    const CWnd* front = CWnd::GetForegroundWindow();
    m_lastInFront = front ? front->m_hWnd : nullptr;
}

bool CToolWindows::CanHideTools() const {
    // Asks whether such windows exist, not whether they are visible, since the same command also
    // brings them back.
    return std::ranges::any_of(
        m_table, [this](const ToolWindowEntry& entry) { return entry.Has(kToolHides) && Get(entry.id); });
}

void CToolWindows::ToggleAllTools() {
    // The flag chooses the direction, not what is visible. Toggle sets it, so the next call after
    // that hides.
    m_bToolsShown ? HideToolWindows() : RestoreToolWindows();
    m_bToolsShown = !m_bToolsShown;
}

// Those that are still hidden from the last time come back together with these.
void CToolWindows::HideToolWindows() {
    std::vector<const ToolWindowEntry*> visible;
    for (const CWnd* window : GetWindowsOfMode()) {
        const ToolWindowEntry* entry = FindEntry(window);
        // The entry can't be null, as GetWindowsOfMode keeps only windows that have one.
        if (entry->Has(kToolHides) && window->IsWindowVisible()) visible.push_back(entry);
    }
    for (const ToolWindowEntry* entry : visible)
        Show(*entry, false);
    // With A still hidden and B and C hidden now, the list is B, C, A. It is restored from the
    // end, which leaves B on top.
    m_HiddenToolWindows.insert(m_HiddenToolWindows.begin(), visible.begin(), visible.end());
}

void CToolWindows::RestoreToolWindows() {
    const std::vector<const ToolWindowEntry*> hidden = std::exchange(m_HiddenToolWindows, {});
    for (auto entry = hidden.rbegin(); entry != hidden.rend(); ++entry) {
        // The picture may have changed meanwhile. The window then waits for FollowPicture to show
        // it.
        if ((*entry)->Has(kToolNeedsCapture) && !BelongsToMode(**entry)) {
            m_waiting.insert((*entry)->id);
            continue;
        }
        // The keyboard stays where the user is working.
        Get((*entry)->id)
            ->SetWindowPos(&CWnd::wndTop, 0, 0, 0, 0,
                           SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE | SWP_SHOWWINDOW);
        // The window is visible by now, but Show still has to enable it and check its button.
        Show(**entry, true);
    }
}

// --- Notices ---

void CToolWindows::OnImageChanged() {
    // Lives until the last window has been told.
    const CTypedNumberHold number(CTypedNumberHold::Values::OfSamePicture);
    for (const ToolWindowEntry& entry : m_table) {
        // Hidden windows are told as well.
        if (entry.Has(kToolFollowsImage) && Get(entry.id)) Get(entry.id)->OnImageChanged();
    }
}

void CToolWindows::ResetPresets() {
    for (const ToolWindowEntry& entry : m_table) {
        if (entry.Has(kToolFollowsImage) && Get(entry.id)) Get(entry.id)->ResetPresetBehaviors();
    }
}
