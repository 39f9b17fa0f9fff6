// The browser's Modify command: its dialog, its run, and the windows that show what has changed.

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/modify_selected_dialog.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "common/scope_exit.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/neutralization.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Nothing when the user gives the whole command up. Without pictures that it is about there is no question.
std::optional<bool> Ask(const char* question, int count, bool isUsual) {
    // With nothing to ask about the answer is yes, which the caller turns into a keep flag that is
    // off.
    if (count == 0) return true;
    // A usual request has Yes as its default button. The other kind would overwrite the user's own
    // work, so it warns and has No as the default.
    const UINT style = isUsual ? MB_ICONQUESTION : MB_DEFBUTTON2 | MB_ICONWARNING;
    const int answer = ShowMessageBox(FormatText(question, {count}), MB_YESNOCANCEL | style);
    return answer == IDCANCEL ? std::nullopt : std::optional(answer == IDYES);
}

}  // namespace

// Works on the handler's own options by reference, so what the dialog changes is still there at
// the next run. That is why the ticks have to be cleared here first.
bool CThumbnailHandlerPC::ModifySelected() {
    CThumbnailJobOptions& options = GetJobOptions();
    // The texts of the last run are offered again, but nothing is done that wasn't ticked this time.
    options.m_bApplySetting = options.m_bRename = options.m_bApplyIPTC = options.m_bNeutralise = false;
    options.m_Processing = JobProcessing::kNone;
    // What was chosen for the last run must not change pictures that nobody has chosen for this one.
    if (CountSelected() > 0) options.m_JobScope = JobScope::kSelected;
    return AskAndModify(options,
                        GetSelectionState(JobScope::kSelected, RawSourceKind::kCameraCapture).hasSourceKind);
}

// Uses options of its own, so neither the scope nor the ticks of this run reach the next
// ModifySelected. False when the file is not in the list.
bool CThumbnailHandlerPC::ModifyFile(const CFileSpec& file) {
    const CRawImageFile* image = FindImage(file);
    if (!image) return false;
    // It offers the texts of the last run, and leaves them as they are for the next one.
    const CThumbnailJobOptions& last = GetJobOptions();
    CThumbnailJobOptions options;
    options.m_JobScope = JobScope::kNamedFile;
    options.m_ScopeFile = image->GetFileSpec();
    options.m_SettingMode = JobSettingMode::kUpdateDefault;
    options.m_bNeutralise = false;
    options.m_RenameBase = last.m_RenameBase;
    options.m_RightsNotice = last.m_RightsNotice;
    options.m_Byline = last.m_Byline;
    options.m_Keywords = last.m_Keywords;
    options.m_GroupOpen = last.m_GroupOpen;
    return AskAndModify(options, image->GetSourceKind() == RawSourceKind::kCameraCapture);
}

