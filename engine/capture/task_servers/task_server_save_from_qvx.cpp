// The conversions, on the worker thread.

#include "engine/capture/task_servers/task_server_save_from_qvx.h"

#include <algorithm>
#include <cmath>

#include "common/scope_exit.h"
#include "engine/capture/flow/stored_image.h"
#include "engine/colour/color_manager.h"
#include "engine/colour/conversion_profiles.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/temporary_file.h"
#include "engine/foundation/streams/unfinished_file.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/color_services.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/capture_date.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/export/export_job.h"
#include "engine/rawfiles/export/layered_document_writer.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

// Runs queued conversions of raw captures on a worker thread, into one image file or one layered
// document. RunTask finds the sources under their present names and calls Convert, which checks
// sources and destination, picks the file to write and leaves the format to SaveAs. The TIFF, JPEG
// and layered paths go through SaveFile, which develops an unprocessed capture, opens the result
// in the image data and writes picture and metadata, while DNG export bypasses the image data. The
// job's context holds what was ordered and is only read here. While one job saves, the capture of
// the next may already be developing, handed over under m_nextGuard.
CFileSpec GetFolder(CFileSpec file) {
    file.SetName("");
    return file;
}

std::string DescribeFailure(TaskResult result) {
    // WriteImage casts a ScanStatus to TaskResult without changing its number, and such numbers
    // above kCancelled pick their text from the scanner catalogue here. A new TaskResult above
    // kCancelled would therefore be looked up there too and never reach the switch.
    if (result > TaskResult::kCancelled)
        return GetCatalogueText(kMessScannerErrors, static_cast<std::int32_t>(result));
    switch (result) {
        case TaskResult::kCancelled:
            return kTaskCancelledText;
        case TaskResult::kFileNotRead:
        case TaskResult::kNotARawFile:
            return GetCatalogueText(kMessMiscErrors, kFileNotOpenedText);
        case TaskResult::kDiskMissing:
            return GetLocalizedString("The folder does not exist", 62022);
        case TaskResult::kProfileMissing:
            return GetLocalizedString("A color profile is missing or damaged", 62292);
        case TaskResult::kLayersDiffer:
            return GetCatalogueText(kMessMiscErrors, 2);
        case TaskResult::kTooManyLayers:
            return GetCatalogueText(kMessMiscErrors, 3);
        case TaskResult::kLayersTooLarge:
            return GetCatalogueText(kMessMiscErrors, 4);
        default:
            return GetLocalizedString("The file cannot be written", 62011);
    }
}

TaskResult ToTaskResult(CLayeredDocumentWriter::Result result) {
    switch (result) {
        case CLayeredDocumentWriter::kAdded:
            return TaskResult::kOK;
        case CLayeredDocumentWriter::kCancelled:
            return TaskResult::kCancelled;
        case CLayeredDocumentWriter::kOtherKindOfImage:
            return TaskResult::kLayersDiffer;
        case CLayeredDocumentWriter::kTooManyLayers:
            return TaskResult::kTooManyLayers;
        case CLayeredDocumentWriter::kTooLarge:
            return TaskResult::kLayersTooLarge;
        case CLayeredDocumentWriter::kNotReadable:
            return TaskResult::kImageNotOpened;
        default:
            return TaskResult::kFailed;
    }
}

// A layered document has the profile of its first layer.
void TakeOutputColours(CImageCorrection& layer, const CImageCorrection& first) {
    // Only the output colour settings are copied. The layer's other corrections stay its own.
    layer.SetConvert(first.GetConvert());
    layer.SetEmbedProfile(first.GetEmbedProfile());
    layer.SetRGBProfile(first.GetRGBProfile());
    layer.SetCMYKProfile(first.GetCMYKProfile());
    layer.SetGrayProfile(first.GetGrayProfile());
}

TaskResult WriteMetadata(CRawImageFile& file, CStream& output) {
    // A source that is not a known raw file has no metadata to carry over, which counts as
    // success.
    if (!file.IsKnownRawFile()) return TaskResult::kOK;
    // The directory works on the output stream itself, so the picture must already have been
    // written to it.
    CImageFileDirectory directory(&output, true);
    if (!directory.IsValid()) return TaskResult::kFailed;
    file.WriteExifDirectory(directory);
    if (file.GetIPTCHandler().GetCount() > 0) file.GetIPTCHandler().Write(directory);
    return directory.WriteFromRoot() ? TaskResult::kOK : TaskResult::kFailed;
}

}  // namespace

