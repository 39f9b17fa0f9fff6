#include "Win/Source/preview/companion_windows.h"

#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/tools/color_info/color_info_window.h"
#include "Win/Source/tools/histogram/histogram_window.h"
#include "Win/Source/tools/texture/texture_window.h"
#include "engine/foundation/application_services.h"

namespace Companions {

void SetHistogramPickers(bool cameraMode) {
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->SetCameraMode(cameraMode);
}

void ResetDetailViews() {
    // PENDING(tools): TDetailWindow::ResetViews.
}

void ReprocessDetailViews() {
    // PENDING(tools): TDetailWindow::ReprocessViews when the colour correction window is open and has marked
    // work for it; the mark is cleared.
}

void InvalidateTextureWindow() {
    if (auto* texture = FindToolWindow<CTextureWindow>(ToolWindowId::Texture)) texture->Invalidate();
}

void OnCameraGainChanged() {
    if (auto* texture = FindToolWindow<CTextureWindow>(ToolWindowId::Texture)) texture->OnCameraGainChanged();
}

bool CloseColorInfoWindow() {
    auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo);
    return colorInfo && colorInfo->ShowWindow(SW_HIDE);
}

void UpdateBatchSource() {
    // PENDING(setups): CDlgToolBatchScan::UpdateSourceButtons and CApp::UpdateBatchWindowSource.
}

void RefreshColorManagementPage() {
    // PENDING(setups): the main frame refreshes that page of its setup sheet.
}

void ConnectCaptureFlow(CaptureWindows& windows) {
    // PENDING(tools): refreshDetailViews. PENDING(setups): taskWindow and refreshTaskList.
}

void OnImageSettingChanged() {
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->SaveChannelLevels();
    // PENDING(tools): the detail window takes the ratio of the full image to
    // the preview. PENDING(setups): the batch scan window shows the feeder position.
}

void RefreshColorReadouts() {
    if (auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo))
        colorInfo->RemeasureAll();
}

void OnNeutralizationPickerChosen() {
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->SyncPickerButton();
}

void OnCurrentSetupChanged() {
    GetApp()->ResetToolPresets();
}

void FollowDeviceMode(bool cameraImage, bool cameraDevice) {
    if (auto* texture = FindToolWindow<CTextureWindow>(ToolWindowId::Texture)) {
        texture->SetNoiseFilterAvailable(cameraImage);
        texture->SetRepairAvailable(!cameraImage);
    }
    if (auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo))
        colorInfo->SetCompact(!cameraImage);
    // PENDING(tools): the exposure window
    // closes for a scan; a camera device gets its live-video windows and the tone generator.
    // PENDING(setups): a camera image closes the batch and raw-file scan windows, a feeder updates the batch
    // window's sources, and the custom-frames window closes and leaves the Window menu.
}

void ShowSetupComparison() {
    // PENDING(setups): CSetupCompare.
    ShowErrorMessage("Comparing setups is not available in this version.");
}

void ShowCustomFrames() {
    // PENDING(setups): CFrameWindow::AttachScanner, which shows it.
    ShowErrorMessage("Custom frames are not available in this version.");
}

void OnFrameSelected(std::int32_t frameId) {
    // PENDING(setups): an open CFrameWindow reloads and selects the frame.
}

void OnCropMaskOptionsChanged() {
    // PENDING(browser): repaint the viewer when it shows crop masks.
}

void ConnectBrowser(bool connect) {
    // PENDING(browser): CIconViewer::SetThumbnailHandler and Refresh; the import viewer's model becomes the
    // controller's bank handler. The viewer then chooses the folder and the name of new images, in place of
    // CPreviewWindow::CreateThumbnailHandler.
}

void ScrollBrowserTo(const CFileSpec& file) {
    // PENDING(browser): CIconViewer::MakeFileVisible.
}

std::int32_t GetBrowserColumnCount() {
    // PENDING(browser): the viewer's.
    return 1;
}

CThumbnailHandler* GetImportHandler() {
    // PENDING(browser): the import viewer's.
    return nullptr;
}

void RefreshBrowserLists(const CWnd* sender) {
    // PENDING(browser): CIconWindow::ApplySortMode of the sender, and of a visible import window when the
    // other window's list has changed.
}

void ClosePropertyWindows() {
    // PENDING(browser): those of both windows' models.
}

void SaveSelectedFiles(CWnd* dialogOwner) {
    // PENDING(browser): the model saves its work list, between two calls of SetDialogParent.
    DebugLog(kDebugLogAlways, "Not built yet: saving the browser's selection");
}

void ShowImportWindow(bool showCurrentDevice) {
    // PENDING(browser): CApp::ShowImportWindow.
}

void CloseImportWindow() {
    // PENDING(browser): CApp::CloseImportWindow.
}

}  // namespace Companions
