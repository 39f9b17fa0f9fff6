// A TIFF file that the user opens is shown as it is, and can be corrected and saved like a scan.

#include <algorithm>
#include <tuple>
#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/files/tiff_settings.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/shell/app.h"
#include "common/scoped_value.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"

namespace {

// Shows a TIFF file as the source picture and looks after the changes made to it until they are
// saved. OpenTiff reads the file into the preview, notes its version in m_openedTiff and makes its
// settings the safe ones in m_safeTiffSettings. DescribeTiffLoss compares the settings in use with
// these. Unsaved changes go to m_leftTiffs, from where a later opening of the same version puts
// them into the history for Undo. FollowOpenedTiff opens the file again once it has been written
// anew.
constexpr LocationId kTiffSourceLocation = 21;
constexpr std::int32_t kOpenedText = 41937;
constexpr std::int32_t kShownAnewText = 62206;
constexpr std::int32_t kUndoRestoresText = 62220;

// Volume and index tell which file it is, size and time which version. A file that was written
// again therefore counts as another one, even under the same path.
bool IsSameFile(const FileInformation& first, const FileInformation& second) {
    return first.volume == second.volume && first.fileIndex == second.fileIndex &&
           first.size == second.size && first.writeTime == second.writeTime;
}

// After a save with ink colors, for instance.
void ReportNewVersionNotShown(const CFileSpec& file, const CString& obstacle) {
    CString text = GetLocalizedString("%1 was written, but its new version cannot be shown.", 62214);
    text.Replace("%1", file.GetFullPath().c_str());
    ShowFormMessage(text + "\n" + obstacle);
}

// In centimetres.
std::pair<float, float> GetSizeOfSource() {
    CScanner& source = *GetImageData()->GetActiveSource();
    return {source.GetMaxWidth(), source.GetMaxHeight()};
}

// The cast to a reference throws std::bad_cast for another kind of source, so a TIFF has to be the
// active source before this is called.
CFileSpec GetOpenedTiff() {
    return dynamic_cast<CScannerTIFF&>(*GetImageData()->GetActiveSource()).GetFileSpec();
}

// The preview has a fixed width. Of a line of pixels it would have no line, or millions.
bool IsPicture(const CFileSpec& file) {
    // A picture 100 wide may be up to 5000 high, and one 100 high up to 50000 wide. The tests
    // multiply instead of dividing, so a height of 0 needs no special case: with it, a positive
    // width is refused.
    constexpr float highest = 50;
    constexpr float widest = 500;
    CScannerTIFF tiff;
    return tiff.OpenFile(file) && tiff.GetMaxHeight() <= highest * tiff.GetMaxWidth() &&
           tiff.GetMaxWidth() <= widest * tiff.GetMaxHeight();
}

}  // namespace

// Alt and Ctrl with the Capture button.
void CPreviewWindow::OpenTiffAsSource() {
    const auto dialog =
        CreateFileDialog(OFN_FILEMUSTEXIST | OFN_HIDEREADONLY, nullptr, true, "tif",
                         "Tiff Files (*.tif)|*.tif||", this, kTiffSourceLocation, "Choose a TIFF file");
    if (DoModalWithAppDisabled(dialog.get()) == IDOK) OpenTiff(MakeFileSpec(dialog->GetPathName()));
}