// A job consists of stages that each count their progress from the start. A cancel lasts for all of them.
class CTaskServerSaveFromQvx::StagedProgress : public CProgress {
public:
    explicit StagedProgress(CTaskReporter& reporter) : m_reporter(reporter) {}

    void BeginJob() { m_cancelled = false; }
    // The stage is set before Start, so that a position reported from then on is mapped into the
    // new part of the job.
    void BeginStage(Range stage) {
        m_stage = stage;
        Start(1000, nullptr);
    }
    void SetPosition(std::uint32_t position) override {
        // Maps a stage's own count onto its share of the job: in the stage 0.5 to 0.75, position
        // 250 of 1000 gives 0.5625. A position beyond the end is held at the stage's high end, and
        // a range end of zero reports its low end.
        const double fraction =
            m_rangeEnd > 0 ? std::min(1.0, static_cast<double>(position) / m_rangeEnd) : 0;
        m_reporter.SendProgress(static_cast<float>(std::lerp(m_stage.low, m_stage.high, fraction)));
    }
    // Once a cancel has been seen it is remembered until BeginJob, and the reporter is not asked
    // again. Callers can therefore ask afterwards whether a failed step was in fact a cancelled
    // one.
    bool CheckCancel() override { return m_cancelled = m_cancelled || m_reporter.IsCancelled(); }

private:
    // Must outlive this object. It is the task server itself, which owns the image data that owns
    // this progress.
    CTaskReporter& m_reporter;
    Range m_stage{0, 1};
    bool m_cancelled = false;
};

// Whether the destination lies at the top of a disk is recorded now, because Convert compares it
// with the state at the time the job runs.
CTaskContextSaveFromQvx::CTaskContextSaveFromQvx(const CFileSpec& destination, SaveOptions options)
    : CTaskContext(TaskKind::kSave),
      m_destination(destination),
      m_isAtTopOfDisk(gStreamFactory->IsAtTopOfDisk(destination)),
      m_options(std::move(options)) {
    m_destination.SetType(kTiffFileType);
    m_destination.SetCreator(kTiffFileCreator);
}

// The four lists run in parallel: entry i of each belongs to the same picture, and FindPictures,
// SaveFile and HoldPictures rely on that. Date and file index are read now, while the file is
// still the one that was meant.
void CTaskContextSaveFromQvx::AddFile(const CFileSpec& file, std::unique_ptr<CImageSetting> setting) {
    m_files.push_back(file);
    m_settings.push_back(std::move(setting));
    m_captureDates.push_back(ReadCaptureDate(file));
    m_fileIndices.push_back(gStreamFactory->GetFileIndex(file));
}

// Expects the files in the order in which they were added, since entry i is checked against date
// and index i. A picture that can't be found keeps its old name, and HoldPictures then rejects it
// in Convert.
std::vector<CFileSpec> CTaskContextSaveFromQvx::FindPictures(std::vector<CFileSpec> files) const {
    for (std::size_t i = 0; i < files.size(); ++i) {
        // The folder is listed only when the file no longer holds its capture. A file index of
        // zero can't be searched for, so that name stays.
        if (m_fileIndices[i] == 0 || HoldsCapture(files[i], m_captureDates[i])) continue;
        // Only the file's own folder is searched; a picture moved to another folder is not
        // followed.
        const std::vector<CFileSpec> present = gStreamFactory->ListFiles(GetFolder(files[i]), {}, true);
        const auto renamed = std::ranges::find(present, m_fileIndices[i], [](const CFileSpec& file) {
            return gStreamFactory->GetFileIndex(file);
        });
        // An equal file index is not enough: the capture date must match too before the new name
        // is taken.
        if (renamed != present.end() && HoldsCapture(*renamed, m_captureDates[i])) files[i] = *renamed;
    }
    return files;
}

