/*
 * Passes news from the preview to the tool windows and the browser's viewer. The functions share
 * no state: they look up the window at the moment of the call and do nothing when it is not there,
 * so callers need not check which windows are open. Two of them answer a question, and a missing
 * window then gives false.
 */
#include "Win/Source/preview/view/view_companions.h"

#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/tools/color_info/color_info_window.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "Win/Source/tools/exposure/exposure_window.h"
#include "Win/Source/tools/histogram/histogram_window.h"
#include "Win/Source/tools/live_video/live_video_window.h"

namespace Companions {

bool ShowsOverexposed() {
    const CExposureWindow* exposure = CExposureWindow::Get();
    return exposure && exposure->IsMarkOverexposed();
}

void UpdateOutputHistogram() {
    auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram);
    // The histograms are computed anew only if the window shows the output, since a change of the
    // output leaves the others as they are.
    if (histogram && histogram->ShowsOutputHistogram()) histogram->UpdateHistograms();
}

void UpdateCutOffLevels() {
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->UpdateCutOffLevels(false);
}

void ShowPixelValues(CPoint point, const std::array<std::uint16_t, 3>& before,
                     const std::array<std::uint16_t, 3>& after) {
    if (auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo))
        colorInfo->ShowCursorValues(before, after);
    if (auto* histogram = FindToolWindow<CHistogramWindow>(ToolWindowId::Histogram))
        histogram->ShowPixelValue(before, after);
}

void TrackMagnifier(double x, double y) {
    if (TDetailWindow* detail = TDetailWindow::Get()) detail->TrackMagnifier(x, y);
}

void ApplyPreviewTables(const LevelTables& tables) {
    if (auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo))
        colorInfo->UpdateThroughTables(tables);
}

void ShowOverlayPath(const CString& path) {
    if (CLiveVideoWindow* video = CLiveVideoWindow::Get()) video->GetView().LoadOverlay(path, false);
}

void OnPreviewEmptied() {
    if (CIconViewer* viewer = CIconViewer::GetThumbnailsViewer()) viewer->ClearCurrentFile();
}

bool OpenDraggedThumbnail(CWnd* source) {
    // The cast gives null for a null source and for windows of another kind, and the drop is then
    // left to the preview. Three selected files give false too, but with the image bank shown they
    // are opened here.
    auto* viewer = dynamic_cast<CIconViewer*>(source);
    // Several files are left to the preview. What is in a back has no file yet that it could open.
    if (!viewer || (viewer->CountSelected() > 1 && !viewer->IsImageBankShown())) return false;
    viewer->OpenSelected();
    return true;
}

}  // namespace Companions
