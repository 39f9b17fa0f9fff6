// A film scanner's frames, scanned straight into raw capture files.

#include <optional>
#include <stdexcept>

#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/disk_of_folder.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/scan/scan_qvx_window.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/browser/window/name_hold.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/dialogs/small_questions.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/start/unsaved_files.h"
#include "common/scope_exit.h"
#include "common/scoped_value.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/window/session.h"

namespace {

// A scanner that takes a whole roll or magazine gets a new folder for each.
CFileSpec ChooseDestination(const CScannerSCSI& scanner) {
    if (scanner.GetModel() != kScannerTQ && scanner.GetHolderType() != kHolderStripFeeder)
        return gScanQvxDestination;
    CPreferences& preferences = *GetApp()->GetPreferences();
    preferences.SetJobFolder(gScanQvxDestination);
    return MakeNextJobFolder(gScanQvxDestination, preferences.GetJobName());
}

void RequireDisk(const CString& folder) {
    if (FolderExists(folder) && !HasFolderWithDisk(folder))
        throw std::runtime_error("The disk of this folder is not there: " + HostPath(folder));
}

// Throws before a whole magazine is fetched for nothing. Some network places make new files, but don't open
// them again to write the picture.
void RequirePlaceForRawFiles(const CFileSpec& newFile) {
    gStreamFactory->MakeNewFile(newFile)->Commit();
    const ScopeExit remove([&newFile] { gStreamFactory->RemoveFile(newFile); });
    if (!gStreamFactory->OpenFileStream(newFile)->IsOK())
        throw std::runtime_error("This folder can't take raw files. Please choose another one.");
}

// The last one of the last run. Older ones are only looked at between two films.
CFileSpec s_newestScan;

// As the user has turned it. Nothing when it was made before that moment.
std::optional<CImageDescription> ReadNewestScan(const CCaptureFlow& flow, const CDateTime& since) {
    CRawImageFile file(s_newestScan);
    if (!file.IsKnownRawFile() || file.GetCaptureDate().IsLess(since)) return std::nullopt;
    if (flow.IsCurrentImage(s_newestScan)) return *GetImageDescription();
    const CImageSetting* const setting = file.GetCurrentSetting();
    return setting ? std::optional(*setting->GetDescription()) : std::nullopt;
}

// The newest scan is mirrored otherwise than the film: that plate may have lain the wrong way round, or all
// of them do. Nobody sees it in a portrait.
bool IsMirroringForNext(bool isFilmMirrored) {
    if (IsRemoteRequestRunning()) return false;
    const char* const question = GetLocalizedString(
        "Mirror was pressed for the last scan alone. Are the next ones to be mirrored?", 64529);
    const bool mirrorsNext =
        ShowMessageBox(question, MB_YESNO | (isFilmMirrored ? 0 : MB_DEFBUTTON2)) == IDYES;
    return mirrorsNext != isFilmMirrored;
}

// How the film lay in its last preview doesn't show beside a stored scan. A turn of that one alone says only
// how the camera was held for it, unless it was put as the film lies.
void LayFilmAs(const CImageDescription& shown) {
    CImageDescription& description = *GetImageDescription();
    const bool isMirrored = description.GetMirror() != shown.GetMirror();
    if (isMirrored || shown.GetRotation() == 0) description.SetRotation(shown.GetRotation());
    description.SetMirror(shown.GetMirror());
}

void ReportFailedScan(const CString& file, const CString& reason) {
    CString text = CString(GetLocalizedString("Qvx scan failed!", 41746)) + " ";
    if (!file.IsEmpty()) text += CString(GetLocalizedString("while scanning", 41772)) + " " + file;
    if (!reason.IsEmpty()) text += CString("\n") + GetLocalizedString("Reason:", 41761) + " " + reason;
    EndShownProgress();
    ShowFormMessage(text);
}

}  // namespace