// The image data works on m_correction and m_description through pointers. Both are declared
// before m_pImageData, so they are destroyed after it.
CTaskServerSaveFromQvx::CTaskServerSaveFromQvx(std::unique_ptr<CImageData> imageData, CCaptureFlow& flow)
    : CTaskServerRawFiles("Save from Qvx server", TaskKind::kSave, flow), m_pImageData(std::move(imageData)) {
    auto progress = std::make_unique<StagedProgress>(*this);
    // The plain pointer is taken before ownership passes to the image data, and is valid as long
    // as that lives.
    m_progress = progress.get();
    m_pImageData->SetProgress(std::move(progress));
    m_pImageData->SetCorrection(&m_correction);
    m_pImageData->SetDescription(&m_description);
    // SaveFile casts the active source to CScannerTIFF without a check, which relies on this
    // choice.
    m_pImageData->SelectImageSource(kSourceFile);
}

CTaskServerSaveFromQvx::~CTaskServerSaveFromQvx() = default;

TaskResult CTaskServerSaveFromQvx::RunTask(CTask& client) {
    // Clears a cancel remembered from the previous job; otherwise this one would end at its first
    // check.
    m_progress->BeginJob();
    // Without this, OnProgress could show this job's progress on the capture that the last job
    // developed.
    SetProcessing(std::nullopt);
    {
        const std::lock_guard guard(m_nextGuard);
        // Takes over what DevelopNextAhead began for this job during the previous one. The move
        // empties m_nextBegun, so this job can begin the next capture there.
        m_begun = std::move(m_nextBegun);
    }
    // A development that was begun ahead is dropped with the job, whether or not Develop took its
    // picture.
    const ScopeExit forget([this] { m_begun.reset(); });
    const auto& context = static_cast<const Context&>(client.GetContext());
    m_sources = context.FindPictures(std::move(m_sources));
    TaskResult result = Convert(context, client.GetId());
    // A failure may come from a file renamed while it was read. The job is tried again only when
    // at least one source turns up under a new name; with unchanged names the loop ends, so a
    // lasting failure is not repeated endlessly.
    while (result != TaskResult::kOK && !m_progress->CheckCancel()) {
        std::vector<CFileSpec> found = context.FindPictures(m_sources);
        if (std::ranges::equal(found, m_sources, &CFileSpec::IsEqual)) break;
        m_sources = std::move(found);
        result = Convert(context, client.GetId());
    }
    if (result == TaskResult::kOK) {
        // The version just written lets a later job with m_replacesSaved recognise this file as
        // the queue's own work and replace it.
        if (const auto saved = gStreamFactory->GetFileVersion(context.m_destination))
            m_saved[context.m_destination.GetFullPath()] = *saved;
        SendProgress(1);
        SendStatus("");
    } else {
        SendStatus(DescribeFailure(result).c_str());
    }
    return result;
}

bool CTaskServerSaveFromQvx::HoldPictures(const Context& context) const {
    // Also false when the number of sources differs from the number of dates.
    return std::ranges::equal(m_sources, context.m_captureDates, HoldsCapture);
}

TaskResult CTaskServerSaveFromQvx::Convert(const Context& context, std::uint32_t taskId) {
    if (m_sources.empty() || !HoldPictures(context)) return TaskResult::kFileNotRead;
    // When a destination that was at the top of a disk no longer is, the disk has gone. Nothing is
    // then written to whatever folder now has that path.
    if (context.m_isAtTopOfDisk && !gStreamFactory->IsAtTopOfDisk(context.m_destination))
        return TaskResult::kDiskMissing;
    // A file that may be replaced is written under its final name. Any other existing file ends
    // the job, and a free name takes the detour through a temporary one.
    if (MayReplace(context)) return SaveAs(context, context.m_destination);
    if (gStreamFactory->FileExists(context.m_destination)) return TaskResult::kFailed;

    // Another program may take the name during the conversion. A rename refuses to replace its file.
    CFileSpec finished = context.m_destination;
    // The temporary file stays in the destination's folder, so the rename at the end does not move
    // it to another volume. The task's number keeps jobs apart: task 7 writes .converted-7.tmp.
    // SaveAs still takes the format from the real destination.
    finished.SetName(StringPrintf(".converted-%u.tmp", taskId));
    const CUnfinishedFile unfinished(finished);
    const TaskResult result = SaveAs(context, finished);
    if (result != TaskResult::kOK || gStreamFactory->RenameFile(finished, context.m_destination))
        return result;
    // Reached only when the conversion succeeded but the rename did not, because the name was
    // taken meanwhile or for another reason.
    gStreamFactory->RemoveFile(finished);
    return TaskResult::kFailed;
}

