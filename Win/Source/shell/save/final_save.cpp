/*
 * Saves the shown picture, or a frame of a batch, as a TIFF or JPEG file. Run decides the way: a
 * raw capture goes to SaveStored, which asks its questions and queues a task, while a film or an
 * opened TIFF file goes to ScanAndSave, which writes at once. There a JPEG file is made from a
 * TIFF file that is written first and then converted. A batch gets its errors as exceptions where
 * a single save shows a box, so the two must be kept apart in each step through m_isBatch.
 */
#include "Win/Source/shell/save/final_save.h"

#include <optional>
#include <stdexcept>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/colour/missing_profile.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/disk_of_folder.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/framework/dialogs/jpeg_quality_dialog.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "common/scope_exit.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/devices/device.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/iptc_handler.h"
#include "engine/rawfiles/tiff/other_texts.h"
#include "engine/rawfiles/tiff/place_directory.h"
#include "engine/rawfiles/tiff/tag.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/window/desktop.h"

namespace {

constexpr LocationId kSaveLocation = 8;
constexpr std::int32_t kRotatingText = 41688;
// Room for the directory of the file.
constexpr std::int64_t kHeaderBytes = 10000;
// TIFF keeps its offsets in 32 bits, so 4,294,967,295 is the last one that can be written.
constexpr std::int64_t kLargestTiffBytes = 0xFFFFFFFF;
// What the library writes, and how large a file the conversion loads.
constexpr std::int32_t kLongestJpegSide = 65500;
// 1,073,741,824 pixels: a square picture of 32,768 pixels a side just fits.
constexpr std::int64_t kMostJpegPixels = std::int64_t{1} << 30;

bool IsJpegPath(const CString& path) {
    const CString extension = GetPathExtension(path);
    return extension.CompareNoCase(".jpg") == 0 || extension.CompareNoCase(".jpeg") == 0;
}

CString WithoutRawExtension(const CString& name) {
    const CString extension = ".qvx";
    // The name must be longer than the extension, or nothing would be left: "a.qvx" becomes "a",
    // but ".qvx" stays whole.
    const bool hasIt =
        name.GetLength() > extension.GetLength() && name.Right(extension.GetLength()) == extension;
    return hasIt ? name.Left(name.GetLength() - extension.GetLength()) : name;
}

// "name.tif", "name0.tif", "name1.tif", ...
CString FindFreeTiffPath(const CString& folder, const CString& jpegPath) {
    const CString stem = folder + GetPathBaseName(jpegPath);
    CString path = stem + ".tif";
    // For "pic.jpg" with "pic.tif" and "pic0.tif" taken, the loop tries number 0, then number 1,
    // and ends with "pic1.tif".
    for (int number = 0; IsNameTaken(path); ++number)
        path = stem + std::to_string(number).c_str() + ".tif";
    return path;
}

CString MakeProgressTitle(const CString& path) {
    CString title = GetLocalizedString("Saving image - \"%1\"", 41634);
    title.Replace("%1", GetPathBaseName(path));
    return title;
}

SaveResult ReportFailure(const CString& text) {
    // The progress ends before the box opens. The result is kCancelled because the user has been
    // told here, and callers need no message of their own.
    EndShownProgress();
    ShowErrorMessage(text);
    return SaveResult::kCancelled;
}

CString GetFileFailureText() {
    return GetLocalizedString("A file read/write operation failed!", 41789);
}

// Its film would be cut as the one that is shown.
bool IsOtherHolderIn(CCaptureFlow& flow) {
    // A preview without a known holder leaves nothing to compare, so the scanner isn't asked.
    if (flow.GetHolderOfPreview() == 0) return false;
    (void)GetDeviceScanner()->EnsureConnected();
    return flow.HasOtherHolderThanPreview();
}

// The scanner's own words, or its number.
CString DescribeScanError(ScanStatus status) {
    const auto code = static_cast<std::int32_t>(status);
    // Code 12 gives text 12 of the catalogue. Code -3 has no text of its own and gives text 1 with
    // "-3" behind it.
    if (code > 0) return GetCatalogueText(kMessScannerErrors, code);
    return GetCatalogueText(kMessScannerErrors, 1) + std::to_string(code);
}

// When and how the picture was taken. What tells of the former file's pixels stays behind.
bool CopyExifDirectory(const CImageFileDirectory& from, CImageFileDirectory& to) {
    for (const std::uint16_t tag : {kTagMake, kTagModel, kTagDateTime}) {
        if (!to.CopyTag(from, tag)) return false;
    }
    // A file without such a directory is no failure: there is just nothing more to copy.
    if (!from.FindTag(kTagExifDirectory) || !from.GetChild()) return true;
    CImageFileDirectory& exif = *to.SetChildDirectory(kTagExifDirectory);
    constexpr std::array<std::uint16_t, 5> ofFile = {kTagMakerNote, kTagColourSpace, kTagPixelWidth,
                                                     kTagPixelHeight, kTagInteroperability};
    for (const CTag& tag : from.GetChild()->GetTags()) {
        if (std::ranges::count(ofFile, tag.m_nTag) == 0 && !exif.CopyTag(*from.GetChild(), tag.m_nTag))
            return false;
    }
    // Writes the child directory into the stream. The caller writes the root after it, when the
    // child has its place.
    return exif.Write();
}

// What somebody has written about the picture of an opened TIFF file, and how and where it was taken. Of XMP
// data the texts alone: the rest tells how the former picture is to be turned and corrected. False when the
// new file has no room.
bool CopyTextsOfOpenedTiff(CImageData& image, CStream& output) {
    auto* const source = dynamic_cast<CScannerTIFF*>(image.GetActiveSource());
    // True here means that the save may go on without texts, because there is no opened TIFF file
    // or it can't be read.
    if (!source || source->OpenImage() != CScannerTIFF::OpenResult::kOK) return true;
    // The new file may take its place.
    const ScopeExit release([&] { source->ReleaseImage(); });
    const CImageFileDirectory& from = *source->GetDirectory();
    CImageFileDirectory to(&output, true);
    if (!to.IsValid()) return false;
    for (const std::uint16_t tag : {kTagImageDescription, kTagArtist, kTagCopyright}) {
        const std::string text = from.GetString(tag);
        if (!text.empty() && !to.AddStringTag(tag, text)) return false;
    }
    // Names of the document and its page, and what the desktop of others shows of a file.
    for (const std::uint16_t tag : {269, 285, 40091, 40092, 40093, 40094, 40095}) {
        if (!to.CopyTag(from, tag)) return false;
    }
    CIPTCHandler texts;
    texts.Read(from);
    AddOtherTexts(from, texts);
    // Here 0 stands for success, unlike the calls around it, which return true.
    if (texts.GetCount() > 0 && texts.Write(to) != 0) return false;
    constexpr std::uint16_t bytes = 1;
    const std::string xmp = MakeXmpOfTexts(from);
    if (!xmp.empty() && !to.AddTagData(kTagXMP, bytes, static_cast<std::uint32_t>(xmp.size()), xmp.data()))
        return false;
    // The order is needed: the two child directories come first and the root that leads to them
    // last. The first failure stops the rest.
    return CopyExifDirectory(from, to) && CopyPlaceDirectory(from, to) && to.WriteFromRoot();
}

// A link may lead to it.
bool AreOneFile(const CString& one, const CString& other) {
    FileInformation first, second;
    // Volume and file index tell one file from another, however the path is written. A path
    // without a file behind it is never the same as another.
    return GetFileInformation(one, first) && GetFileInformation(other, second) &&
           first.volume == second.volume && first.fileIndex == second.fileIndex;
}

// What an image editor keeps beside the picture.
bool HasWorkOfEditor(const CImageFileDirectory& page) {
    return page.FindTag(kTagEditorLayers) || page.FindTag(kTagExtraSamples) || HasPaths(page);
}

// Of an opened file only the first page's picture is shown, and saved. Previews don't count.
bool LosesContents(CImageData& image, const CString& path) {
    constexpr std::uint16_t kindOfPage = 254;
    auto* const source = dynamic_cast<CScannerTIFF*>(image.GetActiveSource());
    // Contents are lost here when the target is the opened file itself. For other files, the file
    // dialog asks before it overwrites.
    if (!source || !AreOneFile(path, source->GetFileSpec().GetFullPath()) ||
        source->OpenImage() != CScannerTIFF::OpenResult::kOK)
        return false;
    const ScopeExit release([&] { source->ReleaseImage(); });
    bool losesWork = HasWorkOfEditor(*source->GetDirectory());
    for (const CImageFileDirectory* page = source->GetDirectory()->GetNext(); page; page = page->GetNext()) {
        const CTag* kind = page->FindTag(kindOfPage);
        // The lowest bit of this tag marks a smaller version of another picture. A value of 1 is
        // therefore passed over, while 2, or a page without the tag, counts as a page that would
        // be lost.
        losesWork |= !kind || (kind->m_nValue & 1) == 0;
    }
    return losesWork;
}

bool MayReplaceContents(CImageData& image, const CString& path) {
    // The box appears when something would be lost; otherwise the answer is yes without a
    // question.
    return !LosesContents(image, path) ||
           ShowMessageBox(
               "The file has other pages, layers, masks or paths, which are lost when it is replaced "
               "by this picture. Do you want to replace it all the same?",
               MB_YESNO | MB_DEFBUTTON2 | MB_ICONWARNING) == IDYES;
}

// A type of its own, so that WriteTiff can tell this case from other failures and needs no second
// message for it.
struct NameTaken : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The user has been asked about a file that was there before the scan. What comes later isn't replaced
// unasked.
class CNewFileUnasked final : public CNewFile {
public:
    // Members are initialised in the order of their declaration, so the version of the file in
    // place is read before the new file is made. It must be constructed before the scan, since
    // Commit compares with that moment.
    CNewFileUnasked(const CFileSpec& spec, bool mayAsk)
        : m_spec(spec),
          m_mayAsk(mayAsk),
          m_former(gStreamFactory->GetFileVersion(spec)),
          m_file(gStreamFactory->MakeNewFile(spec)) {}

