/*
 * Turns one remote request into actions on the preview window and sends back one response.
 * HandleRemoteRequest creates the response, ExecuteSilently runs the request with message boxes
 * declined and exceptions caught, and ExecuteRemoteRequest chooses the branch from the kinds of
 * request and response. Each branch reports through a RemoteResult, whose error and reason are
 * copied into the response before it goes out. Two things outlast a call or reach beyond it: the
 * flag of a running request, which IsRemoteBusy reads, and the camera setups kept per client.
 * Callers ask IsRemoteBusy first, because a capture keeps the message loop alive and a second
 * request could otherwise start inside the first.
 */
#include "Win/Source/remote/request_execution.h"

#include <map>

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/scan/scan_qvx_window.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/capture/result_texts.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/camera_setup.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/shell/busy.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/capture/devices/device.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "platform/window/application.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr UINT kScanQvxButton = 32773;
// Serves twice: as the text of an unexpected exception and as the title for the errors of a shot.
constexpr std::int32_t kStringError = 8999;
constexpr std::int32_t kStringQvxScanFailed = 41746;

// Nobody may be at the computer to close a box. Its text goes into the server's log, and a question is
// declined.
class CSilentExecution {
public:
    // From here until the destructor IsRemoteBusy answers true, which keeps a nested message loop
    // from starting another request.
    CSilentExecution() { SetRemoteRequestRunning(true); }
    // The flag falls first, so that this request no longer counts as running when the waiting
    // events are resumed in the last step. Members are destroyed after this body, so m_answers is
    // still in place during these calls.
    ~CSilentExecution() {
        SetRemoteRequestRunning(false);
        ShowNoticesSoon();
        if (CPreviewWindow* form = GetMainPreviewWindow()) form->TakeWantedShot();
        ResumeRemoteEvents();
    }

private:
    // The mask strips icon and default-button bits before the comparison: MB_YESNO |
    // MB_ICONQUESTION is 0x24, the mask leaves 4, and the answer is IDNO. A plain notice gets
    // IDOK, the one answer it offers.
    static int Decline(const MessageBoxRequest& box) {
        GetRemoteServerDialog()->AppendToLog(box.text.String());
        const UINT buttons = box.type & MB_TYPEMASK;
        return static_cast<int>(buttons == MB_OK ? IDOK : buttons == MB_YESNO ? IDNO : IDCANCEL);
    }

    // Being a member, it takes effect before the constructor's body runs and lasts as long as the
    // object.
    const MessageBoxAnswers m_answers{Decline};
};

RemoteResult Refuse(const char* text, std::int32_t stringId) {
    return {eErrorLumiVista, GetLocalizedString(text, stringId)};
}

// Zero means success. A negative code is mapped, one above kLastCaptureError becomes the general
// eErrorLumiVista, and those between go out unchanged. The reason is built from the original code,
// so the detail survives the mapping.
RemoteResult GetCaptureResult(const CPreviewWindow& form, std::int32_t titleId) {
    const std::int32_t error = form.GetLastCaptureError();
    if (error == 0) return {};
    return {error < 0                   ? MapCaptureResultToError(error)
            : error > kLastCaptureError ? eErrorLumiVista
                                        : error,
            BuildErrorReasonText(error, titleId).String()};
}

// Of a picture that is kept, but has to be taken again. The person at the computer gets a message.
RemoteResult FindFlaw(const CCaptureFlow& flow) {
    // Asked only after GetCaptureResult has found no error, so the flow and its picture are those
    // of the shot just taken.
    const CCamera& camera = *flow.GetCamera();
    if (camera.IsCaptureDamaged()) {
        // The other one was the photographer's.
        const CNoticesForLater notices(ShowNoticesSoon);
        // The client gets this text alone; the path of the picture is added only for the message
        // on the screen.
        const std::string text =
            GetCatalogueText(kMessCamera, static_cast<std::int32_t>(CameraNotice::kTwoAtOnce));
        ShowMessageText((text + "\n" + flow.GetCurrentImageSpec().GetFullPath()).c_str());
        return {eErrorGeneralCaptureError, text};
    }
    const CaptureState state = camera.GetCaptureInfo().GetResult();
    // Just these two states count as flaws. Any other becomes kOK and leads to the empty result,
    // which means success.
    const CaptureResult flaw = state == CaptureState::kLightChanged ? CaptureResult::kLightChanged
                               : state == CaptureState::kMoved      ? CaptureResult::kMovement
                                                                    : CaptureResult::kOK;
    if (flaw == CaptureResult::kOK) return {};
    // One number serves both lookups, the error code for the client and the text that explains it.
    const auto code = static_cast<std::int32_t>(flaw);
    return {MapCaptureResultToError(code), GetResultCodeText(code).String()};
}