// The versions are compared, not just the names. As a file is present by then, an empty m_replaced
// can't match it. What an earlier job saved counts only if the file has not changed since.
bool CTaskServerSaveFromQvx::MayReplace(const Context& context) const {
    const std::optional<FileVersion> present = gStreamFactory->GetFileVersion(context.m_destination);
    if (!present) return false;
    const auto saved = m_saved.find(context.m_destination.GetFullPath());
    return present == context.m_replaced ||
           (context.m_replacesSaved && saved != m_saved.end() && saved->second == *present);
}

TaskResult CTaskServerSaveFromQvx::SaveAs(const Context& context, const CFileSpec& target) {
    const std::string extension = GetExtension(context.m_destination.GetName());
    const bool isJpeg =
        LowerCase(extension) == "jpg" || LowerCase(context.m_destination.GetName()).ends_with(".jpeg");
    // Set for each job, since the image data is kept from one to the next. Several sources make a
    // layered document even under a JPEG name.
    m_pImageData->SetMakesJpeg(isJpeg && m_sources.size() == 1);
    if (m_sources.size() > 1) return SaveLayers(context, target);
    if (extension == "dng") return SaveDNG(context, target);
    return isJpeg ? SaveJPEG(context, target) : SaveTIFF(context, target);
}

TaskResult CTaskServerSaveFromQvx::SaveTIFF(const Context& context, const CFileSpec& target) {
    const std::unique_ptr<CNewFile> output = gStreamFactory->MakeNewFile(target);
    const TaskResult result = SaveFile(context, 0, output->GetStream(), target, {0, 1});
    if (result != TaskResult::kOK) return result;
    // The sources are checked again after reading, because a file may have been exchanged under
    // its name meanwhile. Commit comes last, so each failure returns before it.
    if (!HoldPictures(context)) return TaskResult::kFileNotRead;
    output->Commit();
    return result;
}

TaskResult CTaskServerSaveFromQvx::SaveJPEG(const Context& context, const CFileSpec& target) {
    std::unique_ptr<CStream> tiff;
    // Starting with kDiskFull lets the first pass through the check in the loop. The second place,
    // an empty specification, is tried only if the first ran out of room; another failure or a
    // success ends the loop.
    TaskResult result = TaskResult::kDiskFull;
    // A nearly full stick may have room for the JPEG file only.
    for (const CFileSpec& place : {target, CFileSpec()}) {
        if (result != TaskResult::kDiskFull) break;
        tiff = gStreamFactory->OpenFileStream(GetTemporaryBeside(place));
        result = SaveFile(context, 0, *tiff, place, {0, 1});
    }
    if (result != TaskResult::kOK) return result;
    if (!HoldPictures(context)) return TaskResult::kFileNotRead;
    SendStatus("JPEG Conversion");
    // The JPEG file is made from the temporary TIFF, so the stream must stay open until this call
    // has returned.
    return m_flow.ConvertTIFFToJPEG(tiff->GetFileSpec(), target, context.m_options.jpegOptions)
               ? TaskResult::kOK
               : TaskResult::kFailed;
}

TaskResult CTaskServerSaveFromQvx::SaveDNG(const Context& context, const CFileSpec& target) {
    SendStatus("DNG export");
    CRawImageFile file(m_sources.front());
    if (!file.IsKnownRawFile()) return TaskResult::kNotARawFile;
    const CImageSetting* setting = context.m_settings.front().get();
    if (!setting) return TaskResult::kFileNotRead;
    m_progress->BeginStage({0, 1});
    if (file.ExportDNG(target, *setting->GetDescription(), *setting->GetCorrection(), m_progress) ==
        RawFileStatus::kOK)
        return TaskResult::kOK;
    // The export's status does not tell a cancel from a failure here, so the remembered cancel
    // decides.
    return m_progress->CheckCancel() ? TaskResult::kCancelled : TaskResult::kFailed;
}