    CStream& GetStream() override { return m_file->GetStream(); }
    void Commit() override {
        // The versions differ when a file has appeared, changed or gone since construction. A
        // batch may not ask, so it throws straight away; otherwise the user decides, and No throws
        // too. The new file isn't committed in either case.
        if (gStreamFactory->GetFileVersion(m_spec) != m_former && !(m_mayAsk && IsReplacementWanted()))
            throw NameTaken("Another file has taken the name");
        m_file->Commit();
    }

private:
    bool IsReplacementWanted() const {
        return ShowMessageBox(
                   FormatText(GetLocalizedString("Do you want to replace existing file %s?", 62007),
                              {m_spec.GetFullPath().c_str()}),
                   MB_YESNO | MB_DEFBUTTON2 | MB_NEEDSANSWER | MB_ICONWARNING) == IDYES;
    }

    const CFileSpec m_spec;
    const bool m_mayAsk;
    const std::optional<FileVersion> m_former;
    const std::unique_ptr<CNewFile> m_file;
};

}  // namespace

// The path goes both ways: an empty one makes this a single save, in which the user is asked and
// the chosen path is handed back, while a filled one marks a batch.
SaveResult CFinalSave::Run(CString& path) {
    CImageData& image = *m_app.GetImageData();
    const CPreviewWindow* form = m_app.GetPreviewWindow();
    if (!form || !form->GetCaptureFlow()) return SaveResult::kCancelled;
    m_isBatch = !path.IsEmpty();
    // A TIFF file that was opened is read again like a film; no capture stands behind it.
    if (!m_isBatch && IsTiffSourceActive() && !form->IsOpenedTiffShown()) return SaveStored(path);
    // A batch switches dust repair on for each frame that wants it.
    const bool dustAfterwards = !m_isBatch && image.GetCorrection()->GetApplyDust();
    // Without consent to the profiles the path stays empty, and the next line ends the save.
    if (!m_isBatch && ConfirmProfiles()) path = AskForPath();
    if (path.IsEmpty()) return SaveResult::kCancelled;
    // From here on every way out sets dust repair back, exceptions included.
    const ScopeExit resetDust([&] { image.GetCorrection()->SetApplyDust(dustAfterwards); });
    // A batch writes TIFF, whatever its path ends in.
    const bool asJpeg = !m_isBatch && IsJpegPath(path);
    // Tested before the scan, which would otherwise run to its end for a file that can't be
    // written.
    if (const CString excess = DescribeExcess(image, asJpeg); !excess.IsEmpty()) {
        if (m_isBatch) throw std::length_error(excess.String());
        return ReportFailure(excess);
    }
    // An opened TIFF file has its questions here, before the device command below is taken. A film
    // is asked for its JPEG quality later, in ScanAndSave.
    if (form->IsOpenedTiffShown() && !ConfirmCopyOfTiff(path, asJpeg)) return SaveResult::kCancelled;

    // Both are declared out here so that they last until the end of the function, though they are
    // filled for an opened TIFF file alone. They go in reverse order: the command first, then the
    // notices.
    std::optional<CNoticesForLater> notices;
    std::optional<CDeviceCommand> command;
    if (form->IsOpenedTiffShown()) {
        // Nobody fetches the shots at the camera while a command shows a box.
        notices.emplace(ShowNoticesSoon);
        command.emplace();
        form->GetPreview()->StopRendering();
    }
    const SaveResult result = ScanAndSave(path, asJpeg);
    image.GetProgress()->End();
    if (result == SaveResult::kDefaultFocus && !m_isBatch)
        ShowMessageBox(DescribeScanError(ScanStatus::kNoAutoFocus), MB_ICONWARNING);
    if (IsSaved(result) && !m_isBatch) m_app.OpenInExternalEditor(path, false);
    if (IsSaved(result)) m_app.GetPreviewWindow()->UpdateFocusIndicator();
    return result;
}

