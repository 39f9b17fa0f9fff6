/*
 * Keeps what a remote client wishes for its shots apart from what the person at the computer has
 * set. Change tests a request together with the earlier wishes and stores the result only if the
 * form accepts it. Shoot applies the wishes for the length of one shot, directs the new file to
 * the wished folder and name, and brings the user's setup back when it returns. Read reports the
 * form's state with the wishes laid over it, so that a client sees its own settings.
 */
#include "Win/Source/remote/camera_setup.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "common/scope_exit.h"
#include "common/utf8.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_description.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"

namespace {

using Setup = CEventPutCameraSetupRequest;

// With a number and an extension it must still fit a file's name.
constexpr std::size_t kLongestName = 200;

// An empty text and kSameText both mean that the client leaves the setting alone.
bool IsGiven(const std::string& text) {
    return !text.empty() && text != Setup::kSameText;
}

bool IsTypeGiven(RemoteCaptureType type) {
    return type != RemoteCaptureType::kUnchanged && static_cast<int>(type) != Setup::kSameNumber;
}

bool HasControlCharacter(const std::string& text) {
    // The character is taken as unsigned, since the bytes of UTF-8 beyond ASCII could otherwise be
    // negative and count as control characters.
    return std::ranges::any_of(text,
                               [](unsigned char character) { return character < ' ' || character == 0x7F; });
}

// It becomes part of a file name, which must not lead out of the folder.
bool IsSafeImageName(const std::string& name) {
    // The length is counted in bytes. Separators and two dots in a row are refused wherever they
    // stand, and at least one character must be something other than a space or a dot.
    return name.size() <= kLongestName && IsValidUtf8(name) && !HasControlCharacter(name) &&
           IsLegalName(name) && name.find_first_of("/\\") == std::string::npos &&
           name.find("..") == std::string::npos && name.find_first_not_of(" .") != std::string::npos;
}

// Clients name it as the host does. Empty when there is no such folder.
CFileSpec FindFolder(const std::string& hostPath) {
    // Only absolute host paths are accepted. Callers recognise the empty result by its empty full
    // path.
    if (!hostPath.starts_with('/') || HasControlCharacter(hostPath)) return {};
    const CString path = CanonicalPath(ProgramPath(hostPath + "/"));
    return FolderExists(path) ? MakeFileSpec(path) : CFileSpec();
}

// Nothing when the ISO shall stay; 0, which no camera takes, for a text that is no number.
std::optional<float> ParseISO(const std::string& text) {
    // The text holds hundredths: "40000" is ISO 400. A value of about 1, from "100", counts as no
    // wish, just like kSameNumber.
    float hundredths = 0;
    std::from_chars(text.data(), text.data() + text.size(), hundredths);
    // from_chars also reads "inf" and "nan", which must not reach the camera as a speed.
    if (!std::isfinite(hundredths)) return 0;
    const float iso = hundredths / 100;
    if (hundredths == Setup::kSameNumber || std::abs(iso - 1) < 0.1f) return std::nullopt;
    return iso;
}

RemoteResult Refuse(EError error, const std::string& reason, const char* usualReason, std::int32_t stringId) {
    // The reason given by the form goes first; the usual text stands in when it gave none.
    return {error, reason.empty() ? GetLocalizedString(usualReason, stringId) : reason};
}

// The settings of `wishes`, and in place of them those that the request names.
Setup AddTo(const Setup& wishes, const Setup& request) {
    // Works on a copy, so that the caller can drop the result if a check fails later.
    Setup all = wishes;
    if (IsTypeGiven(request.m_nCaptureType)) all.m_nCaptureType = request.m_nCaptureType;
    if (request.m_nAperture != Setup::kSameNumber) all.m_nAperture = request.m_nAperture;
    if (request.m_nShutterSpeed != Setup::kSameNumber) all.m_nShutterSpeed = request.m_nShutterSpeed;
    if (ParseISO(request.m_sISO)) all.m_sISO = request.m_sISO;
    if (IsGiven(request.m_sImageName)) all.m_sImageName = request.m_sImageName;
    if (IsGiven(request.m_sImagePath)) all.m_sImagePath = request.m_sImagePath;
    return all;
}

// Stops at the first refusal, and what was set before it stays set. In Shoot, CUsersSetup undoes
// that; Change passes `tries` as true instead.
RemoteResult SetTypeAndExposure(CPreviewWindow& form, RemoteCaptureType type, const Setup& setup,
                                bool tries = false) {
    std::string reason;
    if (IsTypeGiven(type) && !form.SetRemoteCaptureType(type, reason, tries))
        return Refuse(eErrorLumiVistaCaptureTypeInvalid, reason, "Capture type is not supported!", 9000);
    if (setup.m_nShutterSpeed != Setup::kSameNumber &&
        !form.SetRemoteShutterSpeed(setup.m_nShutterSpeed, reason, tries))
        return Refuse(eErrorLumiVistaExposureInvalid, reason, "Exposure value is not supported!", 9001);
    if (setup.m_nAperture != Setup::kSameNumber && !form.SetRemoteAperture(setup.m_nAperture, reason, tries))
        return Refuse(eErrorLumiVistaApertureInvalid, reason, "Aperture value is not supported!", 9002);
    if (const std::optional<float> iso = ParseISO(setup.m_sISO);
        iso && !form.SetRemoteISO(*iso, reason, tries))
        return Refuse(eErrorLumiVistaISOInvalid, reason, "ISO value is not supported!", 9003);
    return {};
}

RemoteResult CheckDestination(const Setup& setup) {
    // A wish that is not given passes, since Shoot then uses the viewer's folder or name.
    if (IsGiven(setup.m_sImagePath) && FindFolder(setup.m_sImagePath).GetFullPath().empty())
        return {eErrorLumiVistaPathInvalid, GetLocalizedString("Image path doesn't exist!", 9004)};
    if (IsGiven(setup.m_sImageName) && !IsSafeImageName(setup.m_sImageName))
        return {eErrorLumiVistaPathInvalid,
                GetLocalizedString("The image name cannot be part of a file name!", 61110)};
    return {};
}

// Brings back what the person at the computer has chosen.
class CUsersSetup {
public:
    explicit CUsersSetup(CPreviewWindow& form) : m_form(form) {
        m_form.GetCaptureFlow()->SetShotBetween(true);
    }
    // The setup is restored only while the form is still in camera mode and the application is not
    // quitting. This body runs before the members are destroyed, so m_loan still exists during the
    // restoring.
    ~CUsersSetup() {
        m_form.GetCaptureFlow()->SetShotBetween(false);
        if (!IsAppQuitting() && m_form.IsCameraMode()) m_form.RestoreCameraSetup(m_type, m_description);
    }
    CUsersSetup(const CUsersSetup&) = delete;
    CUsersSetup& operator=(const CUsersSetup&) = delete;

private:
    // Must stay the first member: members are initialised in this order, and m_type is read
    // through it. All of them are filled before the constructor's body runs, and so before Shoot
    // changes a setting.
    CPreviewWindow& m_form;
    const CPreferences::Loan m_loan{*GetApp()->GetPreferences()};
    const RemoteCaptureType m_type = m_form.GetRemoteCaptureType();
    const CImageDescription m_description = *GetImageDescription();
};

}  // namespace

