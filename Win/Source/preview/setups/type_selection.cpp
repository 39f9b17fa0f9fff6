// The form's Type combo: a camera's capture types, or a film scanner's frames.

#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/setups/frames/frame_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "engine/camera/camera.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"

namespace {

// The back can then say which types of capture it offers.
bool IsSettled(BackStatus status) {
    // In any other state RefillTypeCombo() leaves the offered types as they were and does not
    // replace the chosen type.
    return status == BackStatus::kReady || status == BackStatus::kImageWaiting ||
           status == BackStatus::kNotReady || status == BackStatus::kNoBack;
}

}  // namespace

// --- Filling ---

void CPreviewWindow::RefillTypeCombo() {
    if (UseCameraSetups()) {
        m_pControls->typeCombo.ListCaptureTypes();
        OfferCaptureTypes();
        FallBackToSupportedCaptureType();
    } else {
        m_pControls->typeCombo.ListFrames();
    }
    ShowTypeInCombo();
    // This reads the combo's selection and applies it as if the user had made it, so
    // ShowTypeInCombo() has to come first. Otherwise the selection left by the refill would be
    // applied in place of the image's own type or frame.
    OnTypeChanged();
}

void CPreviewWindow::OfferCaptureTypes() {
    CCamera* camera = IsCurrentDeviceHardware(true) ? GetCurrentCamera() : nullptr;
    // Without a hardware camera there is no back to wait for, so the offer is made at once with a
    // null camera. With one, it waits until the back's status is settled.
    if (!camera || IsSettled(camera->GetBackStatus())) m_pControls->typeCombo.OfferCaptureTypes(camera);
}

// To the single shot, which is kept as the series would have been.
void CPreviewWindow::FallBackToSupportedCaptureType() {
    const CaptureType type = GetImageDescription()->GetCaptureType();
    // Only a series is ever replaced; any other type stays, even if the camera cannot capture it.
    // The tests for a camera in use come before the pointer is dereferenced below.
    if (!IsSeries(type) || !IsCameraInUse() || !IsCameraMode()) return;
    CCamera& camera = *GetCurrentCamera();
    if (IsSettled(camera.GetBackStatus()) && !camera.CanCapture(type))
        GetImageDescription()->SetCaptureType(CaptureType::kSingleShot);
}

void CPreviewWindow::ShowTypeInCombo() {
    CTypeComboBox& combo = m_pControls->typeCombo;
    const CImageDescription& description = *GetImageDescription();
    if (combo.ListsCaptureTypes())
        combo.ShowCaptureType(description.GetCaptureType(), m_bTemporaryCapture);
    else
        combo.ShowFrame(description.GetFrame());
}

void CPreviewWindow::SelectFrame(FrameId frameId) {
    if (!m_pControls->IsAttached() || UseCameraSetups()) return;
    CImageDescription& description = *GetImageDescription();
    // An unchanged frame is skipped, because ChangeFrame() would reset the crop and fit the image
    // anew.
    if (frameId != kNoFrame && frameId != description.GetFrame()) ChangeFrame(frameId);
    if (!IsCameraMode()) description.ValidateFrame();
    // A recognized frame may be one that the user has left out of the list.
    GetFrameManager().EnableFrame(description.GetFrame(), true);
    // The list is rebuilt after the frame has been enabled, so that the combo can find the frame
    // it is to show.
    RefillTypeCombo();
    UpdateOutputSize();
}

// --- The user's choice ---

void CPreviewWindow::OnTypeChanged() {
    CTypeComboBox& combo = m_pControls->typeCombo;
    if (combo.GetCurSel() == CB_ERR) return;
    // Asked before CheckChoice(), so that the answer belongs to the entry picked, even if the
    // check moves the selection.
    const bool customizes = combo.IsCustomizeSelected();
    if (!combo.CheckChoice()) {
        if (customizes) OnCustomFrames();
    } else if (combo.ListsCaptureTypes()) {
        ChangeCaptureType(combo.GetCaptureType(), combo.IsTemporaryCapture());
    } else {
        const FrameId frameId = combo.GetFrame();
        // RefillTypeCombo() also ends here. Without this comparison each refill with frames would
        // count as a change, which can ask about leaving the image and resets the crop.
        if (frameId != GetImageDescription()->GetFrame()) ChangeFrame(frameId);
        auto* window = FindToolWindow<CFrameWindow>(ToolWindowId::CustomFrames);
        if (window && window->IsWindowVisible()) window->ShowFrame(GetCurrentFrameNumber());
    }
    // Reached after a refused choice too. If ChangeFrame() was refused, it has already put the
    // former frame back into the combo.
    combo.AcceptChoice();
    UpdateSetupChangedIndicator();
    UpdateSaveAndCaptureButtons();
}

