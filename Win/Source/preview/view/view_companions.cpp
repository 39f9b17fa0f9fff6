#include "Win/Source/preview/view/view_companions.h"

namespace Companions {

bool ShowsOverexposed() {
    // PENDING(tools): CExposureWindow::IsMarkOverexposed.
    return false;
}

void OnPreviewRendered() {
    // PENDING(tools): TDetailWindow::ReprocessViews; CHistogramWindow::UpdateHistograms in its automatic
    // mode; CColorInfoWindow::RemeasureAll.
}

void UpdateHistograms() {
    // PENDING(tools): CHistogramWindow::UpdateHistograms.
}

void UpdateCutOffLevels() {
    // PENDING(tools): CHistogramWindow::UpdateCutOffLevels(0).
}

void OnLevelsPicked() {
    // PENDING(tools): CHistogramWindow::SaveChannelLevels, and UpdateCutOffLevels with the master unchanged.
}

void OnNeutralPicked() {
    // PENDING(tools): the histogram window updates its picker state.
}

void ShowPixelValues(CPoint point, const std::array<std::uint16_t, 3>& before,
                     const std::array<std::uint16_t, 3>& after) {
    // PENDING(tools): CColorInfoWindow::MeasureUnderCursor for its own read-out and the form's;
    // CHistogramWindow::ShowPixelValue with `after` in its mode 1, otherwise with `before`.
}

void TrackMagnifier(double x, double y) {
    // PENDING(tools): TDetailWindow::TrackMagnifier.
}

void ApplyPreviewTables(const LevelTables& tables) {
    // PENDING(tools): CColorInfoWindow::UpdateThroughTables.
}

void ShowOverlayPath(const CString& path) {
    // PENDING(tools): into the file field of the live video's overlay options, when they are open.
}

void OnPreviewEmptied() {
    // PENDING(browser): OnImageChanged of a visible thumbnail window.
}

bool IsThumbnailViewer(const CWnd* window) {
    // PENDING(browser): whether it is the CIconViewer of the thumbnail window or of the import window.
    return false;
}

bool OpenDraggedThumbnail(CWnd* viewer) {
    // PENDING(browser): for the thumbnail window's viewer with at most one selected icon,
    // CIconViewer::OpenSelected and true.
    return false;
}

}  // namespace Companions
