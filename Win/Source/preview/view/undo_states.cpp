// Recording and restoring the states of the image's setup.

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/undo/camera_neutral_command.h"
#include "Win/Source/preview/undo/setup_state_history.h"
#include "Win/Source/shell/app.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"

// Takes the command over in any case. It is dropped, with false as the result, while a state is
// being restored, so that an undo doesn't record itself.
bool CPreview::AddUndoState(std::unique_ptr<CUndoCommand> command) {
    if (!command || m_bRestoringState) return false;
    m_SetupHistory->PushNew(CSetupState(std::move(command)));
    return true;
}

void CPreview::RecordChange() {
    if (!m_pPreviewWindow || IsAppQuitting()) return;
    m_pPreviewWindow->UpdateSetupChangedIndicator();
    AddUndoStateOfKind(UndoKind::SetupUpdate);
}

void CPreview::AddUndoStateOfKind(UndoKind kind) {
    // A state belongs to a setup, and -1 means that none is selected.
    if (m_bRestoringState || !m_pPreviewWindow || m_pPreviewWindow->GetCurrentSetupId() == -1) return;
    auto command = CUndoCommand::Create(kind, GetImageCorrection(), GetImageDescription(),
                                        m_pPreviewWindow->GetCurrentSetupId());
    if (!command) return;
    // Typed changes in a row become one step: each drops the state that the last one recorded, as
    // long as that is still current. This comes before the comparison below, so typing the old
    // value again leaves no step at all.
    if (m_isTyping && IsCurrentStep(m_typedStep)) m_SetupHistory->DropCurrent();
    // Neither a click that changed nothing nor a rendering for another reason, such as a new display profile,
    // is a step of the user's. The camera's gains are not in the snapshot.
    const CSetupState* current = m_SetupHistory->GetCurrent();
    const bool isSnapshotAll = kind != UndoKind::CameraNeutral;
    if (isSnapshotAll && current && command->HasSameSnapshot(current->GetCommand())) return;
    AddUndoState(std::move(command));
    if (m_isTyping) m_typedStep = m_SetupHistory->GetCurrent()->GetCommand().GetSerialNumber();
}

// An empty number equals no step, so this is false before anything has been typed.
bool CPreview::IsCurrentStep(std::optional<std::int32_t> serialNumber) const {
    const CSetupState* current = m_SetupHistory->GetCurrent();
    return current && serialNumber == current->GetCommand().GetSerialNumber();
}

void CPreview::RunTypedChange(const std::function<void()>& change) {
    const ScopedValue typing(m_isTyping, true);
    change();
}

// Runs a change of the setup and attaches the change of exposure to the state that results. If the
// change recorded a state, that one gets it. If it recorded none but the exposure differs, a state
// is added without the usual comparison of snapshots. If neither happened, the history stays as it
// is.
void CPreview::RunSetupChange(const CImageDescription& before, const std::function<void()>& change) {
    const CSetupState* const former = m_SetupHistory->GetCurrent();
    // The serial number is kept because the change may drop the state that `former` points to.
    // After the change the pointer only tells whether there was a state.
    const std::int32_t formerStep = former ? former->GetCommand().GetSerialNumber() : -1;
    change();
    const CExposureOfSetup exposure(before, *GetImageDescription());
    // It may be all that the setup has changed.
    if (former && IsCurrentStep(formerStep) && exposure.IsChange())
        AddUndoState(CUndoCommand::Create(UndoKind::SetupUpdate, GetImageCorrection(), GetImageDescription(),
                                          m_pPreviewWindow->GetCurrentSetupId()));
    if (!IsCurrentStep(formerStep) && m_SetupHistory->GetCurrent())
        m_SetupHistory->GetCurrent()->exposure = exposure;
}

bool CPreview::CanUndo() const {
    return m_SetupHistory->CanUndo();
}

bool CPreview::CanRedo() const {
    return m_SetupHistory->CanRedo();
}

void CPreview::Undo() {
    // The check comes before the history moves; otherwise its position would shift without the
    // state being restored.
    if (!m_bRestoringState) RestoreSetupState(m_SetupHistory->Undo(), true);
}

void CPreview::Redo() {
    if (!m_bRestoringState) RestoreSetupState(m_SetupHistory->Redo(), false);
}

void CPreview::ClearHistory() {
    // The state that is being restored must outlive that.
    if (!m_bRestoringState) m_SetupHistory->Clear();
}

std::unique_ptr<CImageSetting> CPreview::CopyFormerSetting() const {
    const CSetupState* const former = m_SetupHistory->GetFormer();
    // A white balance isn't among the settings.
    if (!former || m_SetupHistory->GetCurrent()->GetCommand().GetKind() == UndoKind::CameraNeutral)
        return nullptr;
    // The snapshot is read into a new setting, so the image keeps its own correction and
    // description.
    std::unique_ptr<CImageSetting> setting = GetImageData()->MakeImageSetting();
    std::int32_t setupId = -1;
    const bool isRead =
        former->GetCommand().RestoreSnapshot(setting->GetCorrection(), setting->GetDescription(), setupId);
    // A conditional expression doesn't move a local variable by itself, and a unique_ptr cannot be
    // copied.
    return isRead ? std::move(setting) : nullptr;
}

// Makes the given setting the first state and the image's present one the second, so that one undo
// leads back to the setting. If their snapshots are equal, only the first is recorded.
void CPreview::BeginHistoryWith(const CImageSetting& setting) {
    ClearHistory();
    AddUndoState(CUndoCommand::Create(UndoKind::SetupUpdate, setting.GetCorrection(),
                                      setting.GetDescription(), m_pPreviewWindow->GetCurrentSetupId()));
    RecordChange();
}

