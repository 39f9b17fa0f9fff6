// The browser's Save command: the questions that come before the conversions are queued.

#include <algorithm>

#include "Win/Cross/Source/colour/missing_profile.h"
#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/disk_of_folder.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/dialogs/batch_save_dialogs.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/framework/dialogs/jpeg_quality_dialog.h"
#include "Win/Source/preview/dialogs/small_questions.h"
#include "Win/Source/preview/form_access.h"
#include "common/scope_exit.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/file_system.h"

namespace {

// Passed by the layers file dialog and the folder dialog alike.
constexpr LocationId kSaveLocation = 14;
constexpr UINT kFileDialogFlags =
    OFN_OVERWRITEPROMPT | OFN_HIDEREADONLY | OFN_PATHMUSTEXIST | OFN_EXPLORER | OFN_ENABLESIZING;

// Where the dialogs were when they closed.
CRect saveDialogRect;
CRect codesDialogRect;
CRect duplicatesDialogRect;

// Opens the dialog at the given place and stores where it was closed, whichever button closed it.
int RunAt(CRect& place, CRememberedDialog& dialog) {
    dialog.SetRememberedRect(place);
    const int result = DoModalWithAppDisabled(&dialog);
    place = dialog.GetRememberedRect();
    return result;
}

// The pointers lead into the given settings and own nothing, so the settings must outlive the
// result.
std::vector<const CImageCorrection*> GetCorrections(
    const std::vector<std::unique_ptr<CImageSetting>>& settings) {
    std::vector<const CImageCorrection*> corrections;
    for (const auto& setting : settings)
        corrections.push_back(setting->GetCorrection());
    return corrections;
}

// A size was typed for the print of one picture, and isn't seen among the thumbnails.
bool WantsFullSize(const std::vector<std::unique_ptr<CImageSetting>>& settings) {
    // A size that was typed as it is read may differ by a pixel.
    constexpr float wholeZoom = 99.5f;
    // With zooms of 50, 100 and 100 one picture is sized and others are whole, so the user is
    // asked. With 50 for all of them there is no question. A zoom of 99.7 counts as whole.
    const auto sized = std::ranges::count_if(settings, [](const auto& setting) {
        return setting->GetDescription()->IsZoomChosen() && setting->GetDescription()->GetZoom() < wholeZoom;
    });
    // A setup may have given the others a size.
    const bool isAnyWhole = std::ranges::any_of(
        settings, [](const auto& setting) { return setting->GetDescription()->GetZoom() >= wholeZoom; });
    return sized > 0 && isAnyWhole &&
           ShowMessageBox(
               FormatText(GetLocalizedString("Only some of the pictures have a smaller output size "
                                             "of their own: %i. Do you want to save them in full "
                                             "size, too?",
                                             62238),
                          {static_cast<int>(sized)}),
               MB_YESNO | MB_DEFBUTTON2 | MB_ICONQUESTION) == IDYES;
}

// Those of a film preview are no part of the settings that stored pictures get.
bool ConfirmWithoutCropOfFilm(const CCaptureFlow& flow) {
    const CImageDescription& shown = *GetImageDescription();
    // Without a crop or a chosen size on the film nothing would get lost, so there is nothing to
    // confirm.
    if (flow.AreSettingsOfPicture() || (!shown.HasCrop() && !shown.IsZoomChosen())) return true;
    return ShowMessageBox(
               "The crop and the output size that are shown belong to the film in the scanner. The "
               "selected pictures are saved with the other settings, but whole. Do you want to "
               "go on?",
               MB_YESNO | MB_ICONQUESTION) == IDYES;
}

// A full disk may have refused them, when the next shot came.
bool ConfirmWithoutChanges(const CCaptureFlow& flow, std::span<const CFileSpec> files) {
    // Collects the paths one to a line for the message. If the text stays empty, no selected
    // picture is concerned and the answer is yes.
    CString unstored;
    for (const CFileSpec& left : flow.ListLeftUnasked())
        if (std::ranges::any_of(files, [&](const CFileSpec& file) { return file.IsEqual(left); }))
            unstored += "\n" + CString(left.GetFullPath().c_str());
    return unstored.IsEmpty() ||
           ShowMessageBox(GetLocalizedString(
                              "The changes to these pictures have not been saved. To see them again, open "
                              "the picture and choose Undo.",
                              62233) +
                              unstored + "\n" +
                              GetLocalizedString("Do you want to go on without them?", 64613),
                          MB_YESNO | MB_DEFBUTTON2 | MB_ICONQUESTION) == IDYES;
}

void ReportUnsavedImages() {
    ShowMessageBox(GetLocalizedString("Not all images could be saved. Please check that the destination can "
                                      "be written, and that no two images have the same name.",
                                      64513),
                   MB_OK | MB_ICONERROR);
}

}  // namespace