bool CPreviewWindow::ScanToQvxFiles(const std::function<void()>& storeChoices) {
    m_nLastCaptureError = kCaptureErrorFailed;
    CScannerSCSI* scanner = GetDeviceScanner();
    if (!scanner || !IsCurrentDeviceHardware(false) || IsAppQuitting()) return false;
    m_pPreview->ShowStatusMessage(0);
    const CDeviceCommand command;
    const CFileSpec formerFolder = m_pThumbnailHandler->GetCurrentFolder();
    // A remote request may come before the window was ever opened.
    const bool isPlaceChosen = !gScanQvxDestination.GetFullPath().empty();
    CFileSpec folder;
    bool scanned = false;
    try {
        PrepareRawFileScan();
        if (storeChoices) storeChoices();
        if (!isPlaceChosen) CScanQvxWindow::ChooseDefaultDestination();
        scanned = !gScanQvxDestination.GetFullPath().empty();
        if (scanned) {
            RequireDisk(gScanQvxDestination.GetFullPath());
            folder = ChooseDestination(*scanner);
            ScanFramesInto(folder);
        }
    } catch (...) {
        scanned = false;
        ReportRawScanFailure();
    }
    // A run that was stopped in its first frame leaves no trace.
    const bool isNewFolder = !folder.GetFullPath().empty() && !folder.IsEqual(gScanQvxDestination);
    if (isNewFolder && RemoveDirectory(folder.GetFullPath()) && !IsAppQuitting())
        m_pThumbnailHandler->ShowFolder(formerFolder);
    // The person at the computer goes on where they were.
    if (IsRemoteRequestRunning() && !IsAppQuitting()) {
        m_pThumbnailHandler->ShowFolder(formerFolder);
        GetApp()->GetPreferences()->SetIconFolder(formerFolder);
        if (!isPlaceChosen) gScanQvxDestination = CFileSpec();
    }
    return scanned;
}

void CPreviewWindow::PrepareRawFileScan() {
    m_pControls->modeSettings.BeginNextFilm(*this);
    const bool showsStoredScan = m_pCaptureFlow->IsCurrentImageReal() && !UseCameraSetups();
    // In a feeder each slide lies for itself.
    std::optional<CImageDescription> newestOfFilm;
    if (showsStoredScan && GetDeviceScanner()->GetHolderSlotCount() == 0)
        newestOfFilm = ReadNewestScan(*m_pCaptureFlow, m_filmSince);
    const bool isFilmMirrored = CModeSettings::CopyOwnOfScanner()->GetDescription()->GetMirror();
    if (newestOfFilm && newestOfFilm->GetMirror() != isFilmMirrored && !IsMirroringForNext(isFilmMirrored))
        newestOfFilm.reset();
    m_pCaptureFlow->LeaveCurrentImage();
    m_pPreview->ClearHistory();
    if (HasForeignSettings()) {
        SetCaptureMode(false);
        {
            const CFormStateScope switching(*this, kStateSwitching);
            SwitchSetupList(true, false);
        }
        SetImageTitle("");
        m_pPreview->Deselect();
        m_pControls->modeSettings.RestoreCropOnFilm();
        if (newestOfFilm) LayFilmAs(*newestOfFilm);
    }
    SelectCropTool();
    FillResolutionCombo();
    m_nLastScanKind = ScanKind::kRawFiles;
    CScannerSCSI& scanner = *GetDeviceScanner();
    const CString systemName = CDeviceManagerPC::GetDeviceSystemName(*GetCurrentDevice());
    scanner.SetDeviceProfile(scanner.GetDeviceProfileName(systemName.String()), true);
    ClearProgress();
}

