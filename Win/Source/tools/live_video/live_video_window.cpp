// Opening and closing, the idle step, and the window's size.

#include "Win/Source/tools/live_video/live_video_window.h"

#include <algorithm>
#include <ranges>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/tools/live_video/live_video_detail_window.h"
#include "Win/Source/tools/live_video/live_video_items.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/imagemodel/image_description.h"
#include "platform/window/controls/edit.h"
#include "platform/window/desktop.h"

using namespace LiveVideoItem;

namespace {

// From back to front, since each one that returns comes up in front.
void ForOtherToolWindows(void (CToolWindow::*action)()) {
    const auto isOther = [](const CWnd* window) {
        return std::ranges::any_of(GetToolWindowTable(), [window](const ToolWindowEntry& entry) {
            const bool isLive =
                entry.id == ToolWindowId::LiveVideo || entry.id == ToolWindowId::LiveVideoDetail;
            return !isLive && GetApp()->GetToolWindows().Get(entry.id) == window;
        });
    };
    for (CWnd* window : CWnd::GetTopLevelWindows() | std::views::reverse)
        if (isOther(window)) (static_cast<CToolWindow*>(window)->*action)();
}

bool IsBackSelected() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    return form && form->GetCurrentCamera() && form->IsCurrentDeviceHardware(true);
}

// The command says that a camera model has to be chosen first.
bool IsBackReadyForVideo() {
    return GetApp()->GetPreferences()->GetCameraType() == kBodyNone ||
           GetMainPreviewWindow()->IsCameraInUse();
}

bool IsActiveAndVisible(const CWnd* window) {
    return WindowIsVisible(window) && window == CWnd::GetActiveWindow();
}

}  // namespace

CLiveVideoWindow* CLiveVideoWindow::Get() {
    return FindToolWindow<CLiveVideoWindow>(ToolWindowId::LiveVideo);
}

bool CLiveVideoWindow::IsPossible() {
    const CLiveVideoWindow* window = Get();
    return window && IsBackSelected() && GetLiveCamera()->HasLiveVideo() &&
           (window->IsWindowVisible() || IsBackReadyForVideo());
}

bool CLiveVideoWindow::OnInitDialog() {
    const bool result = CToolWindow::OnInitDialog();
    AttachControls();
    m_viewTop = GetWindowPosInParent(&m_view).y;
    m_controlsWidth = GetClientRect().Width();
    return result;
}

// --- Opening and closing ---

void CLiveVideoWindow::ToggleLiveVideo() {
    if (IsWindowVisible())
        SendMessage(WM_CLOSE);
    else if (CCamera* camera = GetLiveCamera())
        ShowLive(*camera);
}

void CLiveVideoWindow::ShowLive(CCamera& camera) {
    const CPlanesLease planes(camera);
    camera.FollowOrientation(planes);
    m_view.SetRotation(GetImageDescription()->GetRotation());
    m_isLive = true;
    const CWnd* focus = GetFocus();
    m_focusBefore = focus ? focus->m_hWnd : nullptr;
    ForOtherToolWindows(&CToolWindow::HideTemporarily);
    EnableCameraControl(camera);
    InitControls(camera);
    LayoutView(true);

    EnableWindow();
    ShowWindow(SW_SHOW);
    BringWindowToTop();
    SetForegroundWindow();
    DlgItemSetFocus(this, kDetailMode);
}

void CLiveVideoWindow::EndLive() {
    if (!std::exchange(m_isLive, false)) return;
    m_view.Close();
    if (CLiveVideoDetailWindow* detail = CLiveVideoDetailWindow::Get()) detail->HideDetail();
    ForOtherToolWindows(&CToolWindow::RestoreTemporarilyHidden);
    RestoreCameraControl();
}

// The close box ends here too.
void CLiveVideoWindow::OnCancel() {
    // A shot at the camera ends the video, too, while its user writes in another program.
    const bool isProgramInFront = CWnd::GetForegroundWindow() != nullptr;
    // So does it while the next name is typed, or is to be typed after a click on Capture.
    const HWND typedInto = dynamic_cast<CEdit*>(GetFocus()) ? GetFocus()->m_hWnd : m_focusBefore;
    // Hidden before the other windows return, or the desktop hands the keyboard to one of them.
    CToolWindow::OnCancel();
    EndLive();
    if (!isProgramInFront) return;
    auto* const field = dynamic_cast<CEdit*>(FromHandlePermanent(typedInto));
    if (field && field->IsWindowVisible())
        field->SetFocus();
    else if (CWnd* mainWindow = AfxGetMainWnd())
        mainWindow->SetForegroundWindow();
}

