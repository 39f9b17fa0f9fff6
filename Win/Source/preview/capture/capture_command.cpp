// The Capture button: a camera's picture, or a film scanner's preview.

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/capture/free_windows.h"
#include "Win/Source/preview/capture/next_capture.h"
#include "Win/Source/preview/capture/shot_names.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "common/clock.h"
#include "common/scope_exit.h"
#include "common/scoped_value.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/catalogue.h"
#include "platform/base/file_system.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/user_beside_work.h"

namespace {

// Those on the grey Capture button have waited until now, and each would take another picture.
void DropClicks(const CWnd& button) {
    MSG message;
    while (PeekMessage(message, &button, WM_MOUSEFIRST, WM_MOUSELAST)) {
    }
}

// For a remote client, who can do something about a full disk.
std::int32_t GetErrorCode(CaptureResult result) {
    if (result == CaptureResult::kOK) return 0;
    TraceSourceLine(FormatText("Capture ERROR: %d\n", {static_cast<int>(result)}), __FILE__, __LINE__);
    return result == CaptureResult::kNoDiskSpace ? static_cast<std::int32_t>(result) : kCaptureErrorFailed;
}

CaptureResult CaptureBesideUser(CCaptureFlow& flow, bool temporary) {
    const CFreeWindows freeWindows(!temporary && IsSeries(GetImageDescription()->GetCaptureType()));
    const CaptureResult result = flow.Capture(temporary);
    // The last clicks haven't been looked at yet.
    CFreeWindows::Serve();
    return result;
}

}  // namespace

void CPreviewWindow::OnCaptureClicked() {
    // The next name is typed, or read by a scanner, while the shot is taken.
    const bool isNameNext = IsCameraMode() && ReturnKeyboard();
    OnCapture();
    // A series has had a window of its own in front.
    if (isNameNext && !IsAppQuitting()) Companions::SelectUntouchedName();
}

// Whoever watches the camera would take the client's picture for that shot.
void CPreviewWindow::OnRefusedClick(const CWnd& clicked, UINT, CPoint) {
    if (IsRemoteRequestRunning() && IsCameraMode() && &clicked == GetDlgItem(kCaptureButton))
        m_isShotWanted = true;
}

void CPreviewWindow::TakeWantedShot() {
    if (std::exchange(m_isShotWanted, false)) PostMessage(WM_COMMAND, MAKEWPARAM(kCaptureButton, BN_CLICKED));
}

void CPreviewWindow::OnCapture() {
    // A running capture keeps the message loop alive, and with it this command.
    if (IsAppQuitting() || IsDeviceAtWork()) return;
    // After a stopped test the back starts anew.
    if (IsCameraMode() && m_pCamera->IsBusy()) return;
    if (IsAltKeyDown() && IsControlKeyDown()) return OpenTiffAsSource();
    if (m_pCaptureFlow && !IsCameraMode()) {
        m_pControls->modeSettings.BeginNextFilm(*this);
        m_filmSince = m_pCaptureFlow->GetCurrentDateTime();
    }
    if (m_pCaptureFlow && !ConfirmLeavingImage()) return;
    // What could not be stored before still waits in the back, and would be taken for the new picture.
    const bool hasBody = GetApp()->GetPreferences()->GetCameraType() != kBodyNone;
    const bool isLeft = IsCameraMode() && hasBody && m_pCaptureFlow && m_pCaptureFlow->HasFailedFetch();
    if (isLeft) {
        m_pCaptureFlow->RetryFailedFetch();
        m_nLastCaptureError = 0;
        if (!FetchReleasedShots() ||
            m_nLastCaptureError == static_cast<std::int32_t>(CaptureResult::kNoDiskSpace))
            return;
    }
    CaptureImage();
}