// --- Questions ---

bool CFinalSave::ConfirmProfiles() {
    CICMColorManager* colors = m_app.GetColorManager();
    return !colors || m_app.GetPreviewWindow()->AskBesideShots([&] {
        return ConfirmOutputProfiles({GetImageCorrection()}, *m_app.GetPreferences(), *colors);
    });
}

// All that is left to ask, before the save keeps the camera back waiting.
bool CFinalSave::ConfirmCopyOfTiff(const CString& path, bool asJpeg) {
    CPreviewWindow& form = *m_app.GetPreviewWindow();
    // The quality is asked for after a yes to the replacement, and for a JPEG file alone. One No
    // ends the save.
    return form.AskBesideShots([&] { return MayReplaceContents(*m_app.GetImageData(), path); }) &&
           (!asJpeg || form.AskBesideShots([&] { return AskForQuality(GetImageCorrection()->GetMode()); }));
}

CString CFinalSave::AskForPath() {
    // A JPEG file has 8.
    const std::int32_t mode = GetImageCorrection()->GetMode();
    const bool has16Bits = mode == kModeRGB16 || mode == kModeGray16;
    // With 16 bits TIFF is proposed even if the last file was a JPEG one. The user can still
    // choose JPEG in the dialog.
    const bool proposesJpeg = m_lastWasJpeg && !has16Bits;
    const char* filter = proposesJpeg ? "JPEG Files|*.jpg;*.jpeg|Tiff Files|*.tif;*.tiff||"
                                      : "Tiff Files|*.tif;*.tiff|JPEG Files|*.jpg;*.jpeg||";
    const auto dialog = CreateFileDialog(
        OFN_OVERWRITEPROMPT | OFN_HIDEREADONLY | OFN_PATHMUSTEXIST | OFN_EXPLORER | OFN_ENABLESIZING,
        ProposeName(), false, proposesJpeg ? ".jpg" : ".tif", filter, m_app.GetMainFrame(), kSaveLocation,
        GetLocalizedString("Save", 104));
    const CTaskManager& tasks = m_app.GetPreviewWindow()->GetCaptureFlow()->GetTaskManager();
    // A name that a queued save is going to write counts as taken, although no file may be there
    // yet. The dialog is gone at the end of this function, so it doesn't outlive the reference to
    // the tasks.
    dialog->m_isPromised = [&tasks](const CString& path) {
        return IsSaveDestination(tasks, MakeFileSpec(path));
    };
    // The current folder is the program's own.
    if (dialog->m_initialFolder.IsEmpty() && GetPathFolder(dialog->m_fileName).IsEmpty())
        dialog->m_initialFolder = GetShellFolderPath("My Pictures");
    const auto ask = [&] {
        // OK in the dialog isn't enough: a No to the question about the folder counts as Cancel.
        return DoModalWithAppDisabled(dialog.get()) == IDOK &&
               ConfirmFolderWithoutDisk(GetPathFolder(dialog->GetPathName()));
    };
    if (!m_app.GetPreviewWindow()->AskBesideShots(ask)) return {};
    // Moves on after each accepted dialog, also when another name was proposed or typed.
    // "Untitled1" is thus followed by "Untitled2" at the latest next time.
    ++m_untitledCount;
    m_lastWasJpeg = IsJpegPath(dialog->GetPathName());
    return dialog->GetPathName();
}