// The default stands for kSingleShot. kPutCameraSetup takes no picture and has left SetUpAndShoot
// before this is called.
RemoteCaptureType GetCaptureTypeOfShot(EEventType shot) {
    switch (shot) {
        case EEventType::kMultiShot:
            return RemoteCaptureType::kMultiShot;
        case EEventType::kMicroStep:
            return RemoteCaptureType::kMicroStep;
        case EEventType::kPreview:
            return RemoteCaptureType::kPreview;
        default:
            return RemoteCaptureType::kSingleShot;
    }
}

// Gives the setup that belongs to a connection, and makes an empty one at its first use. The
// reference survives changes to other entries, but not a later call that finds its own user
// disconnected.
CClientSetup& GetSetupOfClient(std::int32_t userId) {
    static std::map<std::int32_t, CClientSetup> setups;
    // Clearing out at each call keeps the map from growing with clients that have gone. If the
    // asking user is gone too, it gets a fresh entry, which the next call removes.
    std::erase_if(setups,
                  [](const auto& entry) { return !GetRemoteServerDialog()->IsUserConnected(entry.first); });
    return setups[userId];
}

RemoteResult SetUpAndShoot(CPreviewWindow& form, const CEventPutCameraSetupRequest& request) {
    CClientSetup& setup = GetSetupOfClient(request.m_nUserId);
    // A mere change of the setup ends here; what follows is for requests that also take a picture.
    if (request.m_nType == EEventType::kPutCameraSetup) return setup.Change(form, request);
    form.LeaveUnasked();
    form.ReadSettingsOfBack();
    {
        // What the photographer has taken before isn't the client's, nor is what there is to say about it.
        const CNoticesForLater notices(ShowNoticesSoon);
        // Earlier shots have to be fetched before the client's own, or their errors would be
        // reported as its result. The enclosing braces end the hold on notices before the new shot
        // begins.
        if (!form.FetchReleasedShots()) return GetCaptureResult(form, kStringError);
    }
    // Shoot gets the capture as a callback. The callback looks for a flaw only when the capture
    // itself reported no error, so a real error is not replaced by a milder one.
    return setup.Shoot(form, GetCaptureTypeOfShot(request.m_nType), request, [&form] {
        form.CaptureImage();
        const RemoteResult result = GetCaptureResult(form, kStringError);
        return result.error == eErrorOK ? FindFlaw(*form.GetCaptureFlow()) : result;
    });
}

RemoteResult ScanToRawFiles(CPreviewWindow& form) {
    if (form.IsCameraMode()) return Refuse("LumiVista is not in scanner mode!", 41839);
    // The state of the scan button decides, so a client can start a scan only when the user could.
    // A missing button counts as disabled.
    const CWnd* button = form.GetDescendantWindow(kScanQvxButton);
    if (!button || !button->IsWindowEnabled())
        return Refuse("Image capturing is disabled in LumiVista!", 41837);
    // Comes after the refusals, so that a refused request leaves the form as it was.
    form.LeaveUnasked();
    CScanQvxWindow::ScanForClient(form);
    return GetCaptureResult(form, kStringQvxScanFailed);
}

RemoteResult ExecuteRemoteRequest(CPreviewWindow& form, const CEventHeader& request,
                                  CEventHeaderResponse& response) {
    // Logon, logoff and scan are dealt with before the test for camera mode: the first two work in
    // either mode, and the scan needs the opposite one.
    if (auto* logon = dynamic_cast<CEventLumiVistaLogonResponse*>(&response)) {
        logon->m_sProductName = AfxGetApp()->m_strAppName.String();
        return {};
    }
    if (request.m_nType == EEventType::kLumiVistaLogoff) return {};
    if (request.m_nType == EEventType::kScanQvx) return ScanToRawFiles(form);

    // The type of the response marks a request to read the setup, the type of the request one to
    // change it. If neither fits, the event is unsupported.
    auto* current = dynamic_cast<CEventGetCameraSetupResponse*>(&response);
    const auto* wanted = dynamic_cast<const CEventPutCameraSetupRequest*>(&request);
    if (!current && !wanted)
        return {eErrorLumiVistaUnsupportedEvent, GetLocalizedString("Unsupported network event!", 41838)};
    if (!form.IsCameraMode()) return Refuse("LumiVista is not in camera mode!", 41836);
    if (wanted) return SetUpAndShoot(form, *wanted);
    GetSetupOfClient(request.m_nUserId).Read(form, *current);
    return {};
}

