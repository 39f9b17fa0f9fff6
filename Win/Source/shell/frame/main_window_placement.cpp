// Where the main window stands, from one run of the program to the next.
#include "Win/Source/framework/system/reg_key.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "platform/window/desktop.h"

namespace {

constexpr const char* kRegistryKey = "Software\\Korvelunde";
constexpr const char* kRegistryValue = "MainWinPos";
constexpr int kEdge = 10;

// A window that stood on a monitor which is gone comes back to the upper left. Its size stays.
void FitPlacementToScreen(WINDOWPLACEMENT& placement) {
    const CSize primary = GetPrimaryScreenRect().Size();
    const CSize all = GetVirtualScreenRect().Size();
    const int right = std::max(primary.cx, all.cx) - kEdge;
    const int bottom = std::max(primary.cy, all.cy) - kEdge;
    for (CPoint* position : {&placement.ptMinPosition, &placement.ptMaxPosition}) {
        if (position->x > right) position->x = kEdge;
        if (position->y > bottom) position->y = kEdge;
    }
    CRect& place = placement.rcNormalPosition;
    if (place.left > right) place.OffsetRect(kEdge - place.left, 0);
    if (place.top > bottom) place.OffsetRect(0, kEdge - place.top);
    const CRect desktop = GetVirtualScreenRect();
    if (place.right < desktop.left + kEdge) place.OffsetRect(kEdge - place.left, 0);
    // The title bar is what a window is moved by.
    if (place.top < desktop.top - kEdge) place.OffsetRect(0, kEdge - place.top);
}

}  // namespace

void CApp::LoadMainWindowPlacement() {
    m_hasMainWinPos = CRegKey().GetBinary(kRegistryKey, kRegistryValue, &m_MainWinPos, sizeof m_MainWinPos);
}

void CApp::ApplyMainWindowPlacement() {
    int showCommand = SW_SHOWNORMAL;
    if (m_hasMainWinPos) {
        FitPlacementToScreen(m_MainWinPos);
        // Who starts the program wants to see it.
        if (m_MainWinPos.showCmd == SW_SHOWMINIMIZED) m_MainWinPos.showCmd = SW_SHOWNORMAL;
        // It is maximized on the monitor where it stands now.
        const bool maximized = m_MainWinPos.showCmd == SW_SHOWMAXIMIZED;
        const CRect first = GetPrimaryScreenRect();
        if (maximized && !first.PtInRect(m_MainWinPos.rcNormalPosition.TopLeft()))
            m_pMainFrame->ShowWindow(SW_SHOWNORMAL);
        m_pMainFrame->SetWindowPlacement(&m_MainWinPos);
        showCommand = static_cast<int>(m_MainWinPos.showCmd);
    }
    m_pMainFrame->ShowWindow(showCommand);
    m_pMainFrame->UpdateWindow();
}

bool CApp::SaveAllModified() {
    if (m_pMainFrame && m_pMainFrame->GetWindowPlacement(&m_MainWinPos))
        CRegKey().SetBinary(kRegistryKey, kRegistryValue, &m_MainWinPos, sizeof m_MainWinPos);
    return CWinApp::SaveAllModified();
}