void CPreviewWindow::ScanFramesInto(const CFileSpec& folder) {
    if (m_pPreview->HasImage()) {
        m_pCaptureFlow->AbortFullImageReader();
        m_pPreview->ClearPictures(true);
    }
    if (!m_pThumbnailHandler->GetCurrentFolder().IsEqual(folder)) m_pThumbnailHandler->ShowFolder(folder);
    std::optional<CNameHold> name(std::in_place);
    RequirePlaceForRawFiles(m_pThumbnailHandler->GetNewImageFileSpec());
    // A run that ends with the program goes on with the same choices, and in the same folder.
    if (const CIconWindow* browser = GetApp()->GetBrowserWindow()) browser->NoteState();
    GetApp()->GetPreferences()->SetIconFolder(folder);
    GetApp()->GetPreferences()->SavePreferences();
    UpdateAutoFocusCheck();
    m_pPreview->SetHiresMode(false);

    // Nobody may be there to answer a box.
    std::optional<CNoticesForLater> notices;
    if (!IsRemoteRequestRunning()) notices.emplace(CNoticesForLater::Show);
    std::string errors;
    {
        const CFormStateScope scanning(*this, kStateScanningToRawFiles);
        ScanStatus status = ScanStatus::kOK;
        // Each frame gets settings of its own.
        m_pControls->modeSettings.UseStored([&] {
            status =
                m_pCaptureFlow->ScanToRawFiles(errors, std::bind_front(&CPreviewWindow::OnScanEvent, this));
            return true;
        });
        const bool hasFiles = !m_pCaptureFlow->GetLastScannedFile().GetName().empty();
        if (status <= ScanStatus::kOK && errors.empty() && hasFiles) m_nLastCaptureError = 0;
        if (status == ScanStatus::kDiskFull)
            m_nLastCaptureError = kCaptureErrorScanner + static_cast<std::int32_t>(status);
        SetMainStatusText(41936);
    }
    ShowLastScannedFile();
    // The messages may stand there for long.
    name.reset();
    notices.reset();
    if (IsAskedToEnd()) {
        if (const std::int32_t place = m_pCaptureFlow->GetPlaceAtExit(); place > 0)
            errors += "Pos. " + std::to_string(place) + "...\n";
        return KeepUnscannedPlaces(errors);
    }
    if (IsRemoteRequestRunning() || IsAppQuitting()) return;
    if (const std::int32_t place = m_pCaptureFlow->GetPlaceAfterSlides(); place > 0)
        errors +=
            FormatText(GetLocalizedString(
                           "Pos. %i and later: not scanned, as the two places before are empty.", 62251),
                       {place})
                .String() +
            "\n";
    if (errors.empty()) return;
    // The session may end while nobody reads it.
    KeepUnscannedPlaces(errors);
    CQvxBatchErrorDialog dialog(errors, this);
    DoModalWithAppDisabled(&dialog);
    if (!IsAskedToEnd()) KeepUnscannedPlaces({});
}

void CPreviewWindow::ShowLastScannedFile() {
    const CFileSpec file = m_pCaptureFlow->GetLastScannedFile();
    if (file.GetName().empty() || !Exists(file)) return ReturnToDevice();
    m_pPreview->SetShowCropTracker(false);
    m_pCaptureFlow->ClearCurrentImage();
    const ScopedValue runShown(m_isRunShown, true);
    s_newestScan = file;
    ShowImage(file);
    m_pCaptureFlow->MarkAsLastOfRun();
    m_pCaptureFlow->ForgetLastScannedFile();
    m_pPreview->SetShowCropTracker(true);
}

// For a catch (...) block.
void CPreviewWindow::ReportRawScanFailure() {
    try {
        throw;
    } catch (const std::bad_alloc&) {
        return ReportCommandFailure(__FILE__, __LINE__);
    } catch (const CFileException& failure) {
        ReportFailedScan(failure.m_strFileName, failure.what());
    } catch (const std::exception& failure) {
        ReportFailedScan(m_pCaptureFlow->GetCurrentImageSpec().GetFullPath(), failure.what());
    } catch (...) {
        ReportCommandFailure(__FILE__, __LINE__);
    }
    GetDeviceScanner()->MoveHome();
    GetImageData()->GetProgress()->End();
}
