/*
 * Passes on to the tool windows and the browser what changes in the preview: the image, its
 * settings, the device and its mode. The functions look a window up when they are called, and one
 * that isn't there is skipped or answered for with a fallback, so callers needn't know what is
 * open. ConnectCaptureFlow works the other way round and gives the capture flow the functions
 * through which it reaches such windows itself. Several of the functions end in UpdateBatchSource,
 * which keeps the batch window's source buttons in step.
 */
#include "Win/Source/preview/companion_windows.h"

#include "Win/Source/batch/dlg_tool_batch_scan.h"
#include "Win/Source/browser/scan/scan_qvx_window.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/capture/free_windows.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/setups/tasks/task_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/color_info/color_info_window.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "Win/Source/tools/histogram/histogram_window.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "Win/Source/tools/texture/texture_window.h"
#include "engine/foundation/application/application_services.h"

namespace Companions {

void SetHistogramPickers(bool cameraMode) {
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->SetCameraMode(cameraMode);
}

// The call is a toggle, so it is made only while the window is visible.
void CloseLiveVideo() {
    CLiveVideoWindow* video = CLiveVideoWindow::Get();
    if (video && video->IsWindowVisible()) video->ToggleLiveVideo();
}

void ResetDetailViews() {
    if (TDetailWindow* detail = TDetailWindow::Get()) detail->ResetViews();
}

void ReprocessDetailViews() {
    if (TDetailWindow* detail = TDetailWindow::Get()) detail->ReprocessViews(true);
}

void InvalidateTextureWindow() {
    if (auto* texture = FindToolWindow<CTextureWindow>(ToolWindowId::Texture)) texture->Invalidate();
}

void OnCameraGainChanged() {
    if (auto* texture = FindToolWindow<CTextureWindow>(ToolWindowId::Texture)) texture->OnCameraGainChanged();
}

// True only if the window was on the screen until now, since ShowWindow returns the former
// visibility. A caller can tell from it whether there is something to show again.
bool CloseColorInfoWindow() {
    auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo);
    return colorInfo && colorInfo->ShowWindow(SW_HIDE);
}

void UpdateBatchSource() {
    if (auto* window = FindToolWindow<CDlgToolBatchScan>(ToolWindowId::BatchScan))
        window->UpdateSourceButtons();
}

// The batch window's buttons are updated even while it is hidden, but the Scan Qvx window is
// refreshed only when visible.
void FollowScanner() {
    UpdateBatchSource();
    auto* window = FindToolWindow<CScanQvxWindow>(ToolWindowId::ScanQvx);
    if (window && window->IsWindowVisible()) window->Refresh();
}

void FollowImage() {
    if (auto* window = FindToolWindow<CScanQvxWindow>(ToolWindowId::ScanQvx)) window->FollowImage();
}

// Fills in the caller's structure.
void ConnectCaptureFlow(CaptureWindows& windows) {
    windows.serveFreeWindows = CFreeWindows::Serve;
    // This function and the one for the task list look their window up at each call, so it may be
    // opened or closed after the connection is made.
    windows.refreshDetailViews = [] {
        if (TDetailWindow* detail = TDetailWindow::Get()) detail->RenderViews();
    };
    windows.taskWindow = FindToolWindow<CTaskWindow>(ToolWindowId::Tasks);
    // The flag is ignored: the list is refreshed whichever value comes.
    windows.refreshTaskList = [](bool) {
        if (auto* window = FindToolWindow<CTaskWindow>(ToolWindowId::Tasks)) window->RefreshTaskList();
    };
}

void OnImageSettingChanged() {
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->SaveChannelLevels();
    UpdateBatchSource();
}

void OnNeutralizationPickerChosen() {
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->SyncPickerButton();
}

