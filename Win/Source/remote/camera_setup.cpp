#include "Win/Source/remote/camera_setup.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_description.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"

namespace {

using Setup = CEventPutCameraSetupRequest;

// With a number and an extension it must still fit a file's name.
constexpr std::size_t kLongestName = 200;

bool IsGiven(const std::string& text) {
    return !text.empty() && text != Setup::kSameText;
}

bool HasControlCharacter(const std::string& text) {
    return std::ranges::any_of(text,
                               [](unsigned char character) { return character < ' ' || character == 0x7F; });
}

// It becomes part of a file name, which must not lead out of the folder.
bool IsSafeImageName(const std::string& name) {
    return name.size() <= kLongestName && !HasControlCharacter(name) && IsLegalName(name) &&
           name.find_first_of("/\\") == std::string::npos && name.find("..") == std::string::npos &&
           name.find_first_not_of(" .") != std::string::npos;
}

// Clients name it as the host does. Empty when there is no such folder.
CFileSpec FindFolder(const std::string& hostPath) {
    if (!hostPath.starts_with('/') || HasControlCharacter(hostPath)) return {};
    const CString path = CanonicalPath(ProgramPath(hostPath + "/"));
    return FolderExists(path) ? MakeFileSpec(path) : CFileSpec();
}

// Nothing when the ISO shall stay; 0, which no camera takes, for a text that is no number.
std::optional<float> ParseISO(const std::string& text) {
    float hundredths = 0;
    std::from_chars(text.data(), text.data() + text.size(), hundredths);
    if (!std::isfinite(hundredths)) return 0;
    const float iso = hundredths / 100;
    if (hundredths == Setup::kSameNumber || std::abs(iso - 1) < 0.1f) return std::nullopt;
    return iso;
}

RemoteResult Refuse(EError error, const std::string& reason, const char* usualReason, std::int32_t stringId) {
    return {error, reason.empty() ? GetLocalizedString(usualReason, stringId) : reason};
}

RemoteResult SetTypeAndExposure(CPreviewWindow& form, RemoteCaptureType type, const Setup& setup) {
    std::string reason;
    const bool keepsType =
        type == RemoteCaptureType::kUnchanged || static_cast<int>(type) == Setup::kSameNumber;
    if (!keepsType && !form.SetRemoteCaptureType(type, reason))
        return Refuse(eErrorLumiVistaCaptureTypeInvalid, reason, "Capture type is not supported!", 9000);
    if (setup.m_nShutterSpeed != Setup::kSameNumber &&
        !form.SetRemoteShutterSpeed(setup.m_nShutterSpeed, reason))
        return Refuse(eErrorLumiVistaExposureInvalid, reason, "Exposure value is not supported!", 9001);
    if (setup.m_nAperture != Setup::kSameNumber && !form.SetRemoteAperture(setup.m_nAperture, reason))
        return Refuse(eErrorLumiVistaApertureInvalid, reason, "Aperture value is not supported!", 9002);
    if (const std::optional<float> iso = ParseISO(setup.m_sISO); iso && !form.SetRemoteISO(*iso, reason))
        return Refuse(eErrorLumiVistaISOInvalid, reason, "ISO value is not supported!", 9003);
    return {};
}

RemoteResult SetDestination(const Setup& setup) {
    const CFileSpec folder = IsGiven(setup.m_sImagePath) ? FindFolder(setup.m_sImagePath) : CFileSpec();
    if (IsGiven(setup.m_sImagePath) && folder.GetFullPath().empty())
        return {eErrorLumiVistaPathInvalid, GetLocalizedString("Image path doesn't exist!", 9004)};
    if (IsGiven(setup.m_sImageName) && !IsSafeImageName(setup.m_sImageName))
        return {eErrorLumiVistaPathInvalid,
                GetLocalizedString("The image name cannot be part of a file name!", 61110)};
    CIconViewer* viewer = CIconViewer::GetThumbnailsViewer();
    if (!viewer) return {};
    if (IsGiven(setup.m_sImagePath))
        GetApp()->GetBrowserWindow()->SwitchToFolder(folder.GetFullPath(), false);
    if (IsGiven(setup.m_sImageName)) viewer->SetNewImageName(setup.m_sImageName);
    return {};
}

}  // namespace

void ReadCameraSetup(const CPreviewWindow& form, CEventGetCameraSetupResponse& setup) {
    if (const CIconViewer* viewer = CIconViewer::GetThumbnailsViewer()) {
        setup.m_sCurrentImageName = viewer->GetNewImageName().String();
        setup.m_sCurrentImagePath = HostPath(viewer->GetLocation().GetFullPath());
    }
    setup.m_CaptureTypes = form.ListRemoteCaptureTypes();
    setup.m_Apertures = form.ListRemoteApertures();
    setup.m_ShutterSpeeds = form.ListRemoteShutterSpeeds();
    setup.m_ISOs = form.ListRemoteISOs();
    setup.m_nCurrentCaptureType = form.GetRemoteCaptureType();
    setup.m_nCurrentAperture = form.GetRemoteAperture();
    setup.m_nCurrentShutterSpeed = form.GetRemoteShutterSpeed();
    setup.m_sCurrentISO = std::to_string(std::lround(form.GetRemoteISO() * 100));
}

RemoteResult WriteCameraSetup(CPreviewWindow& form, RemoteCaptureType captureType, const Setup& setup) {
    const RemoteCaptureType formerType = form.GetRemoteCaptureType();
    const CImageDescription former = *GetImageDescription();
    RemoteResult result = SetTypeAndExposure(form, captureType, setup);
    if (result.error == eErrorOK) result = SetDestination(setup);
    if (result.error == eErrorOK) return result;

    std::string ignored;
    form.SetRemoteCaptureType(formerType, ignored);
    form.SetRemoteShutterSpeed(former.GetExposure(), ignored);
    form.SetRemoteAperture(former.GetAperture(), ignored);
    form.SetRemoteISO(former.GetISO(), ignored);
    return result;
}
