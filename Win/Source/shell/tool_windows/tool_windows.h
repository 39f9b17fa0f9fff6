#pragma once

#include <map>
#include <set>
#include <vector>

#include "Win/Source/shell/tool_windows/tool_window_table.h"
#include "platform/window/window.h"

class CApp;

// The floating tool windows: each is created once from its line of the table, lives until the program ends,
// and is only shown and hidden in between. The application owns the one object. A window that does not exist
// is passed over by every function. Main thread only.
class CToolWindows {
public:
    CToolWindows(CApp& app, std::span<const ToolWindowEntry> table);
    ~CToolWindows();

    // Creates those that don't exist yet, and puts them back as they were at the last exit.
    void Create(ToolCreation creation, CToolManager* tools);
    // One that is made on first use, unless it exists.
    void CreateHidden(ToolWindowId id);
    void SaveStates();
    void DestroyAll();

    // Null when it does not exist.
    CToolWindow* Get(ToolWindowId id) const;
    // It is there, or will be created when it is asked for.
    bool Exists(ToolWindowId id) const;
    bool IsVisible(ToolWindowId id) const;

    // --- Commands ---

    // Null when the command is no window's.
    const ToolWindowEntry* FindCommand(UINT command) const;
    bool CanToggle(const ToolWindowEntry& entry) const;
    void Toggle(const ToolWindowEntry& entry);
    // For the program's own reasons; the form's button follows.
    void Show(ToolWindowId id, bool show);
    // What serves only raw captures is hidden while another picture is shown, and comes back with the next
    // one.
    void FollowPicture(bool isCapture);
    // "Hide Tools", and the way back in the former z-order.
    bool CanHideTools() const;
    bool AreToolsShown() const { return m_bToolsShown; }
    void ToggleAllTools();
    // For idle time: notes the window in front, which a click on the form's button takes away.
    void TrackFocus();
    // Visible or not, from the front to the back, and only those of the current kind of device.
    std::vector<CWnd*> GetWindowsOfMode() const;

    // --- Notices ---

    void OnImageChanged();
    void ResetPresets();

private:
    CToolWindow* Create(const ToolWindowEntry& entry, CToolManager* tools);
    void RestoreState(const ToolWindowEntry& entry, CToolWindow& window);
    const ToolWindowEntry* FindEntry(const CWnd* window) const;
    bool BelongsToMode(const ToolWindowEntry& entry) const;
    void Show(const ToolWindowEntry& entry, bool show);
    void HideToolWindows();
    void RestoreToolWindows();

    CApp& m_app;
    const std::span<const ToolWindowEntry> m_table;
    std::map<ToolWindowId, std::unique_ptr<CToolWindow>> m_windows;
    bool m_bToolsShown = true;
    // From the front to the back.
    std::vector<const ToolWindowEntry*> m_HiddenToolWindows;
    // For a raw capture to be shown.
    std::set<ToolWindowId> m_waiting;
    HWND m_lastInFront = nullptr;
};