// The picture and the device are told apart, since a camera's picture can be shown while a scanner
// is in use. The picture decides what the texture and color info windows offer, and the device
// whether the camera tools are created. With cameraImage true and cameraDevice false, the noise
// filter is available and repair is not, but the batch and Scan Qvx windows stay as they are.
void FollowDeviceMode(bool cameraImage, bool cameraDevice) {
    if (auto* texture = FindToolWindow<CTextureWindow>(ToolWindowId::Texture)) {
        texture->SetNoiseFilterAvailable(cameraImage);
        texture->SetRepairAvailable(!cameraImage);
    }
    if (auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo))
        colorInfo->SetCompact(!cameraImage);
    GetApp()->GetToolWindows().FollowPicture(cameraImage);
    if (cameraDevice) GetApp()->CreateCameraTools();
    // Hidden at each change, whatever the picture and the device are.
    GetApp()->GetToolWindows().Show(ToolWindowId::CustomFrames, false);
    // The scanner's windows go only when neither the picture nor the device is a scanner's.
    if (cameraImage && cameraDevice) {
        GetApp()->GetToolWindows().Show(ToolWindowId::BatchScan, false);
        GetApp()->GetToolWindows().Show(ToolWindowId::ScanQvx, false);
    }
    UpdateBatchSource();
}

// Disconnecting takes the handler from both viewers, but connecting gives one to the thumbnails
// viewer alone.
void ConnectBrowser(bool connect) {
    for (CIconViewer* viewer : {CIconViewer::GetImportViewer(), CIconViewer::GetThumbnailsViewer()}) {
        if (viewer && !connect) viewer->SetThumbnailHandler(nullptr);
    }
    CIconViewer* viewer = CIconViewer::GetThumbnailsViewer();
    if (!connect || !viewer) return;
    viewer->SetThumbnailHandler(GetApp()->GetPreviewWindow()->GetThumbnailHandler());
    // The viewer is given its own location once more, now that the handler is in place. The path
    // is copied into a CFileSpec of its own first.
    viewer->SetLocation(CFileSpec(viewer->GetLocation()), true);
}

// The view is repainted even when it isn't scrolled.
void ScrollBrowserTo(const CFileSpec& file) {
    CIconViewer* viewer = CIconViewer::GetThumbnailsViewer();
    if (!viewer) return;
    // The next click is aimed already.
    if (!viewer->IsClickedPictureMeant() && !viewer->HasUserJustScrolled())
        viewer->MakeFileVisible(file, true);
    viewer->Invalidate(false);
}

bool DoesBrowserKeepSelection() {
    CIconViewer* viewer = CIconViewer::GetThumbnailsViewer();
    return viewer && viewer->KeepsSelectionFromNewImage();
}

void SelectUntouchedName() {
    if (CIconWindow* window = GetApp()->GetBrowserWindow()) window->SelectUntouchedName();
}

// The folder and the name for the next picture, as the browser has them at this moment. Both are
// empty without a thumbnails viewer.
CaptureDestination GetDestination() {
    const CIconViewer* viewer = CIconViewer::GetThumbnailsViewer();
    if (!viewer) return {};
    return {viewer->GetNextLocation(), viewer->GetNewImageName().String()};
}

// At least 1, so that a caller can divide by it: 0 columns are reported as 1, and so is a missing
// viewer.
std::int32_t GetBrowserColumnCount() {
    const CIconViewer* viewer = CIconViewer::GetThumbnailsViewer();
    return viewer ? std::max(viewer->GetColumns(), 1) : 1;
}

// Can be null with the viewer open too, as ConnectBrowser takes this viewer's handler away and
// doesn't set one.
CThumbnailHandler* GetImportHandler() {
    const CIconViewer* viewer = CIconViewer::GetImportViewer();
    return viewer ? viewer->GetThumbnailHandler() : nullptr;
}

// The sender is sorted anew in any case, even if hidden. Other windows are sorted only if they are
// visible and in image bank mode. With a null sender that rule holds for all of them.
void RefreshBrowserLists(const CWnd* sender) {
    // The Import window marks, or hides, what the other one holds.
    for (CIconWindow* window : GetApp()->GetThumbnailWindows()) {
        if (window == sender || (window->IsImageBankMode() && window->IsWindowVisible()))
            window->ApplySortMode();
    }
}

// A window may have no handler, for instance after ConnectBrowser has taken it away, and is then
// passed over.
void ClosePropertyWindows() {
    for (const CIconWindow* window : GetApp()->GetThumbnailWindows()) {
        if (window->GetThumbnailHandler()) window->GetThumbnailHandler()->CloseAllInfoWindows();
    }
}

}  // namespace Companions