// Shows the dialog, asks up to three questions about crops and sizes, and then runs the job.
// Whatever must not change while these windows are open is copied or followed before the first of
// them. Cancel at any point returns false before a picture has been modified.
bool CThumbnailHandlerPC::AskAndModify(CThumbnailJobOptions& options, bool hasCapture) {
    const CCaptureFlow* flow = GetCaptureFlow();
    if (!flow) return false;
    // A first gain of 0 stands for no current gains, here and further down. Neutralising is then
    // possible only with one of the stored neutralizations.
    const NeutralGains gains = flow->GetCurrentNeutralGains().value_or(NeutralGains{});
    options.m_bCanNeutralise = gains[0] != 0 || flow->GetPreferences().GetNeutralizationCount() > 0;
    // The kind of a single named file is known and decides. For the other scopes both commands
    // stay available.
    options.m_bCanProcess = options.m_bCanUnprocess =
        hasCapture || options.m_JobScope != JobScope::kNamedFile;
    if (!options.m_bCanNeutralise || !hasCapture) options.m_bNeutralise = false;
    if (!hasCapture) options.m_Processing = JobProcessing::kNone;
    options.m_SettingName = flow->GetPreferences().GetCurrentSetup();

    CWnd* parent = options.m_JobScope == JobScope::kNamedFile ? GetMainPreviewWindow() : GetDialogParent();
    // A capture that arrives while the dialog is open takes the selection.
    FollowedFiles selected(*this, GetFilesOfScope(JobScope::kSelected));
    const FollowedFiles named(*this, {options.m_ScopeFile});
    // It also takes the place of the shown picture, whose settings and gains the user may mean.
    const CFileSpec shown = flow->GetCurrentImageSpec();
    // The questions and the run work with this copy, not with what the flow shows by then.
    const CCaptureFlow::ShownSettings inUse = flow->CopyShownSettings();
    const bool isFileShown = flow->IsFileShown();
    const bool hasSizeOfPicture = flow->AreSettingsOfPicture();
    // The flow is asked for again because it may have gone while the dialog was open. The pointer
    // from above is used only after this test.
    if (!RunModifySelectedDialog(parent, this, options, gains, AreForCameraSetups(GetFilesOfJob(options))) ||
        !GetCaptureFlow())
        return false;
    // Shown settings that belong to no picture have no crop or size for stored ones, so the crop
    // is kept whatever the dialog says. A tick that is set already stays set.
    options.m_bKeepCrop |= !hasSizeOfPicture;
    options.m_ScopeFile = named.files.front();
    const bool isSelection = options.m_JobScope == JobScope::kSelected;
    // Only the first replaced picture is named. The command goes on with those that are left.
    if (const auto replaced = selected.DropReplaced(); isSelection && !replaced.empty())
        ShowMessageBox(CPreviewWindow::DescribeReplacedPicture(replaced.front()), MB_ICONERROR);
    std::vector<CFileSpec> files = isSelection ? selected.files : GetFilesOfJob(options);
    // For a scope other than the selection, this drops files that came in after the dialog had
    // counted them. Counted at 10:00, an unknown file captured at 10:05 goes, while one captured
    // at 9:50 stays. A file that isn't found in the list stays as well.
    std::erase_if(files, [&](const CFileSpec& file) {
        // One that was renamed meanwhile is older.
        const bool isCounted = options.m_CountedFiles.contains(file.GetFullPath());
        const CRawImageFile* image = isCounted ? nullptr : FindImage(file);
        return !isSelection && image && !image->GetCaptureDate().IsLess(options.m_CountedAt);
    });
    // Without a chosen source the crop comes from the settings copied before the dialog, the same
    // ones that "given" refers to below.
    if (options.m_bApplySetting && !options.m_pSettingSource) options.m_Crop = inUse.crop;
    const CImageSetting& given = options.m_pSettingSource ? *options.m_pSettingSource : *inUse.settings;
    const bool givesCrop = options.GivesDefaultSetting() && !options.m_bKeepCrop;
    // When no crop is given both counts stay 0, and the next two questions are skipped.
    const CropCounts crops =
        givesCrop ? CountCrops(files, options.m_Crop, given.GetDescription()->GetZoom()) : CropCounts();
    // Who thinks of the colours wouldn't see a new crop or size before the pictures are delivered.
    const std::optional<bool> cropsWhole = Ask(
        GetLocalizedString("Pictures without a crop: %i. Do you want to give them the crop and output size "
                           "of the shown picture?",
                           62235),
        crops.whole, true);
    if (!cropsWhole) return false;
    // Yes means replace, so the flag that keeps is the opposite. The same holds for the two flags
    // below.
    options.m_bKeepWhole = !*cropsWhole;
    const std::optional<bool> cropsAll =
        Ask(GetLocalizedString("Pictures with another crop or output size of their own: %i. Do you want to "
                               "replace it by that of the shown picture?",
                               62231),
            crops.other, false);
    if (!cropsAll) return false;
    options.m_bKeepOwnCrops = !*cropsAll;
    const char* const sizeQuestion =
        options.m_bKeepCrop
            ? GetLocalizedString(
                  "Pictures with an output size of their own: %i. Do you want to replace it by "
                  "the size of the setup?",
                  62236)
            : GetLocalizedString(
                  "Pictures with another output size: %i. Do you want to replace it by the size "
                  "of the shown picture?",
                  62237);
    // A crop brings its size along.
    const bool givesSize = options.GivesDefaultSetting() && (options.m_bKeepCrop || !IsCrop(options.m_Crop));
    // With the crop kept, the size is compared as that of a setup, otherwise as that of the shown
    // picture. The wording of the question follows the same flag.
    const std::optional<bool> sizesAll =
        givesSize
            ? Ask(sizeQuestion, CountOtherSizes(files, *given.GetDescription(), options.m_bKeepCrop), false)
            : true;
    if (!sizesAll) return false;
    // Set only by a No to a question that applied. When no size is given, the yes that stands in
    // for an answer must not count as one.
    options.m_bKeepOwnSizes = givesSize && !*sizesAll;

    // The last question has been answered: from here on no capture comes between.
    const bool isOtherShown = !isFileShown || !flow->IsCurrentImage(shown);
    // Without a source of their own the options mean the settings in use. If another picture is
    // shown by now, those are no longer the ones the user saw, so the earlier copy is entered as
    // the source.
    const bool keepsSettings = isOtherShown && options.m_bApplySetting && !options.m_pSettingSource;
    const bool keepsGains =
        isOtherShown && gains[0] != 0 && options.m_bNeutralise && !options.m_pNeutralisation;
    // Takes back only what is entered below, also when the run throws. The options may be the
    // handler's own, and in the next run a copy left in them would pass for the user's choice.
    const ScopeExit forget([&] {
        if (keepsSettings) options.m_pSettingSource.reset();
        if (keepsGains) options.m_pNeutralisation.reset();
    });
    if (keepsSettings) options.m_pSettingSource = std::make_unique<CImageSetting>(*inUse.settings);
    if (keepsGains)
        options.m_pNeutralisation =
            std::make_unique<CNeutralization>("", false, gains[0], gains[1], gains[2]);
    RunModification(options, files);
    UpdateControls();
    return true;
}