void CPreviewWindow::OpenTiff(const CFileSpec& file) try {
    if (!m_pCaptureFlow || IsAppQuitting()) return;
    const CString obstacle = DescribeTiffObstacle(file);
    // Both checks come before ConfirmLeavingImage, so a file that they refuse neither raises a
    // question about the shown picture nor takes it away.
    if (!obstacle.IsEmpty() || !IsPicture(file)) return ReportNotLoaded(file, obstacle);
    if (!ConfirmLeavingImage()) return;

    ForgetShownImage();
    m_pPreview->ClearHistory();
    ReturnToDevice();
    // As a capture it would get the shape of the back's sensor.
    m_pCaptureFlow->SetDisplayState(DisplayState::kNothing);
    // Has to come before the cast below, which takes the active source for a CScannerTIFF.
    GetImageData()->SelectImageSource(kSourceFile);
    // Before it is read, so that no later change is missed.
    GetFileInformation(file.GetFullPath(), m_openedTiff);
    auto& source = dynamic_cast<CScannerTIFF&>(*GetImageData()->GetActiveSource());
    if (!source.OpenFile(file)) return ReportNotLoaded(file);
    m_nLastScanKind = ScanKind::kOpenedFile;
    // The film's corrections, or the camera's, are in the file already.
    m_pControls->modeSettings.UseStored([&] {
        GetImageData()->CopySettingsFrom(*MakeSettingOfTiff(source, *GetImageDescription()));
        return true;
    });
    // Read from the correction that the settings above have just filled. It is noted apart because
    // a setup chosen later can replace the profile in the correction, and FitSetupToOpenedTiff
    // then puts this one back.
    m_pCaptureFlow->SetProfileOfOpenedFile(GetImageCorrection()->GetInputProfile());
    ClearCrop();
    UpdateFromImageSetting(true);
    FitNewImage();
    const ScanStatus status = ReadSourceIntoPreview();
    source.ReleaseImage();

    // A cancelled reading still counts as a picture, but only a finished one gets the file's path
    // as its title.
    const bool hasImage = status <= ScanStatus::kCancelled;
    m_pPreview->SetHasImage(hasImage);
    SetImageTitle(status == ScanStatus::kFinished ? file.GetFullPath() : "");
    UpdateSaveButtonText();
    if (!hasImage) return ShowCatalogueText(kMessScannerErrors, static_cast<std::int32_t>(status));
    ShowAcquiredImage();
    // From here the picture counts as unchanged until its output settings differ from these.
    SetSavedTiffSetting(CopyOutputSettingsOfTiff());
    Companions::ResetDetailViews();
    // They stay, since the user may be taken away again before the Undo.
    const auto left = std::ranges::find_if(m_leftTiffs, [&](const LeftTiff& tiff) {
        return tiff.file.IsEqual(file) && IsSameFile(tiff.version, m_openedTiff);
    });
    // The picture starts as the file has it, and Undo leads to the changes that were left. Changes
    // made to an earlier version of the file do not match and are not brought up.
    if (left != m_leftTiffs.end()) m_pPreview->BeginHistoryWith(*left->changes);
    SetMainStatusText(left != m_leftTiffs.end() ? kUndoBringsChangesText : kOpenedText);
} catch (...) {
    ReportCommandFailure(__FILE__, __LINE__);
}

// Outside camera mode, or without an opened TIFF, this is just the call of ask. Otherwise ask may
// put another picture in the TIFF's place, so the file and the settings are taken first, and the
// TIFF is opened again with them afterwards. True then means that the TIFF is shown; false means
// that ask refused or that the TIFF did not come back.
bool CPreviewWindow::AskBesideShots(const std::function<bool()>& ask) {
    if (!IsCameraMode() || !IsOpenedTiffShown()) return ask();
    const ScopedValue free(m_bOperationRunning, false);
    const CFileSpec file = GetOpenedTiff();
    const std::unique_ptr<CImageSetting> inUse = GetImageData()->MakeImageSetting();
    if (!ask()) return false;
    if (IsOpenedTiffShown()) return true;
    OpenTiff(file);
    if (!IsOpenedTiffShown()) return false;
    GetImageData()->CopySettingsFrom(*inUse);
    ShowChangedSettings(true);
    return true;
}

// An empty text means that nothing would be lost, and callers use it as that test. Going back to
// one of the safe settings is enough, it need not be the latest.
CString CPreviewWindow::DescribeTiffLoss() const {
    if (!IsOpenedTiffShown() || m_safeTiffSettings.empty()) return {};
    const std::unique_ptr<CImageSetting> inUse = CopyOutputSettingsOfTiff();
    const auto isInUse = [&](const auto& setting) { return LookTheSame(*setting, *inUse); };
    if (std::ranges::any_of(m_safeTiffSettings, isInUse)) return {};
    return GetLocalizedString("The changes to this picture are lost unless you save it first:", 62218) +
           ("\n" + GetOpenedTiff().GetFullPath() + "\n");
}