TaskResult CTaskServerSaveFromQvx::SaveLayers(const Context& context, const CFileSpec& target) {
    const CProfileHold profiles(m_pImageData->GetColorManager());
    const std::unique_ptr<CNewFile> output = gStreamFactory->MakeNewFile(target);
    CLayeredDocumentWriter writer(&output->GetStream(), m_sources, m_progress, m_correction, m_description,
                                  m_pImageData->GetColorManager());
    // Each layer gets an equal share of the progress, half for making it and half for adding it.
    // Of four layers, the second runs from 0.25 to 0.375 in SaveFile and from 0.375 to 0.5 in
    // AddLayer.
    const double count = static_cast<double>(m_sources.size());
    for (std::size_t i = 0; i < m_sources.size(); ++i) {
        // The stream belongs to one pass of the loop, so each layer's temporary file is let go
        // before the next is opened.
        const std::unique_ptr<CStream> layer = gStreamFactory->OpenFileStream(GetTemporaryBeside(target));
        const TaskResult result = SaveFile(context, i, *layer, target, {i / count, (i + 0.5) / count});
        if (result != TaskResult::kOK) return result;
        // SaveFile leaves the stream wherever it stopped writing, and the writer has to read the
        // layer from its beginning.
        layer->Seek(0);
        m_progress->BeginStage({(i + 0.5) / count, (i + 1) / count});
        const TaskResult added = ToTaskResult(writer.AddLayer(*layer));
        if (added != TaskResult::kOK) return added;
    }
    if (!HoldPictures(context)) return TaskResult::kFileNotRead;
    output->Commit();
    return TaskResult::kOK;
}

// The range is the part of the job's progress that this picture may use. The sources are not
// checked again here; callers do that before they commit or convert the output.
TaskResult CTaskServerSaveFromQvx::SaveFile(const Context& context, std::size_t index, CStream& output,
                                            const CFileSpec& location, Range range) {
    CRawImageFile file(m_sources[index]);
    const CImageSetting* setting = context.m_settings[index].get();
    if (!setting) return TaskResult::kFileNotRead;
    const bool wholeImage = m_sources.size() > 1;
    // A copy, because TakeOutputColours changes it while the context's setting must stay as
    // ordered.
    CImageSetting used = *setting;
    // The first setting can be used unchecked: layers are made from index 0 on, and a null one
    // there has already ended the job.
    if (wholeImage) TakeOutputColours(*used.GetCorrection(), *context.m_settings.front()->GetCorrection());
    // Must come before Develop and the crop check below, which read m_description.
    m_pImageData->CopySettingsFrom(used);

    std::unique_ptr<CStream> developed;
    if (file.IsUnprocessedCapture()) {
        // Development takes two thirds of the range and saving the rest: 0 to 1 splits at about
        // 0.667. A capture that is already processed leaves the whole range to saving.
        const Range processing{range.low, std::lerp(range.low, range.high, 2.0 / 3)};
        range.low = processing.high;
        SetProcessing(Processing{file.GetFileSpec(), processing});
        m_progress->BeginStage(processing);
        // A file that can't take the picture doesn't keep the user from saving it.
        const bool isInFile = context.m_processInPlace &&
                              !gStreamFactory->IsMarkedReadOnly(file.GetFileSpec()) &&
                              ProcessCapture(file, {}, nullptr, *m_progress);
        // A cancelled run in place gives false as well, and would otherwise go on to develop the
        // capture a second time.
        if (m_progress->CheckCancel()) return TaskResult::kCancelled;
        if (!isInFile) {
            developed = Develop(file, !wholeImage);
            if (!developed)
                return m_progress->CheckCancel() ? TaskResult::kCancelled : TaskResult::kFileNotRead;
        }
    }
    if (m_progress->CheckCancel()) return TaskResult::kCancelled;

    auto& scanner = static_cast<CScannerTIFF&>(*m_pImageData->GetActiveSource());
    // No job leaves its file open.
    const ScopeExit release([&scanner] { scanner.ReleaseImage(); });
    // The developed picture is opened if there is one. Otherwise the file holds a processed image,
    // either from before or from the step above.
    if (!(developed ? scanner.OpenStream(developed) : scanner.OpenFile(file.GetFileSpec())))
        return TaskResult::kImageNotOpened;
    // By now this job's own development is over and only saving remains. A layered job skips this,
    // as its further layers may still need developing.
    if (!wholeImage) DevelopNextAhead();
    DescribeSource(scanner, file.ReadSourceInfo());

    SendStatus("Saving...");
    m_progress->BeginStage(range);
    if (wholeImage || !m_description.HasCrop()) m_pImageData->ResetCropToFullImage();
    // Asked before the first byte is written. For a JPEG file, kDiskFull makes SaveJPEG try its
    // second place.
    if (!HasRoom(location)) return TaskResult::kDiskFull;
    const TaskResult result = WriteImage(output, location);
    if (result != TaskResult::kOK) return result;
    // The profiles are checked after the picture is written, so that one which vanished during the
    // conversion is noticed too.
    return HasProfiles(context) ? WriteMetadata(file, output) : TaskResult::kProfileMissing;
}