void CClientSetup::Read(const CPreviewWindow& form, CEventGetCameraSetupResponse& setup) const {
    // Without a viewer, name and path are filled only from the wishes below.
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
    // Written in hundredths, the form that ParseISO reads: 400 becomes "40000".
    setup.m_sCurrentISO = std::to_string(std::lround(form.GetRemoteISO() * 100));

    // From here on the wishes replace what the form reported, so this has to follow the reading
    // above.
    if (IsTypeGiven(m_wishes.m_nCaptureType)) setup.m_nCurrentCaptureType = m_wishes.m_nCaptureType;
    if (m_wishes.m_nAperture != Setup::kSameNumber) setup.m_nCurrentAperture = m_wishes.m_nAperture;
    if (m_wishes.m_nShutterSpeed != Setup::kSameNumber)
        setup.m_nCurrentShutterSpeed = m_wishes.m_nShutterSpeed;
    if (ParseISO(m_wishes.m_sISO)) setup.m_sCurrentISO = m_wishes.m_sISO;
    if (IsGiven(m_wishes.m_sImageName)) setup.m_sCurrentImageName = m_wishes.m_sImageName;
    if (IsGiven(m_wishes.m_sImagePath)) setup.m_sCurrentImagePath = m_wishes.m_sImagePath;
}

RemoteResult CClientSetup::Change(CPreviewWindow& form, const Setup& request) {
    const Setup wishes = AddTo(m_wishes, request);
    // The photographer may release the shutter just now.
    RemoteResult result = SetTypeAndExposure(form, wishes.m_nCaptureType, wishes, true);
    if (result.error == eErrorOK) result = CheckDestination(wishes);
    // Stored as a whole or not at all: a refused request leaves the earlier wishes in force.
    if (result.error == eErrorOK) m_wishes = wishes;
    return result;
}

RemoteResult CClientSetup::Shoot(CPreviewWindow& form, RemoteCaptureType type, const Setup& request,
                                 const std::function<RemoteResult()>& shoot) {
    Setup wishes = AddTo(m_wishes, request);
    // The type of this shot comes in `type` and is not remembered; the wished type stays what it
    // was before.
    wishes.m_nCaptureType = m_wishes.m_nCaptureType;
    // Has to exist before the first setting is changed. Its destructor then restores the user's
    // setup on the early return too, and when shoot() throws.
    const CUsersSetup users(form);
    RemoteResult result = SetTypeAndExposure(form, type, wishes);
    if (result.error == eErrorOK) result = CheckDestination(wishes);
    if (result.error != eErrorOK) return result;
    // Stored before the shot, so the wishes remain even if the shot itself fails.
    m_wishes = wishes;
    // Thumbnails go on showing what the person at the computer looks at.
    CThumbnailHandlerPC* const handler = form.GetThumbnailHandler();
    const CIconViewer* viewer = CIconViewer::GetThumbnailsViewer();
    if (handler && viewer) {
        handler->SetDestination(
            {{IsGiven(wishes.m_sImagePath) ? FindFolder(wishes.m_sImagePath) : viewer->GetLocation(),
              IsGiven(wishes.m_sImageName) ? wishes.m_sImageName : viewer->GetNewImageName().String()}});
    }
    // Declared after `users` and therefore run before its destructor: first the destination is
    // cleared, then the camera setup comes back. Both happen after shoot() has returned.
    const ScopeExit reset([handler] {
        if (handler) handler->SetDestination({});
    });
    return shoot();
}