RemoteResult ExecuteSilently(const CEventHeader& request, CEventHeaderResponse& response) {
    // This also covers a missing form, which is why the form is dereferenced below without another
    // test. It comes before the guard, so a busy answer touches nothing.
    if (IsCaptureButtonDisabled())
        return {eErrorLumiVistaBusy, GetLocalizedString("LumiVista is busy! Please wait...", 41922)};
    const CSilentExecution silent;
    try {
        return ExecuteRemoteRequest(*GetMainPreviewWindow(), request, response);
    } catch (...) {
        // The guard was made outside the try block and still lives here, so a box opened by the
        // report is declined as well. Nothing is thrown on, and the caller still gets a result to
        // send.
        ReportCurrentException(__FILE__, __LINE__);
        return Refuse("Error!", kStringError);
    }
}

RemoteMode GetRemoteMode() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    const CDevice* device = form ? form->GetCurrentDevice() : nullptr;
    if (!device) return RemoteMode::kUnknown;
    // A virtual device is reported as such even while the form is in camera mode.
    return device->IsVirtual()    ? RemoteMode::kVirtual
           : form->IsCameraMode() ? RemoteMode::kCamera
                                  : RemoteMode::kScanner;
}

void LogFailure(CQZRPServerDlg& server, const CEventHeader& request, const RemoteResult& result) {
    server.AppendToLog("---> " + GetEventName(request.m_nType) + " from user " +
                       std::to_string(request.m_nUserId));
    if (server.LogsContents() && !request.DumpBody().empty()) server.AppendToLog(request.DumpBody());
    // The name may be null for an unknown code; the parentheses then stay empty.
    const char* name = ErrorCodeName(result.error);
    server.AppendToLog("Couldn't handle the message: ErrorCode (Text): " + std::to_string(result.error) +
                       " (" + (name ? name : "") + ") Reason: " + result.reason);
}

}  // namespace

bool IsRemoteBusy() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    // Without a form or a capture flow nothing could be carried out, so this counts as busy and
    // requests wait.
    if (!form || !form->GetCaptureFlow()) return true;
    return IsRemoteRequestRunning() || CBusyLock::IsBusy() || IsModalDialogOpen() ||
           !form->IsWindowEnabled() || !AfxGetMainWnd()->IsWindowEnabled() || IsUserInAMove(0);
}

bool IsCaptureButtonDisabled() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    // CanCapture matters only in camera mode. There it holds for every kind of request, so even a
    // logon is answered "busy" while it is false.
    return !form || (form->IsCameraMode() && !form->CanCapture());
}

bool MustWaitForFlash(const CEventHeader& request, std::uint64_t waited) {
    // Each of those shots may begin the wait anew.
    constexpr std::uint64_t longest = 10'000;
    const CPreviewWindow* form = GetMainPreviewWindow();
    const bool isShot = request.m_nType == EEventType::kSingleShot ||
                        request.m_nType == EEventType::kMultiShot ||
                        request.m_nType == EEventType::kMicroStep || request.m_nType == EEventType::kPreview;
    // The limit ends the wait even if the flash still recharges: with time remaining, a shot that
    // has waited 9,999 has to go on waiting, and one at 10,000 does not. The camera is reached
    // only after the form and its mode have been checked.
    return isShot && waited < longest && form && form->IsCameraMode() &&
           form->GetCaptureFlow()->GetCamera()->GetProtocol()->GetRemainingRechargeTime() > 0;
}

void HandleRemoteRequest(const CEventHeader& request) {
    // One that somebody has left open was for the picture that was shown then.
    ClosePopups();
    // Made before the request runs, so that there is something to send after a refusal or an
    // exception too.
    const std::unique_ptr<CEventHeaderResponse> response = CreateResponseTo(request);
    const RemoteResult result = ExecuteSilently(request, *response);
    response->m_lLumiVistaErrorCode = result.error;
    response->m_sReason = result.reason;
    // Read after the execution, so it tells the mode in which the request has left the program.
    response->m_nLumiVistaMode = GetRemoteMode();
    CQZRPServerDlg& server = *GetRemoteServerDialog();
    if (result.error != eErrorOK) LogFailure(server, request, result);
    server.SendResponse(*response);
}