void CPreviewWindow::CaptureImage() {
    m_nLastCaptureError = kCaptureErrorFailed;
    if (!CanStartCapture()) return;
    // A back takes no picture while it sends video.
    Companions::CloseLiveVideo();
    const CaptureResult check = IsCameraMode() ? m_pCaptureFlow->CheckCapture() : CaptureResult::kOK;
    if (check != CaptureResult::kOK) {
        m_nLastCaptureError = GetErrorCode(check);
        return;
    }

    if (IsCurrentDeviceHardware(false))
        RunCapturePasses();
    else
        ReportNoDevice();
    if (IsAppQuitting()) return;
    DropClicks(*GetDlgItem(kCaptureButton));
}

bool CPreviewWindow::CanStartCapture() {
    if (!m_pCaptureFlow) return false;
    if (!GetCurrentDevice()) {
        ReportNoDevice();
        return false;
    }
    if (IsCameraMode()) {
        // A camera model doesn't help where there is no back.
        if ((IsCurrentDeviceHardware(true) || IsCameraInUse()) && !HasCameraModel()) return false;
        if (IsCameraInUse()) return true;
        if (!IsRemoteRequestRunning())
            ShowCatalogueText(kMessCaptureError,
                              CCaptureFlow::ResultToMessageIndex(CaptureResult::kCameraNotReady));
        return false;
    }
    return CanReachScanner();
}

bool CPreviewWindow::HasCameraModel() {
    if (GetApp()->GetPreferences()->GetCameraType() != kBodyNone) return true;
    m_nLastCaptureError = kCaptureErrorNoCameraModel;
    ShowFormMessage(GetLocalizedString("Please select a camera model in the preferences dialog", 193));
    return false;
}

// One, unless a debug switch repeats it.
void CPreviewWindow::RunCapturePasses() {
    const CWaitCursor wait;
    // Nobody fetches the shots at the camera while a command shows a box.
    std::optional<CNoticesForLater> notices;
    if (IsCameraMode() && !IsRemoteRequestRunning()) notices.emplace(ShowNoticesSoon);
    const CDeviceCommand command;
    if (IsCameraMode()) m_pCamera->SetAttended(!IsRemoteRequestRunning());
    try {
        SelectCropTool();
        const int refusedInput = CountRefusedInput();
        ScanPreview();
        SetMainStatusText(IsCameraMode() ? 41935 : 41933);
        std::uint32_t& loopFlags = GetDebugOptions()->loopFlags;
        while ((loopFlags & (IsCameraMode() ? kLoopCapture : kLoopPreview)) && !IsAppQuitting() &&
               !IsExitPending()) {
            // A shot has no button that would stop it.
            if (IsCameraMode() && CountRefusedInput() != refusedInput) return;
            if (!IsCurrentDeviceHardware(false) || (!IsCameraMode() && !GetDeviceScanner()->IsConnected())) {
                loopFlags = 0;
                return ReportNoDevice();
            }
            if (m_nLastCaptureError != 0) return;
            m_pPreview->YieldUntilUpdateThreadFinished();
            ScanPreview();
        }
    } catch (...) {
        ReportCommandFailure(__FILE__, __LINE__);
    }
}

static bool IsSame(const CaptureDestination& one, const CaptureDestination& other) {
    return one.name == other.name && one.folder.IsEqual(other.folder);
}

void CPreviewWindow::RenameFetchedShot(const CaptureDestination& destination) {
    CRawImageFile* const image = m_pThumbnailHandler->FindImage(m_pCaptureFlow->GetCurrentImageSpec());
    if (!image) return;
    m_pThumbnailHandler->SetDestination(destination);
    m_pThumbnailHandler->RenameImage(*image, m_pThumbnailHandler->GetNewImageFileSpec().GetName());
}

void CPreviewWindow::AskToCheckName() {
    const CNoticesForLater notices(ShowNoticesSoon);
    const std::string question = GetLocalizedString(
        "Another name was typed while the camera didn't answer. Please check the name of this picture:",
        64530);
    ShowFormMessage((question + "\n" + m_pCaptureFlow->GetCurrentImageSpec().GetFullPath()).c_str());
}

