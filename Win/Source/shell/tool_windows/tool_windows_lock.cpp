/*
 * Puts one input block on the window of each table entry without kToolWatchesWork; without an
 * application object it blocks nothing.
 */
#include "Win/Source/shell/tool_windows/tool_windows_lock.h"

#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/tool_window.h"

CToolWindowsLock::CToolWindowsLock() {
    const CApp* app = GetApp();
    if (!app) return;
    for (const ToolWindowEntry& entry : GetToolWindowTable())
        if (!entry.Has(kToolWatchesWork)) m_blocks.emplace_back(app->GetToolWindows().Get(entry.id));
}