// The shown picture may be of the other kind.
bool CThumbnailHandlerPC::AreForCameraSetups(std::span<const CFileSpec> files) const {
    std::size_t captures = 0;
    for (const CFileSpec& file : files) {
        const CRawImageFile* image = FindImage(file);
        if (image && image->GetSourceKind() == RawSourceKind::kCameraCapture) ++captures;
    }
    // Three captures of three files give true and none of three gives false. A mixture or an empty
    // list decides nothing, so the setup list in use does.
    const bool isOfOneKind = !files.empty() && (captures == 0 || captures == files.size());
    return isOfOneKind ? captures > 0 : GetCaptureFlow()->GetSetupHandler()->IsCameraList();
}

// Counts by the stored settings. The shown picture, files that aren't found and files without a
// setting are passed over. The two tests don't exclude each other, so one picture can raise both
// counts.
auto CThumbnailHandlerPC::CountCrops(std::span<const CFileSpec> files, const CropFractions& crop, float zoom)
    -> CropCounts {
    CropCounts counts;
    for (const CFileSpec& spec : files) {
        CRawImageFile* file = GetCaptureFlow()->IsCurrentImage(spec) ? nullptr : FindImage(spec);
        const CImageSetting* setting = file ? file->GetCurrentSetting() : nullptr;
        if (!setting) continue;
        const CImageDescription& description = *setting->GetDescription();
        const CropFractions own = GetCropFractions(description, *file);
        if (HasOtherCropOrSize(own, description.GetZoom(), crop, zoom)) ++counts.other;
        if (IsCrop(crop) && !IsCrop(own)) ++counts.whole;
    }
    return counts;
}