// The shutter has to stay open, which only the program can see to.
void CLiveVideoWindow::EnableCameraControl(CCamera& camera) {
    if (!camera.BodyHasShutterControl() || !camera.BodyHasApertureControl()) return;
    CPreferences& preferences = *GetApp()->GetPreferences();
    m_formerControlCamera = preferences.GetControlCamera();
    preferences.SetControlCamera(true);
    camera.RefreshBody();
}

void CLiveVideoWindow::RestoreCameraControl() {
    if (!m_formerControlCamera) return;
    GetApp()->GetPreferences()->SetControlCamera(*std::exchange(m_formerControlCamera, std::nullopt));
    if (CCamera* camera = GetLiveCamera()) camera->RefreshBody();
}

void CLiveVideoWindow::OpenDetail(CPoint sensor) {
    if (CLiveVideoDetailWindow* detail = CLiveVideoDetailWindow::Get()) detail->ShowDetail(sensor);
}

void CLiveVideoWindow::OnDetailHidden() {
    m_view.HideMarkers();
    if (!m_isLive || !CWnd::GetForegroundWindow()) return;
    BringWindowToTop();
    SetForegroundWindow();
}

// --- Idle time ---

bool CLiveVideoWindow::StepActiveWindow() {
    CLiveVideoWindow* overview = Get();
    if (!overview || !overview->m_isLive || CBusyLock::IsBusy()) return false;
    // The back has given way to another device.
    if (!IsBackSelected()) overview->SendMessage(WM_CLOSE);
    if (CLiveVideoDetailWindow* detail = CLiveVideoDetailWindow::Get(); IsActiveAndVisible(detail)) {
        detail->UpdateFocus();
    } else if (IsActiveAndVisible(overview)) {
        overview->OnIdleStep();
    } else {
        return false;
    }
    if (const char* failure = CLiveVideoView::GetFailure()) {
        // Shots are fetched while the box waits for somebody, but not below this call.
        const CNoticesForLater soon(ShowNoticesSoon);
        overview->SendMessage(WM_CLOSE);
        ShowMessageBox(failure);
    }
    return true;
}

void CLiveVideoWindow::OnIdleStep() {
    if (!m_view.FetchFrame()) return;
    if (m_view.GetPictureSize() != m_pictureSize) LayoutView(true);
    ShowAutomaticLevels();
}

// --- Size ---

CSize CLiveVideoWindow::GetSizeForScale(int scale) const {
    CRect window(0, 0, std::max(scale * m_pictureSize.cx, m_controlsWidth),
                 m_viewTop + scale * m_pictureSize.cy);
    CalcWindowRect(&window);
    return window.Size();
}

// For a picture in its own size, or for a smaller one where the screen has no room for that.
CSize CLiveVideoWindow::GetSmallestSize() const {
    const CSize size = GetSizeForScale(1);
    const CSize screen = MonitorFromWindow(this).workArea.Size();
    return {std::min(size.cx, screen.cx), std::min(size.cy, screen.cy)};
}

void CLiveVideoWindow::LayoutView(bool fitWindow) {
    if (fitWindow) m_pictureSize = m_view.GetPictureSize();
    if (m_pictureSize.cx <= 0 || m_pictureSize.cy <= 0) return;
    if (fitWindow) {
        CRect place(GetWindowRect().TopLeft(), GetSmallestSize());
        MoveRectInside(MonitorFromWindow(this).workArea, place);
        MoveWindow(place);
    }
    // At most twice the size, as far as there is room. A window with a largest size is never reported as
    // maximized: it only grows to that size.
    const CSize room(GetClientRect().Width(), GetClientRect().Height() - m_viewTop);
    const double scale = std::min({2.0, static_cast<double>(room.cx) / m_pictureSize.cx,
                                   static_cast<double>(room.cy) / m_pictureSize.cy});
    const CSize view(static_cast<int>(scale * m_pictureSize.cx), static_cast<int>(scale * m_pictureSize.cy));
    m_view.MoveWindow((room.cx - view.cx) / 2, m_viewTop, view.cx, view.cy);
}

void CLiveVideoWindow::OnSize(UINT type, int width, int height) {
    CToolWindow::OnSize(type, width, height);
    if (type != SIZE_MINIMIZED) LayoutView(false);
}

void CLiveVideoWindow::OnGetMinMaxInfo(MINMAXINFO* info) {
    if (m_pictureSize.cx <= 0) return;
    const CRect screen = MonitorFromWindow(this).workArea;
    const CSize largest = GetSizeForScale(2);
    info->ptMinTrackSize = CPoint(GetSmallestSize());
    info->ptMaxTrackSize = CPoint(largest);
    info->ptMaxSize = {std::min(largest.cx, screen.Width()), std::min(largest.cy, screen.Height())};
    info->ptMaxPosition = screen.TopLeft();
}