// Asks for the mode first, then about profiles, crops, unsaved changes and sizes, then for the
// destination, and last about existing files. A refusal before that last question returns with
// nothing queued. The function's own catch block runs after the locals are gone, so the shown
// settings are released after an exception too.
void CThumbnailHandlerPC::SaveSelected() try {
    // What is selected now is saved, whatever comes into the folder while the questions are open.
    FollowedFiles followed(*this, GetFilesOfScope(JobScope::kSelected));
    // A reference, not a copy: what DropReplaced and CheckSaveTargets remove further down is
    // removed from the list that SaveImages gets.
    std::vector<CFileSpec>& files = followed.files;
    if (files.empty() || !GetCaptureFlow()) return;
    // Copied before the first question, so a shot that comes in meanwhile doesn't change the look
    // that is saved. CopySettingsToSave reads this copy.
    GetSaveOptions().m_shown = GetCaptureFlow()->CopyShownSettings();
    const ScopeExit forget([this] {
        GetSaveOptions().m_shown.reset();
        // Chosen for these pictures: the next ones would lose their own looks without a word.
        GetSaveOptions().m_bIndividualSettings = true;
    });
    if (!AskSaveMode(files)) return;
    const BrowserSaveOptions& options = GetSaveOptions();
    const bool isLayers = options.m_SaveMode == BatchSaveMode::Layers;
    // A colour manager of another type gives null, and the check of the profiles is skipped.
    auto* colors = dynamic_cast<CColorManager*>(GetCaptureFlow()->GetImageData().GetColorManager());
    // The copied settings are a temporary that lasts until the whole condition has been evaluated.
    // The pointers taken from it are valid for this call and must not be kept.
    if (colors && !ConfirmOutputProfiles(GetCorrections(CopySettingsToSave(files)),
                                         GetCaptureFlow()->GetPreferences(), *colors))
        return;
    const bool isNormal = options.m_SaveMode == BatchSaveMode::Normal;
    // The choice of individual settings counts in normal mode only. It may still be set from the
    // dialog when another mode was chosen.
    const bool isIndividual = isNormal && options.m_bIndividualSettings;
    if (isNormal && !isIndividual && !ConfirmWithoutCropOfFilm(*GetCaptureFlow())) return;
    // In these cases the pictures keep looks of their own, so changes that were never stored would
    // be missing from the result.
    const bool hasOwnLook = isIndividual || options.m_SaveMode == BatchSaveMode::Preview || isLayers;
    if (hasOwnLook && !ConfirmWithoutChanges(*GetCaptureFlow(), files)) return;
    // Written in each run, so a yes from an earlier one doesn't last. Outside individual settings
    // it becomes false without a question.
    GetSaveOptions().m_bFullSize = isIndividual && WantsFullSize(CopySettingsToSave(files));
    // Just one of the three fills m_SaveFolder. For layers it holds the path of the file itself,
    // not of a folder.
    if (!(options.m_bExportJob ? PrepareExportJob() : isLayers ? AskLayersFile() : AskSaveFolder(files)))
        return;
    // An empty folder stands for one whose path is too long.
    if (options.m_SaveFolder.GetPath().empty()) return ReportUnsavedImages();
    // Depends on the chosen folder, so it cannot be done before the destination is known.
    GetSaveOptions().m_refusedCharacters = GetRefusedCharacters(options.m_SaveFolder.GetPath());
    // Pictures that were replaced while the questions were open are dropped and the rest is saved.
    // The user is told at the end, even if the saving itself succeeded.
    const bool isReplaced = !followed.DropReplaced().empty();
    // The file dialog has asked about the layered file.
    if (!isLayers) CheckSaveTargets(files);
    bool saved = false;
    {
        // The block ends the wait cursor before a message box can open.
        const CWaitCursor wait;
        saved = SaveImages(files);
    }
    if (!saved || isReplaced) ReportUnsavedImages();
} catch (...) {
    ReportCurrentException(__FILE__, __LINE__);
}

