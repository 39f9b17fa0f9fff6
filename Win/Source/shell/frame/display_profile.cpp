// The preview follows the colour profiles of the monitor and the device.
#include "platform/colour/display_profile.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"

void CMainFrame::OnMove(int x, int y) {
    CMDIFrameWnd::OnMove(x, y);
    // On a single monitor a move can't lead to another profile, and moves come in quick succession
    // while the window is dragged.
    if (GetMonitors().size() > 1) CheckMonitorProfile();
}

void CMainFrame::CheckMonitorProfile() {
    const CICMColorManager* colors = GetApp() ? GetApp()->GetColorManager() : nullptr;
    // Moves can arrive before the colour manager exists or the window is shown. While a device is
    // at work the preview is left as it is.
    if (colors && IsWindowVisible() && !CBusyLock::IsBusy() && colors->MonitorChanged()) UseMonitorProfile();
}

void CMainFrame::FollowDesktopProfile() {
    if (TakeDesktopProfileChange()) UseMonitorProfile();
}

void CMainFrame::UseMonitorProfile() {
    CICMColorManager* colors = GetApp()->GetColorManager();
    CPreview* view = GetPreview();
    if (!colors || !view) return;
    // A copy, since SelectMonitorProfile may replace the manager's own. If the name is the same
    // afterwards, apart from case, the costly steps below are skipped.
    const CFileSpec former = colors->GetMonitorProfile();
    m_PreviewWindow->SelectMonitorProfile();
    if (colors->GetMonitorProfile().IsEqualNoCase(former)) return;
    // Has to precede the updates of the preview and the thumbnails, which would otherwise still
    // use the former profile.
    colors->RebuildDisplayTransforms();
    if (view->HasImage()) view->UpdatePreview(0, false, false);
    for (const CIconWindow* window : GetApp()->GetThumbnailWindows())
        window->GetIconViewer()->OnDisplayProfileChanged();
}

void CMainFrame::OnColorProfileChanged() {
    CICMColorManager* colors = GetApp()->GetColorManager();
    CPreview* view = GetPreview();
    if (!colors || !view) return;
    // Both profiles are looked up anew.
    colors->SetOptionA(true);
    colors->SetOptionB(true);
    // Both results are fetched before they are combined. Inside the `||` a changed display would
    // skip the check of the device, whose result is needed once more below.
    const bool displayChanged = colors->TakeOptionA();
    const bool deviceChanged = colors->CheckDeviceProfileChanged();
    if (view->HasImage() && (displayChanged || deviceChanged)) view->UpdatePreview(0, false, false);
    if (deviceChanged && !view->HasImage() && !m_PreviewWindow->IsDeviceListOpen())
        GetApp()->GetMainFrame()->UpdateSetupSheetICMPage();
}