void CPreviewWindow::OfferToSaveTiff() {
    const CString offer = GetLocalizedString("Do you want to save it now?", 62219);
    // The loss is described afresh on each round, so the loop ends as soon as a save has made the
    // settings safe, or when the user says No.
    const auto isWanted = [&] {
        const CString loss = DescribeTiffLoss();
        return !loss.IsEmpty() && ShowMessageBox(loss + offer, MB_YESNO) == IDYES;
    };
    // The save may be cancelled, or fail.
    while (isWanted())
        OnSave();
    // After a No the changes are still kept, but marked as asked about, so that
    // ConfirmForgettingChanges does not list them.
    KeepTiffChanges(true);
}

void CPreviewWindow::KeepChangesForLater() {
    const CString file = m_pCaptureFlow->GetCurrentImageSpec().GetFullPath().c_str();
    m_pCaptureFlow->SetChangesAside();
    // With the remote server running the message is left out; the changes have been set aside all
    // the same.
    if (GetRemoteServerDialog()->IsServerRunning()) return;
    const CNoticesForLater notices(ShowNoticesSoon);
    ShowMessageBox(
        "The changes to this picture could not be saved. They get into its file as soon as its "
        "disk takes them:\n" +
        file);
}

// Leaves the picture without a question. Changes to a TIFF are kept in m_leftTiffs as not asked
// about, while those to a capture are stored. The setting from before them is copied first and
// kept only if the storing succeeds; otherwise the changes are set aside for later.
void CPreviewWindow::LeaveUnasked() {
    // A typed size belongs to the picture that is still shown.
    m_pControls->outputSize.CommitPendingEdit();
    KeepTiffChanges(false);
    std::unique_ptr<CImageSetting> former = m_pPreview->CopyFormerSetting();
    if (!m_pCaptureFlow->StoreChangedSettings())
        KeepChangesForLater();
    else if (former)
        m_pCaptureFlow->KeepFormerSetting(std::move(former));
}

// With no picture left unasked there is nothing to confirm, and the answer is true without a box.
// Otherwise only Yes gives true. No is the default button, so that a hasty Enter discards nothing.
bool CPreviewWindow::ConfirmForgettingChanges() const {
    CString files;
    for (const LeftTiff& tiff : m_leftTiffs)
        if (!tiff.isUserAsked) files += "\n" + CString(tiff.file.GetFullPath().c_str());
    for (const CFileSpec& capture : m_pCaptureFlow->ListLeftUnasked())
        files += "\n" + CString(capture.GetFullPath().c_str());
    return files.IsEmpty() ||
           ShowMessageBox(GetLocalizedString(
                              "The changes to these pictures have not been saved. To see them again, open "
                              "the picture and choose Undo.",
                              62233) +
                              files + "\n" + GetLocalizedString("Do you want to discard them?", 64519),
                          MB_YESNO | MB_DEFBUTTON2) == IDYES;
}

void CPreviewWindow::KeepTiffChanges(bool isUserAsked) {
    // Without a loss, older changes to this file stay in m_leftTiffs, as the user may still want
    // them back.
    if (DescribeTiffLoss().IsEmpty()) return;
    RememberTiffChanges(GetImageData()->MakeImageSetting(), isUserAsked);
}

// In place of older ones of the opened TIFF.
void CPreviewWindow::RememberTiffChanges(std::unique_ptr<CImageSetting> changes, bool isUserAsked) {
    const CFileSpec file = GetOpenedTiff();
    std::erase_if(m_leftTiffs, [&file](const LeftTiff& tiff) { return tiff.file.IsEqual(file); });
    // Null changes only remove the older entry. The version is kept with the changes because
    // OpenTiff brings them up only for the version they were made to.
    if (changes) m_leftTiffs.push_back({file, m_openedTiff, std::move(changes), isUserAsked});
}

// Makes this setting the only safe one. The changes held for a replaced version are dropped as
// well, so whoever wants to keep them has to set them after this call.
void CPreviewWindow::SetSavedTiffSetting(std::unique_ptr<CImageSetting> setting) {
    m_replacedTiffChanges = nullptr;
    m_safeTiffSettings.clear();
    m_safeTiffSettings.push_back(std::move(setting));
}

