// The camera's settings as remote clients read and change them: the Type combo's, and the exposure window's.

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/events.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/exposure/exposure_window.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_description.h"

namespace {

// Reported by GetRemoteISO when there is no exposure window to ask, where the shutter and aperture
// getters report 0.
constexpr float kUsualISO = 50;

// The name is the English text and stringId its number; GetLocalizedString takes both.
struct OfferedType {
    RemoteCaptureType type;
    const char* name;
    std::int32_t stringId;
};
// Clients get the types in this order. It is also the list of what they may set:
// SetRemoteCaptureType refuses a type without an entry here, even if the camera could take it.
constexpr OfferedType kOfferedTypes[] = {
    {RemoteCaptureType::kPreview, "Preview", 41474},
    {RemoteCaptureType::kSingleShot, "Single Shot", 41475},
    {RemoteCaptureType::kMultiShot, "Multi Shot", 41476},
    {RemoteCaptureType::kMicroStep, "Micro Step", 41477},
};

// A preview is taken as a single shot, and what sets it apart travels beside the type, as the
// second argument of ChooseCaptureType. The other types are cast by number, so their values must
// be the same in both enumerations.
CaptureType ToCaptureType(RemoteCaptureType type) {
    return type == RemoteCaptureType::kPreview ? CaptureType::kSingleShot : static_cast<CaptureType>(type);
}

// Null outside camera mode.
CExposureWindow* GetExposureWindow(const CPreviewWindow& form) {
    return form.IsCameraMode() ? CExposureWindow::Get() : nullptr;
}

// The member pointer picks which of the window's lists is read, so the three public functions
// differ in that alone. Outside camera mode the list is empty.
std::vector<std::string> ListValues(const CPreviewWindow& form,
                                    std::vector<CString> (CExposureWindow::*list)() const) {
    std::vector<std::string> values;
    if (const CExposureWindow* window = GetExposureWindow(form)) {
        for (const CString& value : (window->*list)())
            values.push_back(value.String());
    }
    return values;
}

// Shared by the three exposure setters. The window itself judges the value and is handed the tries
// flag. The reason is written in each case: emptied on success, the caller's refusal if the window
// says no, and the text about camera mode if there is no window.
template <class Value>
bool SetValue(const CPreviewWindow& form, bool (CExposureWindow::*set)(Value, bool), Value value, bool tries,
              const char* refusal, std::string& reason) {
    CExposureWindow* window = GetExposureWindow(form);
    const bool isSet = window && (window->*set)(value, tries);
    reason = isSet ? "" : window ? refusal : GetLocalizedString("LumiVista is not in camera mode!", 41836);
    return isSet;
}

}  // namespace

// --- The capture type ---

bool CPreviewWindow::IsCaptureTypeSupported(CaptureType type) const {
    return IsCameraMode() && GetCurrentCamera()->CanCapture(type);
}

// Each entry is the type's number, an exclamation mark and the localized name, so a client can
// send the number back whatever the language is. Preview and Single Shot both ask the camera about
// kSingleShot, so they are listed together or not at all.
std::vector<std::string> CPreviewWindow::ListRemoteCaptureTypes() const {
    std::vector<std::string> list;
    for (const OfferedType& offered : kOfferedTypes) {
        if (IsCaptureTypeSupported(ToCaptureType(offered.type)))
            list.push_back(std::to_string(static_cast<int>(offered.type)) + "!" +
                           GetLocalizedString(offered.name, offered.stringId));
    }
    return list;
}

// Turns back what ToCaptureType merges: a stored single shot is reported as a preview while
// m_bTemporaryCapture is set. For the other types the flag doesn't count.
RemoteCaptureType CPreviewWindow::GetRemoteCaptureType() const {
    if (!IsCameraMode()) return RemoteCaptureType::kSingleShot;
    const auto type = static_cast<RemoteCaptureType>(GetImageDescription()->GetCaptureType());
    return type == RemoteCaptureType::kSingleShot && m_bTemporaryCapture ? RemoteCaptureType::kPreview : type;
}