bool CThumbnailHandlerPC::AskSaveMode(std::span<const CFileSpec> files) {
    BrowserSaveOptions& options = GetSaveOptions();
    // The dialog with the export button is used only if the preferences name an order folder, on
    // which PrepareExportJob relies.
    const std::unique_ptr<CSaveThumbnails> dialog =
        GetCaptureFlow()->GetPreferences().GetOrderFolder()
            ? std::make_unique<CSaveToBriselThumbnails>(GetDialogParent())
            : std::make_unique<CSaveThumbnails>(GetDialogParent());
    dialog->SetMode(options.m_SaveMode);
    dialog->SetIndividualSettings(options.m_bIndividualSettings);
    dialog->SetSavesJpeg(options.m_bSaveJpeg);
    // Layers need at least two pictures.
    dialog->SetLayersAllowed(files.size() > 1);
    // The work list is rebuilt from the selection for the test below. A single picture that is no
    // camera capture rules DNG out for all.
    BuildWorkList(JobScope::kSelected);
    dialog->SetDngAllowed(std::ranges::all_of(GetWorkList(), [](const CRawImageFile* image) {
        return image->GetSourceKind() == RawSourceKind::kCameraCapture;
    }));
    const int result = RunAt(saveDialogRect, *dialog);
    // Export is a second way to accept the dialog. The flag is written after each run of it, so an
    // earlier export isn't repeated. Any other result leaves the remaining options as they were.
    options.m_bExportJob = result == CSaveToBriselThumbnails::kResultExport;
    if (result != CSaveThumbnails::kResultSave && !options.m_bExportJob) return false;
    options.m_SaveMode = dialog->GetMode();
    options.m_bIndividualSettings = dialog->GetIndividualSettings();
    options.m_bSaveJpeg = dialog->GetSavesJpeg();
    // The flow may have gone while the dialog was open, and the caller goes on to use it without a
    // test.
    return GetCaptureFlow() != nullptr;
}

// Asks for the codes and makes a new folder for the job. Cancel leaves the preferences and the job
// number untouched.
bool CThumbnailHandlerPC::PrepareExportJob() {
    BrowserSaveOptions& options = GetSaveOptions();
    CPreferences& preferences = GetCaptureFlow()->GetPreferences();
    CBriselCodesDialog dialog(GetDialogParent());
    dialog.SetCustomerID(preferences.GetCustomerID());
    dialog.SetJobCode(options.m_ExportJobName);
    if (RunAt(codesDialogRect, dialog) != IDOK) return false;
    preferences.SetCustomerID(dialog.GetCustomerID());
    options.m_ExportJobName = dialog.GetJobCode();
    options.m_bDeleteAfterExport = dialog.GetDeleteAfterExport();
    // An export goes without JPEG files, whatever was chosen in the dialog before.
    options.m_bSaveJpeg = false;

    CString folder;
    // The number goes up at least once and is kept in the preferences, so the next job goes on
    // from there. After job 41, if Job000042 exists already, the folder becomes Job000043.
    do {
        preferences.SetJobID(preferences.GetJobID() + 1);
        folder = JoinFolder(preferences.GetOrderFolder()->GetFullPath(),
                            StringPrintf("Job%06d", preferences.GetJobID()));
    } while (PathExists(folder));
    CreateFolderTree(folder);
    options.m_SaveFolder = MakeFileSpec(folder);
    return true;
}

bool CThumbnailHandlerPC::AskLayersFile() {
    const CString name = GetLocalizedString("Layers", 41546);
    const auto dialog = CreateFileDialog(
        kFileDialogFlags, name, false, ".psd", "Photoshop Layers Files (*.psd)|*.psd|All Files (*.*)|*.*||",
        GetDialogParent(), kSaveLocation, GetLocalizedString("Save Image As", 44181));
    // A folder that the dialog has already goes first. The handler's last one only fills the gap.
    if (dialog->m_initialFolder.IsEmpty()) dialog->m_initialFolder = m_SaveFolderText;
    // A file that is still waiting in the queue may not be on the disk yet, where an overwrite
    // prompt could find it. So the task manager is asked as well.
    dialog->m_isPromised = [this](const CString& path) {
        return IsSaveDestination(GetCaptureFlow()->GetTaskManager(), MakeFileSpec(path));
    };
    if (DoModalWithAppDisabled(dialog.get()) != IDOK ||
        !ConfirmFolderWithoutDisk(GetPathFolder(dialog->GetPathName())))
        return false;
    GetSaveOptions().m_SaveFolder = MakeFileSpec(dialog->GetPathName());
    // Only the folder part is remembered, since AskSaveFolder offers the same text as its starting
    // folder.
    m_SaveFolderText = GetPathFolder(dialog->GetPathName());
    return true;
}