void CPreviewWindow::OnCustomFrames() {
    auto* window = FindToolWindow<CFrameWindow>(ToolWindowId::CustomFrames);
    if (!window) return;
    window->ShowFrame(GetCurrentFrameNumber());
    GetApp()->GetToolWindows().Show(ToolWindowId::CustomFrames, true);
    window->SetForegroundWindow();
}

void CPreviewWindow::ChooseCaptureType(CaptureType type, bool temporary) {
    m_bTemporaryCapture = temporary;
    GetImageDescription()->SetCaptureType(type);
}

// Afterwards the type is the one that the user has chosen.
void CPreviewWindow::CaptureWithType(CaptureType type, bool temporary, const std::function<void()>& capture) {
    // Type and temporary flag are saved as a pair, because ChooseCaptureType() below overwrites
    // both.
    const auto chosen = static_cast<CaptureType>(GetImageDescription()->GetCaptureType());
    const bool wasTemporary = m_bTemporaryCapture;
    ChooseCaptureType(type, temporary);
    UpdateFromImageSetting(false);
    m_pCaptureFlow->SetShotBetween(true);
    capture();
    m_pCaptureFlow->SetShotBetween(false);
    // If the application began to quit during the capture, neither the type is restored nor the
    // controls updated.
    if (IsAppQuitting()) return;
    ChooseCaptureType(chosen, wasTemporary);
    UpdateFromImageSetting(false);
    UpdateSaveAndCaptureButtons();
}

void CPreviewWindow::ChangeCaptureType(CaptureType type, bool temporary) {
    ChooseCaptureType(type, temporary);
    const bool isSwitching = HasState(kStateSwitching);
    // While the form is switching, the capture flow is told that the type is not temporary, though
    // m_bTemporaryCapture keeps the choice.
    m_pCaptureFlow->SetTemporary(m_bTemporaryCapture && !isSwitching);
    // An image that is shown keeps its own size until the next capture.
    if (!isSwitching && IsCameraMode() && !m_pPreview->HasImage()) {
        m_pCaptureFlow->UpdatePreviewGeometry();
        FitNewImage();
    }
    UpdateOutputSize();
}

void CPreviewWindow::ChangeFrame(FrameId frameId) {
    // A frame set while the form is switching or a scan runs is not the user's: no question is
    // asked, the shown image is not dropped and no change is recorded.
    const bool isUsersChoice = !HasState(kStateSwitching) && !m_pPreview->IsScanRunning();
    if (isUsersChoice) m_pControls->modeSettings.BeginNextFilm(*this);
    // The description still holds the old frame here, so showing it again undoes the choice in the
    // combo.
    if (isUsersChoice && !ConfirmLeavingImage()) return ShowTypeInCombo();
    if (isUsersChoice) ReturnToDevice();
    GetImageDescription()->SetFrame(frameId, -1);
    // While switching only the geometry follows the frame; the crop, the fit and the output size
    // are left alone.
    if (HasState(kStateSwitching)) return m_pPreview->UpdateGeometry();
    if (isUsersChoice) {
        ShowTypeInCombo();
        DropPictureOfOtherFrame();
    }
    ResetCrop();
    FitNewImage();
    m_pControls->outputSize.Refresh();
    // Recorded last, so that the new frame and the reset crop are both in place.
    if (isUsersChoice) m_pPreview->RecordChange();
}

void CPreviewWindow::DropPictureOfOtherFrame() {
    ForgetShownImage();
    SetImageTitle("");
}
