// Where the main window stands, from one run of the program to the next.
#include "Win/Source/framework/system/reg_key.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "platform/window/desktop.h"

namespace {

constexpr const char* kRegistryKey = "Software\\Korvelunde";
constexpr const char* kRegistryValue = "MainWinPos";
constexpr int kEdge = 10;

bool IsOnScreen(CPoint point) {
    return MonitorFromPoint(point).bounds.PtInRect(point);
}

// A window that stood on a monitor which is gone comes back to the upper left. One that the screen cannot
// hold any more is moved, and where that is not enough also shrunk.
void FitToScreen(CRect& place) {
    const CRect desktop = GetVirtualScreenRect();
    if (place.left >= desktop.right || place.right <= desktop.left) place.MoveToXY(kEdge, place.top);
    if (place.top >= desktop.bottom || place.bottom <= desktop.top) place.MoveToXY(place.left, kEdge);
    const CPoint last = place.BottomRight() - CSize(1, 1);
    if (IsOnScreen(place.TopLeft()) && IsOnScreen({last.x, place.top}) && IsOnScreen({place.left, last.y}) &&
        IsOnScreen(last))
        return;
    const CRect room = MonitorFromRect(place).workArea;
    place.right = std::min(place.right, place.left + room.Width());
    place.bottom = std::min(place.bottom, place.top + room.Height());
    MoveRectInside(room, place);
}

}  // namespace

void CApp::LoadMainWindowPlacement() {
    m_hasMainWinPos = CRegKey().GetBinary(kRegistryKey, kRegistryValue, &m_MainWinPos, sizeof m_MainWinPos);
}

void CApp::ApplyMainWindowPlacement() {
    int showCommand = SW_SHOWNORMAL;
    if (m_hasMainWinPos) {
        FitToScreen(m_MainWinPos.rcNormalPosition);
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
    if (m_pMainFrame && m_pMainFrame->GetWindowPlacement(&m_MainWinPos)) {
        // A minimized window may be maximized as well.
        if (m_pMainFrame->IsZoomed()) m_MainWinPos.showCmd = SW_SHOWMAXIMIZED;
        CRegKey().SetBinary(kRegistryKey, kRegistryValue, &m_MainWinPos, sizeof m_MainWinPos);
    }
    return CWinApp::SaveAllModified();
}