CString CFinalSave::ProposeName() {
    const CPreviewWindow& form = *m_app.GetPreviewWindow();
    const CFileSpec& current = form.GetCaptureFlow()->GetCurrentImageSpec();
    // In camera mode the capture flow proposes the name. A picture from a TIFF source with a name
    // proposes its full path without the raw extension, which also sets the folder of the dialog.
    // What is left gets the numbered name.
    if (form.IsCameraMode() && !form.IsOpenedTiffShown())
        return form.GetCaptureFlow()->GetNameToPropose(current);
    if (IsTiffSourceActive() && !current.GetName().empty()) return WithoutRawExtension(current.GetFullPath());
    return GetLocalizedString("Untitled", 41548) + std::to_string(m_untitledCount);
}

bool CFinalSave::AskForQuality(std::int32_t mode) {
    CPreferences& preferences = *m_app.GetPreferences();
    const std::optional<JpegOptions> chosen =
        AskJpegQuality(preferences.GetJpegOptions(), mode == kModeCMYK, m_app.GetPreviewWindow());
    // The choice is kept in the preferences, and ConvertToJpeg and SaveStored read it from there.
    // Cancel leaves the former one in place.
    if (chosen) preferences.SetJpegOptions(*chosen);
    return chosen.has_value();
}

// Empty for an image that the file can hold.
CString CFinalSave::DescribeExcess(CImageData& image, bool asJpeg) {
    const CImageDescription output = image.DescribeOutput();
    // With the room for the directory, 4,294,957,295 bytes are left for the pixels. This limit and
    // the next hold for a JPEG file of a film too, as it is made from a TIFF file.
    if (output.GetByteSize(image.GetFileMode()) + kHeaderBytes > kLargestTiffBytes)
        return "The image would be larger than 4 GB, which is the limit of a TIFF file.";
    if (image.GetLongerOutputSide() > CImageData::kLongestOutputSide)
        return "The image would be longer than 65,535 pixels. Choose a lower resolution or zoom.";
    // One factor is widened first, so that the product is formed in 64 bits. 60,000 by 60,000
    // gives 3,600,000,000, too much for 32 signed bits; it also exceeds the pixel limit, though
    // each side is short enough.
    const std::int64_t pixels = std::int64_t{output.GetOutputWidth()} * output.GetOutputHeight();
    if (asJpeg && (image.GetLongerOutputSide() > kLongestJpegSide || pixels > kMostJpegPixels))
        return "The image would be too large for a JPEG file. Save it as TIFF.";
    return {};
}