// Takes the description by value, since for a setup its zoom of the scan is dropped before
// comparing.
int CThumbnailHandlerPC::CountOtherSizes(std::span<const CFileSpec> files, CImageDescription given,
                                         bool isSetup) {
    if (isSetup) given.DropZoomOfScan();
    // A setup at 100 has no size of its own to give, and a count of 0 spares the user the
    // question.
    if (isSetup && given.GetZoom() == 100) return 0;
    return static_cast<int>(std::ranges::count_if(files, [&](const CFileSpec& spec) {
        CRawImageFile* file = FindImage(spec);
        const std::unique_ptr<CImageSetting> setting =
            file ? GetCaptureFlow()->CopySettingAsSeen(*file) : nullptr;
        if (!setting) return false;
        const CImageDescription& own = *setting->GetDescription();
        // For a setup, only pictures whose size somebody chose can lose something.
        if (isSetup) return own.IsSizeChosen() && !HasChosenSizeOf(given, own);
        // Cropped pictures are left out here. The tolerance absorbs rounding: 50.005 against 50 is
        // the same size, 50.5 is another.
        return !IsCrop(GetCropFractions(own, *file)) && std::abs(own.GetZoom() - given.GetZoom()) > 0.01f;
    }));
}

// The way in without any question. A given image takes the place of the scope in the options. With
// layOut false the controls are left to the caller.
void CThumbnailHandlerPC::RunModifyJob(CThumbnailJobOptions& options, const CRawImageFile* image,
                                       bool layOut) {
    if (!GetCaptureFlow()) return;
    RunModification(options, image ? std::vector{image->GetFileSpec()} : GetFilesOfJob(options));
    if (layOut) UpdateControls();
}

// Both ways of modifying end here. After an exception the windows are refreshed all the same,
// because some of the files may have been changed before it.
void CThumbnailHandlerPC::RunModification(CThumbnailJobOptions& options, std::span<const CFileSpec> files) {
    if (files.empty()) return;
    const auto isShown = [this](const CFileSpec& file) { return GetCaptureFlow()->IsCurrentImage(file); };
    // Found out before the run, which may rename files. Afterwards the followed spec in "shown"
    // tells whether that picture is still the current one.
    const bool hasShownFile = std::ranges::any_of(files, isShown);
    const FollowedFiles shown(*this, {GetCaptureFlow()->GetCurrentImageSpec()});
    const CKeepForegroundWindow foreground;
    Outcome outcome;
    try {
        std::unique_ptr<CProgress> progress = CreateProgress();
        // A missing progress takes the same way as any other failure and is reported by the catch
        // block.
        if (!progress) throw std::bad_alloc();
        outcome = ModifyFiles(options, files, *progress);
        progress->End();
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
    }

    // New names can change the order, so the list is sorted before the view is drawn again.
    if (options.m_bRename) SortList();
    if (m_pView) m_pView->Invalidate();
    if (options.m_bApplySetting) RefreshInfoWindowsOfSelection();
    if (CPreviewWindow* form = GetMainPreviewWindow()) {
        // This message is posted and gets handled after the current work. The one about the
        // settings is sent, so that the form has dealt with it before the image is shown again.
        if (options.m_Processing != JobProcessing::kNone) form->PostMessage(kMessageImagesModified);
        // Unless a shot has taken its place during the run.
        if (options.m_bApplySetting && hasShownFile && isShown(shown.files.front())) {
            form->SendMessage(kMessageSettingsChanged);
            // It has another setting now than the one that it is shown with.
            const CFormStateScope keepView(*form, kStateKeepView);
            if (options.GivesDefaultSetting() && GetCaptureFlow()->GetSettingIndex() < 0)
                form->ShowImage(GetCaptureFlow()->GetCurrentImageSpec());
        }
    }
    UpdateStatus();
    ReportUnchanged(files.size(), outcome);
}