bool CPreviewWindow::SetRemoteCaptureType(RemoteCaptureType type, std::string& reason, bool tries) {
    if (!IsCameraMode()) return false;
    // Checked before the conversion, as ToCaptureType would cast a number that isn't in the table
    // without complaint.
    const bool isOffered = std::ranges::count(kOfferedTypes, type, &OfferedType::type) > 0;
    if (!isOffered || !IsCaptureTypeSupported(ToCaptureType(type))) {
        reason = GetLocalizedString("Unsupported image capture type!", 41840);
        return false;
    }
    // A trial ends here, after the checks and before anything is changed.
    if (tries) return true;
    ChooseCaptureType(ToCaptureType(type), type == RemoteCaptureType::kPreview);
    RefillTypeCombo();
    return true;
}

// --- The exposure ---

std::vector<std::string> CPreviewWindow::ListRemoteShutterSpeeds() const {
    return ListValues(*this, &CExposureWindow::ListShutterValues);
}

std::vector<std::string> CPreviewWindow::ListRemoteApertures() const {
    return ListValues(*this, &CExposureWindow::ListApertureValues);
}

std::vector<std::string> CPreviewWindow::ListRemoteISOs() const {
    return ListValues(*this, &CExposureWindow::ListIsoValues);
}

// The window's own code, of the kind SetRemoteShutterSpeed takes, or 0 outside camera mode.
std::int32_t CPreviewWindow::GetRemoteShutterSpeed() const {
    const CExposureWindow* window = GetExposureWindow(*this);
    return window ? window->GetShutterCode() : 0;
}

std::int32_t CPreviewWindow::GetRemoteAperture() const {
    const CExposureWindow* window = GetExposureWindow(*this);
    return window ? window->GetApertureCode() : 0;
}

float CPreviewWindow::GetRemoteISO() const {
    const CExposureWindow* window = GetExposureWindow(*this);
    return window ? window->GetIso() : kUsualISO;
}

bool CPreviewWindow::SetRemoteShutterSpeed(std::int32_t code, std::string& reason, bool tries) {
    return SetValue(*this, &CExposureWindow::SetShutterCode, code, tries,
                    GetLocalizedString("Unsupported exposure value!", 41841), reason);
}

bool CPreviewWindow::SetRemoteAperture(std::int32_t code, std::string& reason, bool tries) {
    return SetValue(*this, &CExposureWindow::SetApertureCode, code, tries,
                    GetLocalizedString("Unsupported aperture value!", 41842), reason);
}

bool CPreviewWindow::SetRemoteISO(float iso, std::string& reason, bool tries) {
    return SetValue(*this, &CExposureWindow::SetIso, iso, tries,
                    GetLocalizedString("Unsupported ISO value!", 41843), reason);
}

// Puts back a capture type and an exposure held by the caller. Refusals are not reported: each
// step is tried by itself, and one that fails doesn't keep the later ones from running.
void CPreviewWindow::RestoreCameraSetup(RemoteCaptureType type, const CImageDescription& exposure) {
    std::string ignored;
    // A type that is set already is left alone. One that the remote way refuses, because the
    // camera doesn't support it or camera mode is off, is chosen directly, without that check.
    if (GetRemoteCaptureType() != type && !SetRemoteCaptureType(type, ignored))
        ChooseCaptureType(ToCaptureType(type), type == RemoteCaptureType::kPreview);
    // The window is given the values first. The image description takes over the exposure last, so
    // it gets it even where the window has refused a value.
    SetRemoteShutterSpeed(exposure.GetExposure(), ignored);
    SetRemoteAperture(exposure.GetAperture(), ignored);
    SetRemoteISO(exposure.GetISO(), ignored);
    // A back that has gone takes no aperture.
    GetImageDescription()->TakeOverExposure(exposure);
}
