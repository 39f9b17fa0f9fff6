// The Save button: a film scanner's final scan, or the finished file of an image that is stored already.

#include <memory>
#include <optional>
#include <utility>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/windows/menu_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/files/tiff_settings.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/service_commands.h"
#include "Win/Source/shell/app.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr std::int32_t kCaptureCommand = 32958;
constexpr int kCaptureItemPosition = 0;
constexpr int kSaveItemPosition = 2;

}  // namespace

void CPreviewWindow::OnSave() {
    const CKeptKeyboard keyboard;
    if (IsAppQuitting() || !m_pCaptureFlow) return;
    if (IsServiceMode() && IsControlKeyDown() && IsShiftKeyDown()) return OpenScannerMonitor(*this);
    if (!m_bOperationRunning && FollowOpenedTiff()) return;
    const bool hasImage = !m_bOperationRunning && m_pPreview->HasImage();
    const bool isStored =
        hasImage && (IsCameraMode() && !IsOpenedTiffShown() ? m_pCaptureFlow->IsCurrentImageReal()
                                                            : IsTiffSourceActive());
    if (!isStored && !IsCurrentDeviceHardware(false)) return ReportNoDevice();
    // Before the user chooses a file.
    if (!isStored && hasImage && !IsCameraMode() && !CanReachScanner()) return;

    m_pPreview->ShowStatusMessage(0);
    // One that is refused says so now, and not behind the file dialog.
    m_pControls->outputSize.CommitPendingEdit();
    // What is in a file already is saved in the background, and its picture stays free for the next shot.
    // Neither does the question for an opened TIFF's name hold up the back.
    std::optional<CDeviceCommand> command;
    if (!IsFreeWhileSaved() && !(IsCameraMode() && IsOpenedTiffShown())) command.emplace();
    m_nLastScanKind = ScanKind::kFinalScan;
    if (!hasImage) return;
    SelectCropTool();
    ClearProgress();
    if (command) m_pPreview->StopRendering();

    std::uint32_t& loopFlags = GetDebugOptions()->loopFlags;
    bool saved = SaveOnce();
    if (saved) SetMainStatusText(IsCameraMode() ? 41938 : 41934);
    while (saved && (loopFlags & kLoopFinalScan) && IsCurrentDeviceHardware(false) && !IsAppQuitting())
        saved = SaveOnce();
    if (!saved) loopFlags &= ~kLoopFinalScan;
    // It may have been saved over itself.
    if (saved) FollowOpenedTiff();
}

bool CPreviewWindow::IsFreeWhileSaved() const {
    return IsTiffImageShown() && !IsOpenedTiffShown() && m_pCaptureFlow->IsCurrentImageReal();
}

bool CPreviewWindow::SaveOnce() try {
    const ScopedValue running(m_bOperationRunning, !IsFreeWhileSaved());
    RenewProfileOfOpenedTiff();
    std::unique_ptr<CImageSetting> setting = IsOpenedTiffShown() ? CopyOutputSettingsOfTiff() : nullptr;
    CString path;
    const SaveResult result = GetApp()->FinalScanAndSave(path);
    if (setting && IsSaved(result)) {
        SetSavedTiffSetting(std::move(setting));
        RememberTiffChanges(nullptr, true);
    }
    ReportScanError(result);
    return IsSaved(result);
} catch (...) {
    ReportCommandFailure(__FILE__, __LINE__);
    return false;
}

SaveResult CPreviewWindow::ScanBatchItem(CString path) {
    const ScopedValue running(m_bOperationRunning, true);
    m_nLastScanKind = ScanKind::kFinalScan;
    return GetApp()->FinalScanAndSave(path);
}

void CPreviewWindow::UpdateCaptureMenuItems(const CString& capture, const CString& save) {
    CMenu* menu = FindTopPopupOfCommand(nullptr, kCaptureCommand);
    MenuSetItemText(menu, kCaptureItemPosition, capture + "\tCtrl+N", MF_BYPOSITION);
    MenuSetItemText(menu, kSaveItemPosition, "&" + save + "\tCtrl+S", MF_BYPOSITION);
}
