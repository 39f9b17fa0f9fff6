/*
 * Sets neutral gains for a camera capture in the preview window and sets the former ones again on
 * undo. The data lives in one NeutralizeState, which must hold valid former gains before DoIt or
 * UndoIt will run. DoIt notes there what UndoIt needs later: the colour temperature and the
 * default gains. If the state asks for it and the image's back is connected, both directions also
 * write the gains for the next captures. Failures go to the user in a message box, not to the
 * caller.
 */
#include "Win/Source/preview/undo/camera_neutral_command.h"

#include <algorithm>

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"

namespace {

// Null unless it has a camera, which develops captures also while a film scanner is the chosen device.
CPreviewWindow* FindCameraWindow() {
    CPreviewWindow* window = GetApp() && !IsAppQuitting() ? GetApp()->GetPreviewWindow() : nullptr;
    return window && window->GetCamera() ? window : nullptr;
}

// Preferences and camera get the same three gains, so that they stay in step. GetApp() is not
// checked here, because callers come through FindCameraWindow, which has done so.
void StoreAsDefault(CCamera& camera, const NeutralGains& gains) {
    GetApp()->GetPreferences()->SetNeutralGains(gains[0], gains[1], gains[2]);
    camera.SetNeutralGains(gains[0], gains[1], gains[2]);
}

void TellFailure(NeutralizeResult result) {
    ShowErrorBox(
        result == NeutralizeResult::kDiskFull
            ? GetLocalizedString("Not enough disk space.", 41795)
            : GetLocalizedString(
                  "The image could not be neutralized. Please check that its file can be written.", 64540));
}

// Anything below kOK is a failure and is told in any case. What is left is told only when a chart
// was looked for, so a plain neutralization that succeeds stays silent.
void TellResult(const CCamera& camera, NeutralizeResult result, bool detectsChart) {
    if (result < NeutralizeResult::kOK) return TellFailure(result);
    if (!detectsChart) return;
    if (result == NeutralizeResult::kNoChart) {
        ShowErrorBox(
            GetLocalizedString("Unable to detect Macbeth chart! The picture was only made neutral where you "
                               "clicked. To calibrate the color temperature, click the gray patch next to "
                               "the red one.",
                               64542));
    } else {
        ShowMessageBox("Color temperature calibrated: " + IntToString(camera.GetColorTemperature()),
                       MB_ICONINFORMATION);
    }
}

}  // namespace

CCameraNeutralCommand::CCameraNeutralCommand(const CImageCorrection* correction,
                                             const CImageDescription* description, std::int32_t index)
    : CUndoCommand(correction, description, index, UndoKind::CameraNeutral) {
    // The base class starts out enabled, so this has to be switched off here.
    CUndoCommand::SetEnabled(false);
}

// Only this class's own state goes back to its defaults. The base's kind, index and snapshot stay,
// and IsValid is false until new former gains are set.
void CCameraNeutralCommand::Reset() {
    m_state = {};
    m_keepsGainsOnUndo = false;
    SetEnabled(false);
}

// One negative gain is enough to fail: {1.2, 1, 0} is valid, {1.2, 1, -1} is not.
bool CCameraNeutralCommand::IsValid() const {
    return std::ranges::all_of(m_state.formerGains, [](float gain) { return gain >= 0; });
}

// The floats are compared exactly. A DoIt that failed has made all three sets equal, so this is
// then false.
bool CCameraNeutralCommand::HasChangedGains() const {
    return m_state.formerGains != m_state.gains ||
           (m_state.storeAsDefault && m_state.formerDefault != m_state.gains);
}

bool CCameraNeutralCommand::IsForNextCaptures(const CPreviewWindow& window) const {
    return m_state.storeAsDefault && window.IsBackOfImageConnected();
}

bool CCameraNeutralCommand::DoIt() {
    CPreviewWindow* window = FindCameraWindow();
    if (!window || !IsValid()) return false;
    CCamera& camera = *window->GetCamera();
    Trace("0.CCameraNeutralCommand::DoIt");
    // Read before SetCameraGain, since UndoIt needs the value from before the change.
    m_state.colorTemperature = camera.GetColorTemperature();

    // The corner (0, 0) is a point; one negative coordinate is enough to mean none.
    const bool hasPoint = m_state.x >= 0 && m_state.y >= 0;
    if (!hasPoint && !IsEnabled()) {
        Trace("2.CCameraNeutralCommand::DoIt");
        const bool undone = UndoIt();
        Trace("3.CCameraNeutralCommand::DoIt");
        return undone;
    }

    NeutralGains& former = m_state.formerGains;
    const NeutralizeResult result =
        window->SetCameraGain(m_state.x, m_state.y, m_state.gains, former, m_state.detectChart);
    if (result < NeutralizeResult::kOK) {
        // Nothing has changed, so HasChangedGains must find no difference, in the default gains
        // either.
        former = m_state.formerDefault = m_state.gains;
    } else if (IsForNextCaptures(*window)) {
        NeutralGains& next = m_state.formerDefault;
        // The old defaults have to be read before StoreAsDefault overwrites them.
        GetApp()->GetPreferences()->GetNeutralGains(next[0], next[1], next[2]);
        StoreAsDefault(camera, m_state.gains);
    }
    TellResult(camera, result, m_state.detectChart);
    Trace("1.CCameraNeutralCommand::DoIt");
    // True even after a failure; HasChangedGains tells the two cases apart.
    return true;
}

bool CCameraNeutralCommand::UndoIt() {
    // Comes before the search for the window, so this succeeds without a camera too.
    if (m_keepsGainsOnUndo) return true;
    CPreviewWindow* window = FindCameraWindow();
    if (!window || !IsValid()) return false;
    CCamera& camera = *window->GetCamera();
    Trace("0.CCameraNeutralCommand::UndoIt");
    if (m_state.detectChart && window->IsBackOfImageConnected())
        camera.SetColorTemperature(m_state.colorTemperature);
    // A copy goes into the call, so the state keeps its former gains for another undo or redo. The
    // point (-1, -1) means that the gains are given, not measured.
    NeutralGains gains = m_state.formerGains;
    NeutralGains replaced{};
    const NeutralizeResult result = window->SetCameraGain(-1, -1, gains, replaced, false);
    TellResult(camera, result, false);
    if (IsForNextCaptures(*window)) StoreAsDefault(camera, m_state.formerDefault);
    return true;
}