// The photographer has released the shutter at the camera.
// Nobody may be at the screen to answer a question, and the back has room for a few pictures only.
void CPreviewWindow::FetchReleasedShot() {
    LeaveUnasked();
    const CaptureDestination current = Companions::GetDestination();
    const ScopedValue fetching(m_isFetching, true);
    m_pCamera->GetProtocol()->ForgetFetchedImage();
    if (m_shotNames->CountShots() == 0) m_shotNames->Look(current, 1);
    CaptureDestination taken = m_shotNames->GetFirst();
    // That of then may be gone, or still as full or write-protected as the user was told.
    const auto size = static_cast<double>(m_pCamera->EstimateCaptureFileSize(CaptureType::kSingleShot));
    const bool isStillRefused =
        taken.folder.IsEqual(m_refusedFolder) &&
        (gStreamFactory->GetFreeSpace(taken.folder) < size || !MayWriteInFolder(taken.folder.GetFullPath()));
    if (!FileOrFolderExists(taken.folder.GetFullPath()) || isStillRefused) taken.folder = current.folder;
    if (!IsSame(taken, {m_pThumbnailHandler->GetCurrentFolder(), current.name}))
        m_pThumbnailHandler->SetDestination(taken);
    const ScopeExit forget([this] { m_pThumbnailHandler->SetDestination({}); });
    const CDeviceCommand command;
    CaptureWithType(CaptureType::kSingleShot, false, [this] { ScanPreview(); });
    if (m_shotNames->CountShots() == 0) return;
    if (m_nLastCaptureError != 0) {
        m_refusedFolder = taken.folder;
        // The user may make room for it in another folder.
        m_shotNames->GetFirst().folder = CFileSpec();
        return;
    }
    // A back that has room for one only couldn't wait for the next letters.
    const std::string& name = m_shotNames->GetFirst().name;
    if (name != taken.name) RenameFetchedShot({taken.folder, name});
    if (m_shotNames->IsFirstInDoubt()) AskToCheckName();
    m_shotNames->RemoveFirst();
    if (IsCameraMode()) m_shotNames->Look(Companions::GetDestination(), m_pCamera->CountWaitingPictures());
}

bool CPreviewWindow::FetchReleasedShots() {
    // The photographer may go on.
    constexpr int mostAtOnce = 20;
    // The last poll may be older than a picture.
    if (IsCameraMode() && !m_pCamera->IsLiveVideoOn()) static_cast<void>(m_pCamera->HasPictureOfCamera());
    for (int count = 0; count < mostAtOnce && IsCameraMode(); ++count) {
        if (PollDeviceStatus() != BackStatus::kImageWaiting) break;
        LookForShots();
        FetchReleasedShot();
        if (m_nLastCaptureError != 0) break;
    }
    if (!IsCameraMode() || m_pCamera->PassOverWaitingPicture()) return true;
    // After a failure it may have been put off until now.
    FetchReleasedShot();
    return m_nLastCaptureError == 0;
}

void CPreviewWindow::FetchLastShots() {
    if (!m_pCamera || !IsCameraMode()) return;
    constexpr std::uint32_t atLeast = 2 * CCameraBackProtocol::kStatusInterval, atMost = 3000;
    const std::uint32_t start = GetTickCount();
    const auto isOver = [start](std::uint32_t time) { return GetTickCount() - start >= time; };
    BackStatus status = BackStatus::kReady;
    while (status != BackStatus::kImageWaiting && !isOver(IsBusy(status) ? atMost : atLeast)) {
        m_pCamera->Idle();
        status = PollDeviceStatus();
    }
    if (status != BackStatus::kImageWaiting) return;
    m_pCamera->GetProtocol()->KeepWaitingImage();
    FetchReleasedShots();
}

bool CPreviewWindow::HasWaitingShots() const {
    return m_pCaptureFlow->HasFailedFetch() || m_shotNames->HasShotsOfOthers(IsCameraMode());
}

void CPreviewWindow::FollowNextName() {
    // Nobody asks the back for new shots while it hands out old pictures, for example.
    if (CBusyLock::IsBusy())
        m_shotNames->Follow(Companions::GetDestination(), !m_isFetching);
    else
        NoteShotsBetweenKeys();
}