// Asks for the folder and, where JPEG files are written, for their quality. The destination is
// stored last, so Cancel at the second question leaves the former one in place.
bool CThumbnailHandlerPC::AskSaveFolder(std::span<const CFileSpec> files) {
    BrowserSaveOptions& options = GetSaveOptions();
    const auto dialog = CreateFolderDialog(kSaveLocation, GetDialogParent(),
                                           GetLocalizedString("Choose Destination for Saved Images", 44180),
                                           m_SaveFolderText);
    if (DoModalWithAppDisabled(dialog.get()) != IDOK || !ConfirmFolderWithoutDisk(dialog->GetChosenFolder()))
        return false;
    if (options.m_bSaveJpeg && options.m_SaveMode != BatchSaveMode::Dng) {
        CPreferences& preferences = GetCaptureFlow()->GetPreferences();
        // One CMYK picture among the files is enough. The temporary settings live until the count
        // is done.
        const bool isCmyk = std::ranges::count(GetCorrections(CopySettingsToSave(files)), kModeCMYK,
                                               &CImageCorrection::GetMode) > 0;
        const std::optional<JpegOptions> chosen =
            AskJpegQuality(preferences.GetJpegOptions(), isCmyk, GetDialogParent());
        if (!chosen) return false;
        // The preferences offer these values the next time, while the options carry them into this
        // run.
        preferences.SetJpegOptions(*chosen);
        options.m_jpegOptions = *chosen;
    }
    m_SaveFolderText = JoinFolder(dialog->GetChosenFolder());
    options.m_SaveFolder = MakeFileSpec(m_SaveFolderText);
    return true;
}

// Previews and DNG files have the colours of their source.
std::vector<std::unique_ptr<CImageSetting>> CThumbnailHandlerPC::CopySettingsToSave(
    std::span<const CFileSpec> files) {
    const BrowserSaveOptions& options = GetSaveOptions();
    const bool isNormal = options.m_SaveMode == BatchSaveMode::Normal;
    if (!isNormal && options.m_SaveMode != BatchSaveMode::Layers) return {};
    std::vector<std::unique_ptr<CImageSetting>> settings;
    // All files share the shown look, so one setting stands for any number of them. This needs
    // m_shown, which SaveSelected fills before the first call and empties at its end.
    if (isNormal && !options.m_bIndividualSettings) {
        settings.push_back(std::make_unique<CImageSetting>(*options.m_shown->settings));
        return settings;
    }
    for (const CFileSpec& file : files) {
        CRawImageFile* image = FindImage(file);
        std::unique_ptr<CImageSetting> setting =
            image ? GetCaptureFlow()->CopySettingAsSeen(*image) : nullptr;
        // A file that is gone or has no setting is left out. The result can be shorter than the
        // list of files, so their positions must not be matched.
        if (setting) settings.push_back(std::move(setting));
    }
    return settings;
}

// Takes the pictures out of the list whose target files are to be kept. Holding Shift skips the
// check and leaves the list whole.
void CThumbnailHandlerPC::CheckSaveTargets(std::vector<CFileSpec>& files) {
    if (IsShiftKeyDown() || !GetCaptureFlow()) return;
    const auto getTarget = [this](const CFileSpec& file) {
        return CString(MakeSaveFileSpec(file).GetFullPath());
    };
    std::vector<CString> kept;
    for (const CFileSpec& file : files) {
        // An earlier run may still have it in its queue.
        if (FileOrFolderExists(getTarget(file)) ||
            IsSaveDestination(GetCaptureFlow()->GetTaskManager(), MakeSaveFileSpec(file)))
            kept.push_back(getTarget(file));
    }
    if (kept.empty()) return;
    // Cancel empties the list, so no picture is left to save.
    if (!AskDuplicateFiles(duplicatesDialogRect, kept, GetDialogParent())) return files.clear();
    // Compares the targets, not the sources. If two pictures would both be written to a.tif and
    // that file is to be kept, both leave the list.
    std::erase_if(files,
                  [&](const CFileSpec& file) { return std::ranges::count(kept, getTarget(file)) > 0; });
}