// --- A raw capture ---

// A shot at the camera may take the picture's place while the user chooses a name.
SaveResult CFinalSave::SaveStored(CString& path) {
    CImageData& image = *m_app.GetImageData();
    CCaptureFlow& flow = *m_app.GetPreviewWindow()->GetCaptureFlow();
    // What belongs to the picture is gathered before the first question: its file, its settings
    // and its limits. Later the image data may describe another shot, so they must not be read
    // from there again.
    const CFileSpec shown = flow.GetCurrentImageSpec();
    // Keeps track of the file while the questions are open. The source is read back from this list
    // afterwards and not from `shown`.
    CThumbnailHandler::FollowedFiles followed(*flow.GetThumbnailHandler(), {shown});
    std::unique_ptr<CImageSetting> setting = image.MakeImageSetting();
    // Both answers are worked out now, because the type of the file isn't known until the path is
    // chosen.
    const CString excess = DescribeExcess(image, false), excessAsJpeg = DescribeExcess(image, true);
    if (ConfirmProfiles()) path = AskForPath();
    if (path.IsEmpty()) return SaveResult::kCancelled;

    const bool asJpeg = IsJpegPath(path);
    if (const CString& reason = asJpeg ? excessAsJpeg : excess; !reason.IsEmpty())
        return ReportFailure(reason);
    if (asJpeg && !AskForQuality(setting->GetCorrection()->GetMode())) return SaveResult::kCancelled;
    const CFileSpec source = followed.files.front();
    const bool isShown = flow.IsCurrentImage(source);
    // If the file holds another picture by now, the settings don't belong to it, and nothing is
    // saved. For the shown picture the capture flow knows this, for one that isn't shown the
    // followed list does.
    if (isShown ? flow.IsShownPictureReplaced() : !followed.DropReplaced().empty())
        return ReportFailure(CPreviewWindow::DescribeReplacedPicture(source));
    const SaveOptions options{.openWhenDone = true,
                              .addSettingToFile = true,
                              .jpegOptions = m_app.GetPreferences()->GetJpegOptions()};
    // A picture that is still shown is queued without a setting. Otherwise the setting gathered at
    // the start goes along, since the image holds that of another shot. An empty name or a task
    // number of 0 means that nothing was queued.
    if (source.GetName().empty() ||
        flow.QueueSaveTask(source, MakeFileSpec(path), isShown ? nullptr : std::move(setting), options) == 0)
        return ReportFailure(GetFileFailureText() + "\n" + path);
    flow.PollTasks();
    // Tells that the task has been queued, not that its file is complete.
    return SaveResult::kOK;
}