void CPreview::RestoreSetupState(const CSetupState* state, bool undo) {
    if (!state || !m_pPreviewWindow || IsAppQuitting()) return;
    // The calls below update controls and windows. Until this returns, whatever they try to record
    // is refused, and a nested undo, redo or clearing does nothing.
    const ScopedValue restoring(m_bRestoringState, true);
    CUndoCommand& command = state->GetCommand();
    // Read now, because the snapshot overwrites the description.
    const FrameId frame = GetImageDescription()->GetFrame();
    std::int32_t setupId = -1;
    if (!command.RestoreSnapshot(GetImageCorrection(), GetImageDescription(), setupId) || setupId == -1)
        return;
    GetImageData()->UpdateColorWorld();
    // A change of exposure is stored with the later of the two states it lies between. Going from
    // B back to A, that is the next state, B; going from A forward to B, it is the current one,
    // again B.
    CSetupState* const change = undo ? m_SetupHistory->GetNext() : m_SetupHistory->GetCurrent();
    if (change && change->exposure) change->exposure->StepOver(*GetImageDescription(), undo);
    if (setupId != m_pPreviewWindow->GetCurrentSetupId()) {
        m_pPreviewWindow->SelectSetup(setupId, false);
        m_pPreviewWindow->GetControls().modeSettings.OnSetupRestored(*m_pPreviewWindow, setupId);
    }
    m_pPreviewWindow->DropPictureOfOtherLight();

    // The description already has the restored rotation while m_nRotation still has the one on
    // display. The geometry is worked out again only if the rotation or the frame differs.
    if (Orientation::Current().rotation != m_nRotation || GetImageDescription()->GetFrame() != frame) {
        // Asked before the geometry changes, since the answer afterwards could be different.
        const bool wasFitted = IsFitted();
        UpdateGeometry();
        if (wasFitted) FitToPage();
        m_pPreviewWindow->ShowZoomPercent();
    }
    m_pCropTracker->UpdateFromCrop();
    m_pPreviewWindow->UpdateFromImageSetting(true);
    if (undo ? command.UndoIt() : command.DoIt()) GetApp()->UpdateToolWindows();
    // Whatever the command said, the snapshot is in force now.
    UpdatePreview(0, true, false);
    Invalidate(false);
}

// Passes a point with zero gains and leaves the command disabled, whereas SetNeutralGains passes
// gains without a point and enables it.
void CPreview::NeutralizeAtPoint(double x, double y) {
    Neutralize({.formerGains = {0, 0, 0}, .gains = {0, 0, 0}, .x = x, .y = y}, false);
}

void CPreview::SetNeutralGains(double red, double green, double blue) {
    const NeutralGains gains{static_cast<float>(red), static_cast<float>(green), static_cast<float>(blue)};
    Neutralize({.formerGains = {0, 0, 0}, .gains = gains}, true);
}

// Does nothing unless a capture is shown and no state is being restored. The command runs first,
// and the history gets its two states only if the gains have really changed.
void CPreview::Neutralize(const NeutralizeState& request, bool withGains) {
    const CCaptureFlow* flow = m_pPreviewWindow ? m_pPreviewWindow->GetCaptureFlow() : nullptr;
    if (!flow || !flow->IsCaptureShown() || m_bRestoringState) return;
    NeutralizeState state = request;
    // The result is to be stored as the default only for an image just taken, with its back
    // connected and no picture of another back on display.
    state.storeAsDefault = flow->IsImageJustTaken() && m_pPreviewWindow->IsBackOfImageConnected() &&
                           !m_pPreviewWindow->IsPictureOfOtherBack();
    state.detectChart = IsAltKeyDown();
    CCameraNeutralCommand change(nullptr, nullptr, -1);
    change.SetState(state);
    change.SetEnabled(withGains);
    {
        // Keeps the command's side effects out of the history. The scope must close before
        // RecordNeutralization, whose states would be refused as well.
        const ScopedValue keepsHistory(m_bRestoringState, true);
        change.DoIt();
    }
    if (change.HasChangedGains()) RecordNeutralization(change);
}

// Undo runs the command of the state that it arrives at. So the state before the change gets a command as
// well, which brings back the former gains from either side.
void CPreview::RecordNeutralization(const CCameraNeutralCommand& change) {
    // Both commands are made after the change. Their snapshots can still be the same, since the
    // gains aren't part of them.
    const auto make = [&] {
        return std::make_unique<CCameraNeutralCommand>(GetImageCorrection(), GetImageDescription(),
                                                       m_pPreviewWindow->GetCurrentSetupId());
    };
    std::unique_ptr<CCameraNeutralCommand> before = make();
    NeutralizeState formerState = change.GetState();
    formerState.x = formerState.y = -1;
    before->SetState(formerState);
    const CSetupState* current = m_SetupHistory->GetCurrent();
    // If the current state has the same snapshot, `before` takes its place. Otherwise the user
    // would have to undo twice, once without any effect: a history of S becomes before, after and
    // not S, before, after.
    if (current && before->HasSameSnapshot(current->GetCommand())) m_SetupHistory->DropCurrent();

    std::unique_ptr<CCameraNeutralCommand> after = make();
    after->SetState(change.GetState());
    after->SetEnabled(change.IsEnabled());
    // Undoing a later step arrives at this state and runs its UndoIt, which must leave the new
    // gains in force. Only the step back to `before` returns to the former ones.
    after->KeepGainsOnUndo();
    // The order of the two calls makes `after` the current state and `before` the one that an undo
    // reaches.
    AddUndoState(std::move(before));
    AddUndoState(std::move(after));
}