bool CTaskServerSaveFromQvx::HasProfiles(const Context& context) const {
    auto* const colors = dynamic_cast<CColorManager*>(m_pImageData->GetColorManager());
    // m_profiles holds only those present when the job was prepared. Without a colour manager of
    // this type there is nothing to check.
    return !colors || std::ranges::none_of(context.m_profiles, [colors](const std::string& name) {
        return IsProfileMissing(name, *colors);
    });
}

// The crop is moved only in m_description, and SaveFile copies the settings afresh for each
// picture. A crop of 3000 by 2000 at 200, 100 becomes the same size at 0, 0, because the developed
// picture holds nothing outside it.
std::unique_ptr<CStream> CTaskServerSaveFromQvx::Develop(CRawImageFile& file, bool mayCrop) {
    const RegionToDevelop region(file, mayCrop ? m_description : CImageDescription());
    std::unique_ptr<CDevelopedCapture> picture;
    // Compared by file, because the queue may have changed since the development was begun.
    if (m_begun && m_begun->GetFile().IsEqual(file.GetFileSpec())) {
        SendStatus("Processing...");
        picture = m_begun->Take(file, region, *m_progress);
        if (m_progress->CheckCancel()) return nullptr;
    }
    // Either nothing was begun for this file or it gave no picture, so the capture is developed
    // here and now.
    if (!picture) {
        picture = CDevelopedCapture::Create(region.pixels.Width(), region.pixels.Height());
        if (!picture || !ProcessCapture(file, picture->GetPixels(), &region.pixels, *m_progress))
            return nullptr;
    }
    // The picture begins where the crop does.
    if (region.isCrop)
        m_description.SetCrop(0, 0, m_description.GetCropWidth(), m_description.GetCropHeight());
    return picture;
}

void CTaskServerSaveFromQvx::DevelopNextAhead() {
    const auto develop = [this](CRawImageFile& file, const CXRect& region,
                                CProgress& progress) -> std::unique_ptr<CDevelopedCapture> {
        // Whoever else develops something comes first.
        CXMutex& onlyOne = GetManager().GetLock(TaskLock::kCapture);
        // No picture is made ahead without a camera, or when the lock is not to be had at once.
        // The next job then develops its capture itself.
        if (!m_flow.GetCamera() || !onlyOne.Lock(false)) return nullptr;
        const ScopeExit unlock([&] { onlyOne.Unlock(); });
        auto picture = CDevelopedCapture::Create(region.Width(), region.Height());
        return picture && Render(file, picture->GetPixels(), &region, progress) ? std::move(picture)
                                                                                : nullptr;
    };
    // CheckTask and ReleaseTask use the same two members on the main thread.
    const std::lock_guard guard(m_nextGuard);
    if (!m_next) return;
    m_nextBegun = std::make_unique<CDevelopmentAhead>(m_next->file, m_next->description,
                                                      GetManager().GetLock(TaskLock::kRawFile), develop);
    // Clearing it makes a repeated call harmless: when RunTask or SaveJPEG goes through SaveFile
    // again, the next capture is not begun twice.
    m_next.reset();
}

bool CTaskServerSaveFromQvx::HasRoom(const CFileSpec& location) {
    // Until it has been turned, the picture is there twice.
    return HasRoomForPicture(location, static_cast<double>(m_pImageData->GetOutputByteSize()),
                             m_description.GetRotation() != 0);
}

TaskResult CTaskServerSaveFromQvx::WriteImage(CStream& output, const CFileSpec& location) {
    const ScanStatus status =
        m_pImageData->SaveProcessedImage(output, location, "", [this] { SendStatus("Rotation"); });
    // Other codes keep their number through the cast, so that DescribeFailure can find their text.
    if (IsWholeScan(status)) return TaskResult::kOK;
    return status == ScanStatus::kNotWritten ? TaskResult::kFailed : static_cast<TaskResult>(status);
}

void CTaskServerSaveFromQvx::SetProcessing(std::optional<Processing> processing) {
    // OnProgress copies the value on the main thread under the same lock.
    const std::lock_guard lock(m_processingGuard);
    m_processing = std::move(processing);
}