// False also when the file's information cannot be had, so a file that is out of reach for a while
// does not take its picture away.
bool CPreviewWindow::IsOpenedTiffWritten() const {
    FileInformation now;
    return IsOpenedTiffShown() && GetFileInformation(GetOpenedTiff().GetFullPath(), now) &&
           !IsSameFile(now, m_openedTiff);
}

bool CPreviewWindow::FollowOpenedTiff() {
    if (!IsOpenedTiffWritten()) return false;
    const CFileSpec file = GetOpenedTiff();
    // m_openedTiff still holds the old version here, so a later call finds the difference again
    // and can follow once the writing is done.
    if (!IsFileComplete(file.GetFullPath())) return false;
    // Some programs write a file in several steps.
    std::unique_ptr<CImageSetting> changes =
        DescribeTiffLoss().IsEmpty() ? std::move(m_replacedTiffChanges) : GetImageData()->MakeImageSetting();
    // Taken before the file is opened again, for the comparison below: a crop made in the old size
    // would not fit a picture of another size.
    const std::pair<float, float> size = GetSizeOfSource();
    // What is shown is in no file any more, also when the new one cannot be opened.
    ForgetShownImage();
    const CString obstacle = DescribeTiffObstacle(file);
    if (obstacle.IsEmpty()) OpenTiff(file);
    if (m_pPreview->HasImage()) {
        if (changes) {
            // The changes go on with the profile found for the new version, not with the one they
            // were made under.
            changes->GetCorrection()->SetInputProfile(m_pCaptureFlow->GetProfileOfOpenedFile());
            if (GetSizeOfSource() != size) changes->GetDescription()->RemoveCrop();
            m_pPreview->BeginHistoryWith(*changes);
            // The next picture may come before the Undo.
            RememberTiffChanges(std::make_unique<CImageSetting>(*changes), false);
        }
        SetMainStatusText(changes ? kUndoRestoresText : kShownAnewText);
        // Has to follow OpenTiff, which clears this member through SetSavedTiffSetting, and the
        // line above, which still tests the pointer. If the file is written once more before the
        // user does anything, DescribeTiffLoss is empty, and the changes are taken from here
        // again.
        m_replacedTiffChanges = std::move(changes);
    } else {
        m_pPreview->ClearPictures(true);
        SetImageTitle("");
    }
    if (!obstacle.IsEmpty()) ReportNewVersionNotShown(file, obstacle);
    return true;
}

void CPreviewWindow::RenewProfileOfOpenedTiff() {
    const CFileSpec former = m_pCaptureFlow->GetProfileOfOpenedFile();
    // A profile that differs from the one noted for the file has been chosen since, and stays.
    if (!IsOpenedTiffShown() || !GetImageCorrection()->GetInputProfile().IsEqual(former)) return;
    const CFileSpec profile = FindProfileOfTiff(GetOpenedTiff());
    if (profile.GetName().empty() || profile.IsEqual(former)) return;
    // Both places get the new profile, so that the comparison above still holds the next time.
    m_pCaptureFlow->SetProfileOfOpenedFile(profile);
    GetImageCorrection()->SetInputProfile(profile);
}

void CPreviewWindow::FitSetupToOpenedTiff() {
    if (!IsOpenedTiffShown()) return;
    CImageCorrection& correction = *GetImageCorrection();
    if (correction.GetInputProfile().GetName() == kDeviceProfileKey)
        correction.SetInputProfile(m_pCaptureFlow->GetProfileOfOpenedFile());
    // What fits that which a device delivers has been done with this picture already.
    CImageCorrection standard;
    // Only the call needs it; the levels are compared through the correction alone.
    CImageDescription description;
    CSetupHandler& setups = *GetApp()->GetSetups();
    if (!setups.LoadSettingById(setups.GetDefaultSetupId(), standard, description)) return;
    const auto getLevels = [](const CImageCorrection& each) {
        return std::tuple(each.GetGamma(), each.GetShadow(0), each.GetShadow(1), each.GetHighlight(0),
                          each.GetHighlight(1));
    };
    // Levels equal to those of the default setup count as not chosen and become neutral. If one of
    // the five values differs, say only the gamma, all of them stay.
    if (getLevels(correction) == getLevels(standard)) SetNeutralLevels(correction);
}