void CPreviewWindow::FinishNextName() {
    m_shotNames->Finish();
}

const std::string& CPreviewWindow::GetFormerName() const {
    return m_shotNames->GetFormerName();
}

void CPreviewWindow::NoteShotsBetweenKeys() {
    const CaptureDestination now = Companions::GetDestination();
    m_shotNames->IsUpToDate(now.name) ? m_shotNames->Follow(now) : NoteShotsSoFar();
}

void CPreviewWindow::NoteShotsSoFar() {
    const CaptureDestination now = Companions::GetDestination();
    if (!IsCameraMode()) return m_shotNames->PassBy(now);
    std::optional<std::int32_t> waiting;
    const bool answers = !IsBusy(GetCameraStatus()) && GetCameraStatus() != BackStatus::kNoBack;
    // It holds one shot, and tells of it by itself.
    if (!m_pCamera || IsCurrentBackOfType(BackType::kEdition))
        waiting = 0;
    else if (answers)
        waiting = m_pCamera->CountPicturesMeanwhile(m_isFetching);
    // A black reference takes seconds, for example.
    waiting ? m_shotNames->Look(now, *waiting) : m_shotNames->Follow(now, !m_isFetching);
}

void CPreviewWindow::ScanPreview() try {
    m_nLastCaptureError = kCaptureErrorFailed;
    // Taking a picture must not lose what the user has just typed.
    m_pControls->outputSize.CommitPendingEdit();
    if (m_pCaptureFlow->IsCurrentImageReal() && !m_pCaptureFlow->IsShownPictureReplaced())
        m_pictureBeforeShot = m_pCaptureFlow->GetCurrentImageSpec();
    const ScopeExit shotIsOver([this] {
        m_replacedPicture = std::exchange(m_pictureBeforeShot, {});
        m_replacedAt = GetTickCount64();
        m_isReplacedUnasked = m_isFetching;
        PostMessage(kMessageLateApprovals);
    });
    bool hasImage = false;
    {
        // The view renders nothing meanwhile.
        m_pPreview->SetScanRunning(true);
        const ScopeExit scanHasEnded([this] { m_pPreview->SetScanRunning(false); });
        UpdateCaptureButton();
        BeginNewImage();
        hasImage = IsCameraMode() ? TakePicture() : ScanFilmPreview();
    }
    if (IsAppQuitting()) return;
    if (!GetCurrentDevice()) {
        m_nLastCaptureError = kCaptureErrorFailed;
        return ShowFormMessage(GetLocalizedString("Current device is gone!", 41696));
    }
    LeaveDetailPicker();
    // The holder may have another film now. After a capture the controller has the views read again.
    if (!IsCameraMode()) Companions::ResetDetailViews();
    m_pPreview->SetHasImage(hasImage);
    if (hasImage) ShowAcquiredImage();
    UpdateSaveButtonText();
} catch (...) {
    m_nLastCaptureError = kCaptureErrorFailed;
    ReportCommandFailure(__FILE__, __LINE__);
}

// Lets go of the image that was shown, which may have come from the other kind of device.
void CPreviewWindow::BeginNewImage() {
    m_pPreview->ClearHistory();
    if (m_nLastScanKind == ScanKind::kRawFiles || m_nLastScanKind == ScanKind::kFinalScan)
        m_pPreview->ClearPictures(true);
    m_nLastScanKind = ScanKind::kPreview;
    m_pPreview->SetHiresMode(false);
    m_pPreview->ShowStatusMessage(0);

    const bool camera = IsCameraMode();
    const bool hasForeignSettings = HasForeignSettings();
    std::optional<CNextCapture> capture;
    if (camera) capture.emplace(*this);
    if (m_pCaptureFlow->IsCurrentImageSet()) {
        const CFileSpec shown = m_pCaptureFlow->GetCurrentImageSpec();
        m_pCaptureFlow->StopFullImageReader();
        m_pCaptureFlow->ClearCurrentImage();
        m_pThumbnailHandler->InvalidateIcon(shown);
    }
    m_sourceOfShown.reset();
    SetImageTitle("");
    m_isTakenForClient = IsRemoteRequestRunning();
    m_backOfImage = GetApp()->GetPreferences()->GetBackOfSettings();
    if (!camera && !HasState(kStateKeepCrop)) ClearCrop();
    SetCaptureMode(camera);
    if (capture)
        capture->TakeOver();
    else if (hasForeignSettings)
        SwitchSetupList(true, false);
    UseInputProfileOfDevice();
    SetCaptureMode(camera);
    ClearProgress();
    Companions::SetHistogramPickers(camera);
}