// --- A film ---

SaveResult CFinalSave::ScanAndSave(const CString& path, bool asJpeg) {
    CCaptureFlow& flow = *m_app.GetPreviewWindow()->GetCaptureFlow();
    // A capture that is on display is processed first, and a cancel there cancels the save as
    // well.
    if (flow.GetDisplayState() == DisplayState::kCapture &&
        flow.ProcessFileNow(*m_app.GetImageData()->GetProgress(), flow.GetCurrentImageSpec()) ==
            ProcessResult::kCancelled) {
        return SaveResult::kCancelled;
    }
    if (!m_isBatch && !m_app.GetPreviewWindow()->IsOpenedTiffShown() &&
        !m_app.GetPreviewWindow()->HasScannerOfPreview())
        return SaveResult::kCancelled;
    if (!m_isBatch && !m_app.GetPreviewWindow()->IsOpenedTiffShown() && IsOtherHolderIn(flow))
        return ReportFailure(
            GetLocalizedString("Another holder is in the scanner by now. Press Preview first.", 62259));
    const std::int64_t needed = m_app.GetImageData()->GetOutputByteSize() + kHeaderBytes;
    const auto hasRoom = [needed](const CString& place, int copies) {
        return static_cast<std::uint64_t>(copies * needed) <= CApp::GetFreeDiskSpace(place);
    };
    // Until it has been turned, the picture is there twice. A nearly full stick may have room for one only,
    // or for a JPEG file.
    const bool isTurned = GetImageDescription()->GetRotation() != 0;
    // A picture of 300 MB that is to be turned needs 600 MB, one that isn't turned needs 300 MB.
    const int copies = isTurned ? 2 : 1;
    // The TIFF file behind a JPEG file may go to the temporary folder when the target's place is
    // too small for it. A TIFF file that the user asked for stays with its own folder.
    const CString workFolder = asJpeg && !hasRoom(path, copies) ? GetTemporaryFolder() : GetPathFolder(path);
    // Two copies may also be split: the 300 MB picture can be turned with 400 MB free in the work
    // folder and 300 MB in the temporary one. Failing that, the save ends before the scan.
    if (!hasRoom(workFolder, copies) && !(hasRoom(workFolder, 1) && hasRoom(GetTemporaryFolder(), 1)))
        return SaveResult::kNoDiskSpace;
    // The slide that is shown, whichever place was typed for the next one.
    CImageDescription& description = *GetImageDescription();
    // `next` gets its value when this object is made, before the line below changes the position.
    // The place that was typed is therefore back after each way out.
    const ScopeExit restore(
        [&, next = description.GetFeederPosition()] { description.SetFeederPosition(next); });
    if (!m_isBatch && flow.GetPlaceOfPreview() != 0) description.SetFeederPosition(flow.GetPlaceOfPreview());
    if (!asJpeg) return WriteTiff(path, MakeProgressTitle(path));

    // For an opened TIFF file this was asked in ConfirmCopyOfTiff, so it isn't asked twice.
    if (!m_app.GetPreviewWindow()->IsOpenedTiffShown() && !AskForQuality(GetImageCorrection()->GetMode()))
        return SaveResult::kCancelled;
    const CString tiffPath = FindFreeTiffPath(workFolder, path);
    // Stays set during the writing and the conversion, and is cleared on every way out.
    m_app.GetImageData()->SetMakesJpeg(true);
    const ScopeExit reset([this] { m_app.GetImageData()->SetMakesJpeg(false); });
    const SaveResult result = WriteTiff(tiffPath, MakeProgressTitle(path));
    if (!IsSaved(result)) return result;
    const SaveResult converted = ConvertToJpeg(tiffPath, path);
    // A good conversion hands back the result of the scan, so that Run still learns of one that
    // was saved with a remark, such as the default focus.
    return IsSaved(converted) ? result : converted;
}