bool CPreviewWindow::TakePicture() {
    if (!HasCameraModel()) return false;
    GetImageData()->SelectImageSource(kSourceFile);
    OnTypeChanged();
    const CaptureResult result = CaptureBesideUser(*m_pCaptureFlow, m_bTemporaryCapture);
    GetImageData()->GetProgress()->End();
    if (IsAppQuitting()) return false;
    m_nLastCaptureError = GetErrorCode(result);
    if (result == CaptureResult::kOK)
        TakeOverCapture();
    else
        m_pPreview->ClearPictures(true);
    return result == CaptureResult::kOK;
}

void CPreviewWindow::TakeOverCapture() {
    const CFileSpec file = m_pCaptureFlow->GetCurrentImageSpec();
    const bool hadFileSetup = m_nCurrentSetupId >= kFirstControllerSetupId;
    SetImageTitle(file.GetFullPath());
    SetState(kStateRefillSetups);
    ReselectCurrentSetup(hadFileSetup && !m_bTemporaryCapture, false);
    if (hadFileSetup && m_bTemporaryCapture) SelectPreferredSetup();
    SelectInBrowser(file);
    FollowImageSize();
}

void CPreviewWindow::SelectPreferredSetup() {
    const CPreferences& preferences = *GetApp()->GetPreferences();
    SelectSetupByName(preferences.GetCurrentSetup(), preferences.IsCurrentSetupUserDefined(), false);
}

bool CPreviewWindow::ScanFilmPreview() {
    if (IsTiffSourceActive()) {
        GetImageData()->SelectImageSource(kSourceScanner);
        m_pPreview->ExchangeHasImage(false);
        FitNewImage();
        UpdateFromImageSetting(true);
    }
    bool hasLines = false;
    const auto onLines = [&](std::int32_t first, std::int32_t last) {
        hasLines = true;
        OnPreviewLinesReady(first, last);
    };
    const ScanStatus status =
        m_pCaptureFlow->ScanPreview(onLines, std::bind_front(&CPreviewWindow::OnScanEvent, this));
    if (status == ScanStatus::kOK || status == ScanStatus::kFinished) m_nLastCaptureError = 0;
    if (status > ScanStatus::kCancelled)
        m_nLastCaptureError = kCaptureErrorScanner + static_cast<int>(status);
    // The part that had come before Stop is often enough to set the crop.
    return hasLines && status <= ScanStatus::kCancelled;
}

void CPreviewWindow::ShowAcquiredImage() {
    m_nScannedFrameId = GetImageDescription()->GetFrame();
    m_nScannedLight = GetImageDescription()->GetAdaptiveLight();
    m_pControls->ShowOrientation(GetImageDescription()->GetRotation(), GetImageDescription()->GetMirror());
    m_pPreview->GetCropTracker()->UpdateFromCrop();
    UpdateOutputSize();
    UpdateApprovalState();
    m_pPreview->UpdatePreview();
    Companions::InvalidateTextureWindow();
    Companions::UpdateBatchSource();
}

void CPreviewWindow::ClearCrop() {
    GetImageDescription()->RemoveCrop();
    m_pPreview->GetCropTracker()->Clear();
}

bool CPreviewWindow::ResetCrop() {
    if (HasState(kStateKeepCrop | kStateSwitching)) return true;
    const bool hadCrop = m_pPreview->HasCrop();
    ClearCrop();
    if (hadCrop) UpdateOutputSize();
    return false;
}