SaveResult CFinalSave::WriteTiff(const CString& path, const CString& title) {
    // While the user chose a name, perhaps: the corrections are those of the former picture.
    if (!m_isBatch && m_app.GetPreviewWindow()->IsOpenedTiffWritten())
        return ReportFailure("Another program has just written this picture. It was not saved.");
    // Made before the scan, so that a file which turns up during it is noticed at the commit. In a
    // batch it may not ask.
    CNewFileUnasked file(MakeFileSpec(path), !m_isBatch);
    try {
        const ScanStatus status = WriteImage(file, title);
        if (status == ScanStatus::kNotWritten && m_isBatch) throw std::runtime_error("No TIFF directory");
        if (status == ScanStatus::kNotWritten) return ReportFailure(GetFileFailureText());
        // A scan that broke off is reported, but its own status is returned below, and not the
        // kCancelled of ReportFailure.
        if (!IsWholeScan(status) && status != ScanStatus::kCancelled)
            static_cast<void>(ReportFailure(DescribeScanError(status)));
        // The two enumerations share their numbers, so a value added to or moved in one must be
        // matched in the other.
        return static_cast<SaveResult>(status);
    } catch (const NameTaken&) {
        // A batch passes the exception on to its caller. In a single save the user has just said
        // No in the box of the commit, so no message follows.
        if (m_isBatch) throw;
        return SaveResult::kCancelled;
    } catch (...) {
        if (m_isBatch) throw;
        ReportCommandFailure(__FILE__, __LINE__);
        return SaveResult::kCancelled;
    }
}

ScanStatus CFinalSave::WriteImage(CNewFile& file, const CString& title) {
    CPreview& view = *m_app.GetPreviewWindow()->GetPreview();
    // Empty until the picture is being turned. It then holds the wait cursor to the end of the
    // function, and also tells that the status text has to be cleared.
    std::optional<CWaitCursor> rotation;
    const auto showRotation = [&] {
        rotation.emplace();
        view.ShowStatusMessage(kRotatingText);
    };
    CImageData& image = *m_app.GetImageData();
    const auto addTexts = [&](CStream& output) { return CopyTextsOfOpenedTiff(image, output); };
    const ScanStatus status = image.SaveProcessedImage(file, title, showRotation, addTexts);
    if (rotation) view.ShowStatusMessage(0);
    return status;
}

SaveResult CFinalSave::ConvertToJpeg(const CString& tiffPath, const CString& jpegPath) {
    const CWaitCursor wait;
    CCaptureFlow& flow = *m_app.GetPreviewWindow()->GetCaptureFlow();
    // The TIFF file is deleted after the JPEG file has been written. If that fails, it stays, and
    // the message names it, so that the scan isn't lost.
    if (!flow.ConvertTIFFToJPEG(MakeFileSpec(tiffPath), MakeFileSpec(jpegPath),
                                m_app.GetPreferences()->GetJpegOptions()))
        return ReportFailure("The JPEG file could not be written. The scan has been kept as\n" + tiffPath);
    DeleteFile(tiffPath);
    return SaveResult::kOK;
}
