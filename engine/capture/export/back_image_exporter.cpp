/*
 * Exports the images of a camera back as raw files, in one of two ways: item data is corrected
 * while it arrives, and the edition model's TIFF files keep their samples unchanged. Both ways
 * pull blocks from a Source into a CCaptureOutput, which Finish alone commits, so an early return
 * on a failure or a cancel leaves it uncommitted. The exports run inside Guard, which takes the
 * camera and its planes and pauses the header scan before the work talks to the back. The
 * calibration in the camera's raw processor is shared state, which ExportShot loads for an image
 * and loads again where the image has changed it.
 */
#include "engine/capture/export/back_image_exporter.h"

#include <exception>

#include "common/scope_exit.h"
#include "engine/backstorage/correction/binned_preview.h"
#include "engine/backstorage/correction/calibration_set.h"
#include "engine/backstorage/correction/raw_corrector.h"
#include "engine/camera/camera.h"
#include "engine/camera/capture/exposure_watch.h"
#include "engine/camera/capture_records.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/files/capture_output.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/camera/storage/item_file.h"
#include "engine/capture/export/header_scan.h"
#include "engine/colour/raw_correction/sensor_color_corrections.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/calibrating/calibration_tables.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

// Moves a progress into parts of its range, and gives it the range back at the end. It may be null.
class CProgressParts {
public:
    // The range is noted once, here, so these objects can be nested: an inner one divides the part
    // that an outer one has chosen.
    explicit CProgressParts(CProgress* progress)
        : m_progress(progress),
          m_low(progress ? progress->GetSubRangeLow() : 0),
          m_high(progress ? progress->GetSubRangeHigh() : 1) {}
    ~CProgressParts() { Choose(0, 1); }
    CProgressParts(const CProgressParts&) = delete;
    CProgressParts& operator=(const CProgressParts&) = delete;

    // The parts count from the range noted at construction, not from the part chosen last. In a
    // range of 0.2 to 0.6, Choose(0.5, 1) gives 0.4 to 0.6.
    void Choose(double from, double to) const {
        SetProgressPart(m_progress, m_low + from * (m_high - m_low), m_low + to * (m_high - m_low));
    }

private:
    CProgress* m_progress;
    double m_low;
    double m_high;
};

StoredImageId GetId(const CY58_ImageData& image) {
    return {static_cast<std::uint32_t>(image.serial), image.imageNumber};
}

// A cancel stays apart from the failures, which all become kFailed, a time-out among them.
ExportResult ToExportResult(BackResult result) {
    if (result == BackResult::kOK) return ExportResult::kOK;
    return result == BackResult::kCancelled ? ExportResult::kCancelled : ExportResult::kFailed;
}

// The view shares the memory of the block, so a change through it changes the block itself. An odd
// last byte is left out: 7 bytes give 3 samples.
std::span<std::uint16_t> AsSamples(std::span<std::uint8_t> bytes) {
    return {reinterpret_cast<std::uint16_t*>(bytes.data()), bytes.size() / 2};
}

// The transfer fills 0.1 to 0.6 of the progress, so 50 of 200 bytes stand at 0.225. False means a
// cancel, and the sinks hand it back to their source.
bool ReportTransfer(CProgress* progress, std::uint64_t done, std::uint64_t total) {
    return ReportFraction(progress, 0.1 + 0.5 * double(done) / double(total));
}

// This is the last place where a cancel counts. After Commit the file is written, so the answer to
// the final report is ignored.
ExportResult Finish(CCaptureOutput& output, CProgress* progress) {
    if (!ReportFraction(progress, 0.95)) return ExportResult::kCancelled;
    output.Commit();
    ReportFraction(progress, 1);
    return ExportResult::kOK;
}

// The file is opened anew at each call and closed at its end, so a source made from this can be
// run again from the start.
BackResult StreamItemFile(const CFileSpec& spec, std::uint64_t byteCount, const BlockSink& sink) {
    std::optional<CItemFile> file = CItemFile::Open(spec);
    return file ? file->StreamData(byteCount, sink) : BackResult::kFailed;
}

}  // namespace

// A camera set to a variant below kSensor16M is raised to it at once, which needs the lease on the
// planes already here. Otherwise Guard takes the lease at the first export.
CBackImageExporter::CBackImageExporter(CCamera* camera) : m_camera(camera) {
    if (camera && camera->GetSensorVariant() < kSensor16M)
        camera->SetSensorVariant(m_planes.emplace(*camera), kSensor16M, true);
}

// The scan goes first, while the camera is still marked as busy, because its reads use the same
// back. The busy mark is removed only if this object has set it.
CBackImageExporter::~CBackImageExporter() {
    m_scan.reset();
    if (m_hasMadeBusy) m_camera->SetBusy(false);
}

bool CBackImageExporter::TakeCamera() {
    if (!m_camera || m_camera->IsLiveVideoOn()) return false;
    // A camera that is busy already is left as it is. That keeps the mark of another owner out of
    // the destructor's hands, and keeps m_hasMadeBusy true when this runs a second time.
    if (!m_camera->IsBusy()) m_hasMadeBusy = m_camera->SetBusy(true);
    return true;
}

// The order matters: the camera is taken before its planes, and a header read still under way is
// finished before the work sends commands of its own. Without a camera the work runs directly. An
// exception from any step ends here as kFailed, so callers need to check only the result.
ExportResult CBackImageExporter::Guard(const std::function<ExportResult()>& work) try {
    if (m_camera && !TakeCamera()) return ExportResult::kFailed;
    if (m_camera && !m_planes) m_planes.emplace(*m_camera);
    if (m_scan) m_scan->Pause();
    return work();
} catch (const std::exception& error) {
    DebugLog(kDebugLogAlways, "An image could not be exported: %s", error.what());
    return ExportResult::kFailed;
}

ExportResult CBackImageExporter::ExportImage(CRawImageFile& file, const CY58_ImageData& image,
                                             CProgress* progress) {
    return Guard([&] {
        if (image.errorCode != 0) return ExportResult::kFailed;
        if (!m_camera) return ExportOffline(file, image, progress);
        // The edition back stores finished files, so there is nothing to correct. ExportStoredFile
        // enters Guard again for each attempt, which is harmless since the camera and the planes
        // are then held already.
        if (image.kind == BackImageKind::kSingleShot && image.model == image.kEditionModel)
            return ExportStoredFile(file, image, progress);
        // The comparison at the end counts as 1 or 0, so a kind that is neither a series nor a
        // single shot gives no shots, and fails.
        const std::int32_t shots =
            image.kind == BackImageKind::kSixteenShots ? 16 : image.kind == BackImageKind::kSingleShot;
        ExportResult result = shots > 0 ? ExportResult::kOK : ExportResult::kFailed;
        CY58_ImageData shot = image;
        // A series whose first number is 40 exports 40 to 55, and ends at the first result other
        // than kOK. From the second shot on the record is only a copy with raised numbers, so
        // ExportShot must refresh it from that shot's own header. The first shot needs this only
        // if its geometry was converted.
        for (std::int32_t i = 0; i < shots && result == ExportResult::kOK;
             ++i, ++shot.imageNumber, ++shot.shotIndex)
            result =
                ExportShot(file, shot, i > 0 || image.imageCorrection & image.kGeometryConverted, progress);
        return result;
    });
}

// The record is taken by value, because the refresh and the corrector both change it, while
// ExportImage goes on counting from its own copy.
ExportResult CBackImageExporter::ExportShot(CRawImageFile& file, CY58_ImageData image, bool refresh,
                                            CProgress* progress) {
    CCameraBackProtocol& back = *m_camera->GetProtocol();
    const CY58_ImageDirectory* directory = back.GetImageDirectory();
    const StoredImageId id = GetId(image);
    // The entry is looked up by serial and image number and not by a list index, so an image that
    // the directory doesn't hold fails here, before any transfer.
    const std::optional<CY58_ImageEntry> entry =
        directory ? directory->GetImageEntry(directory->FindImage(id)) : std::nullopt;
    if (!entry) return ExportResult::kFailed;
    const bool isLocal = directory->HasFileSpec();
    // Only a back can be asked for the header again. For a local copy the record is used as it
    // came.
    if (refresh && !isLocal && !image.Unpack(ReadHeaderSlot(back, entry->headerLocation), true))
        return ExportResult::kFailed;
    if (image.errorCode != 0) return ExportResult::kFailed;
    image.kind = BackImageKind::kSingleShot;

    const CProgressParts parts(progress);
    // The planes of another sensor go here, and their calibration with them.
    if (!m_camera->SetSensorVariant(*m_planes, image.sensorKind, true)) return ExportResult::kFailed;
    // Fetching the calibration takes the first 0.7 of the range, and the export is squeezed into
    // the rest. If it is loaded already, the export has the whole range.
    if (!m_camera->IsCalibrationLoadedFor(image.serial)) {
        if (const ExportResult result = PrepareCalibration(image, progress); result != ExportResult::kOK)
            return result;
        parts.Choose(0.7, 1);
    }
    // An image taken before the current custom white must not be corrected with it, so the
    // calibration is loaded with the last argument false for this image alone.
    const bool isBeforeWhite = IsBeforeCustomWhite(image);
    if (isBeforeWhite) m_camera->LoadCalibrationFiles(image.serial, nullptr, false);
    // This runs on every way out, exceptions included, so the next image finds the usual
    // calibration again.
    const ScopeExit restoreWhite([&] {
        if (isBeforeWhite) m_camera->LoadCalibrationFiles(image.serial, nullptr);
    });
    CY58RawCorrector corrector(false, false);
    // The raw processor is handed over after the loads above, so that the corrector works with the
    // calibration meant for this image.
    corrector.SetCalibration(*m_camera->GetRawProcessor());
    // The source refers to locals of this method and must not outlive it. The back has to be told
    // which item is meant before its data can be streamed.
    const Source source = [&](std::uint64_t byteCount, const BlockSink& sink) {
        if (isLocal) return StreamItemFile(entry->localFile, byteCount, sink);
        const BackResult selected = back.WriteDataSelection(id.image, id.serial);
        return selected == BackResult::kOK ? StreamItem(back, {.byteCount = byteCount}, sink)
                                           : BackResult::kFailed;
    };
    const ExportResult result = WriteCorrected(file, image, corrector, source, progress);
    // The columns that this image has marked as defects may be fine in the next one.
    if (corrector.GetColumnStatus() == CY58RawCorrector::ColumnStatus::kMarkedAsDefects)
        m_camera->LoadCalibrationFiles(image.serial, nullptr);
    return result == ExportResult::kOK ? FollowUpColumns(image.serial) : result;
}

// The comparison is strict: an image with the very date of the white counts as taken with it.
bool CBackImageExporter::IsBeforeCustomWhite(const CY58_ImageData& image) const {
    return image.GetDateTime().IsLess(m_camera->GetDateOfCustomWhite(image.serial));
}

ExportResult CBackImageExporter::PrepareCalibration(const CY58_ImageData& image, CProgress* progress) {
    const CProgressParts parts(progress);
    parts.Choose(0, 0.35);
    // The run belongs to the caller, and has its title.
    bool isTextShown = true;
    const CaptureResult copied = m_camera->CopyCalibrationFilesFromBack(image.serial, progress, isTextShown);
    // The cancel is checked before the result of the copy, as an interrupted copy would otherwise
    // be reported as a missing calibration.
    if (IsCancelled(progress)) return ExportResult::kCancelled;
    if (copied == CaptureResult::kNoDiskSpace) return ExportResult::kNoDiskSpace;
    if (copied != CaptureResult::kOK) return ExportResult::kNoCalibration;
    parts.Choose(0.35, 0.7);
    m_camera->LoadCalibrationFiles(image.serial, progress);
    return IsCancelled(progress) ? ExportResult::kCancelled : ExportResult::kOK;
}

ExportResult CBackImageExporter::FollowUpColumns(std::int32_t serial) {
    const CColumnCorrection& columns = m_camera->GetRawProcessor()->GetColumnCorrection();
    // The dark frame is applied only when there are new columns, and the result is kNewBadColumn
    // only when that fails. Saving comes afterwards, so that it includes what the dark frame has
    // changed.
    const bool isUnexamined = columns.HasNewColumns() && !m_camera->ApplyBackDarkFrame(serial, false);
    m_camera->SaveColumnCorrection(serial, false);
    return isUnexamined ? ExportResult::kNewBadColumn : ExportResult::kOK;
}

// Calibration files and item files come from the same folder, and no camera state is touched. The
// calibration is passed by pointer, so it must stay declared before the corrector that uses it.
ExportResult CBackImageExporter::ExportOffline(CRawImageFile& file, CY58_ImageData image,
                                               CProgress* progress) {
    CY58Calibration calibration(image.sensorKind, image.model == image.kShortSensorModel);
    calibration.SetFolder(m_offlineFolder);
    calibration.SetSerialNumber(image.serial);
    CY58RawCorrector corrector(false, false);
    corrector.SetCalibration(&calibration);
    corrector.SetDiffusionParameters(calibration.GetDiffusionParameters());
    image.kind = BackImageKind::kSingleShot;
    const CFileSpec item = MakeItemFileSpec(m_offlineFolder, GetId(image));
    return WriteCorrected(file, image, corrector, std::bind_front(StreamItemFile, item), progress);
}

ExportResult CBackImageExporter::WriteCorrected(CRawImageFile& file, CY58_ImageData& image,
                                                CY58RawCorrector& corrector, const Source& source,
                                                CProgress* progress) {
    // The readout is larger than the image that the record describes from here on.
    const std::uint64_t byteCount = 2 * image.GetSampleCount();
    if (byteCount > ItemFileHeader::kLargestData || !corrector.ConfigureForImage(image))
        return ExportResult::kFailed;
    if (!ReportFraction(progress, 0.05)) return ExportResult::kCancelled;
    const std::unique_ptr<CRawColorCorrection> correction = CreateColorCorrection(image);
    const PreviewLayout layout = PreviewLayout::Of(image);
    CCaptureOutput output(file, DescribeSource(image, correction.get()), layout.width, layout.height);

    // The memory is not cleared, so samples may be passed on only once the corrector has finished
    // their rows.
    const auto memory = std::make_unique_for_overwrite<std::uint16_t[]>(image.GetSampleCount());
    const std::span samples(memory.get(), image.GetSampleCount());
    CBitMap32Buffer saturated(image.crop.Width(), image.crop.Height());
    corrector.AttachImageBuffer(samples);
    corrector.SetSaturationMap(&saturated);
    // The preview is written straight into the memory of the output, which therefore has to exist
    // before the corrector is set up.
    corrector.SetBinnedPreview(layout.binSize, image.GetGains().GetValues(), output.GetPreviewSamples());

    std::uint64_t received = 0;
    std::size_t written = 0;
    const BackResult result = source(byteCount, [&](std::span<std::uint8_t> bytes) {
        // ProcessChunk gives the finished rows counted from the top, not the new ones. With a
        // width of 4000, answers of 10 and then 16 rows append 40,000 and then 24,000 samples. A
        // block that finishes no row appends nothing.
        const std::size_t finished = std::size_t(corrector.ProcessChunk(AsSamples(bytes))) * image.width;
        output.AppendSamples(samples.subspan(written, finished - written));
        written = finished;
        return ReportTransfer(progress, received += bytes.size(), byteCount);
    });
    if (result != BackResult::kOK) return ToExportResult(result);
    // The map is complete only after the last block, so it can't be written along with the
    // samples.
    output.WriteSaturationMap(saturated);
    if (m_camera) {
        output.WritePictures(correction.get());
        // An image older than the custom white gets an empty date, which matches the calibration
        // that ExportShot has loaded for it.
        const CDateTime white =
            IsBeforeCustomWhite(image) ? CDateTime() : m_camera->GetDateOfCustomWhite(image.serial);
        if (file.WriteCustomWhite(white) != RawFileStatus::kOK) return ExportResult::kFailed;
    }
    return Finish(output, progress);
}

// A shot during the transfer spoils it, so the file is read again, up to three times in all. Such
// shots are lost, and the user is told once at the end, however many there were.
ExportResult CBackImageExporter::ExportStoredFile(CRawImageFile& file, const CY58_ImageData& image,
                                                  CProgress* progress) {
    CCameraBackProtocol& back = *m_camera->GetProtocol();
    CY58_ImageDirectory* directory = back.GetImageDirectory();
    const std::optional<std::uint32_t> place =
        directory ? directory->LocateFile(directory->FindImage(GetId(image), image.name)) : std::nullopt;
    if (!place) return ExportResult::kFailed;
    ExposureWatch watch(back);
    bool isDisturbed = false;
    bool hasMissedShot = false;
    const Source source = [&](std::uint64_t byteCount, const BlockSink& sink) {
        // The file is read over it.
        hasMissedShot |= back.GetEvents().remoteExposure;
        back.ForgetRemoteShot();
        const BackResult result = StreamItem(back, {.byteCount = byteCount, .fileIndex = *place}, sink);
        isDisturbed = watch.HasSeenShot();
        if (isDisturbed) back.ForgetRemoteShot();
        // A disturbed transfer counts as failed even if it ran to its end, so its output is never
        // committed.
        return isDisturbed ? BackResult::kFailed : result;
    };
    constexpr int mostAttempts = 3;
    ExportResult result = ExportResult::kFailed;
    for (int attempt = 0; attempt < mostAttempts; ++attempt) {
        // Each attempt builds a new output. Guard inside the loop turns an exception into a
        // result, so the loop and the notice below still run.
        result = Guard([&] { return WriteUnchanged(file, image, source, progress); });
        // Only a disturbance is worth another attempt. Success, a cancel or any other failure ends
        // the loop.
        if (!isDisturbed) break;
        hasMissedShot = true;
    }
    if (hasMissedShot) ShowCameraNotice(CameraNotice::kMissedShot);
    return result;
}

ExportResult CBackImageExporter::ConvertRawFile(const CFileSpec& source, const CY58_ImageData& image,
                                                CRawImageFile& file, CProgress* progress) {
    return Guard([&] {
        CFileSpec spec = source;
        spec.SetReadOnly(true);
        if (!m_camera || image.errorCode != 0 || image.kind != BackImageKind::kSingleShot ||
            !gStreamFactory->FileExists(spec))
            return ExportResult::kFailed;
        const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(spec);
        // The stream is bound by reference and is read from where it stands, so this source serves
        // for one run only.
        return WriteUnchanged(file, image, std::bind_front(StreamBytes, std::ref(*stream)), progress);
    });
}

// The source gives a TIFF file from its first byte on.
ExportResult CBackImageExporter::WriteUnchanged(CRawImageFile& file, const CY58_ImageData& image,
                                                const Source& source, CProgress* progress) {
    if (!ReportFraction(progress, 0.05)) return ExportResult::kCancelled;
    const std::unique_ptr<CRawColorCorrection> correction = CreateColorCorrection(image);
    const PreviewLayout layout = PreviewLayout::Of(image);
    CCaptureOutput output(file, DescribeSource(image, correction.get()), layout.width, layout.height);
    CY58BinnedPreview preview(image.width, 1, image.height,
                              output.GetPreview().Unrotated(image.GetQuarterTurn()), layout.binSize);

    // An odd offset is rounded down, 1001 to 1000, so that the samples begin on a whole 16-bit
    // word of the file.
    const std::uint64_t first = image.dataOffset & ~1u;
    const std::uint64_t end = first + 2 * image.GetSampleCount();
    std::uint64_t position = 0;
    bool isBigEndian = false;
    const BackResult result = source(end, [&](std::span<std::uint8_t> bytes) {
        // A TIFF file starts with MM if it is big-endian and with II if not. Only the first block
        // can tell.
        if (position == 0) isBigEndian = bytes[0] == 'M';
        // This skips what lies before the samples. With first at 1000 and blocks of 512 bytes, the
        // first block is skipped whole, the second loses 488 bytes and gives 12 samples, and later
        // ones lose nothing. The inner min keeps the unsigned difference from wrapping once
        // position has passed first.
        const auto samples = AsSamples(
            bytes.subspan(std::min<std::uint64_t>(first - std::min(position, first), bytes.size())));
        // The swap works in place and comes before both uses, so the preview and the file get the
        // same values.
        if (isBigEndian) ByteSwapInt16Array(samples);
        preview.Add(samples);
        output.AppendSamples(samples);
        // The position moves last, because the byte order test and the skip above need the start
        // of the block.
        return ReportTransfer(progress, position += bytes.size(), end);
    });
    if (result != BackResult::kOK) return ToExportResult(result);
    output.WritePictures(correction.get());
    return Finish(output, progress);
}

CSourceInfo CBackImageExporter::DescribeSource(const CY58_ImageData& image,
                                               const CRawColorCorrection* correction) const {
    CRawCaptureInfo record;
    FillFromCamera(record, image, m_camera ? m_camera->GetProtocol() : nullptr, correction);
    // The edition model's samples are not corrected here, so the camera's calibration says nothing
    // about them and must not set the flag.
    const CRawProcessor* processor =
        m_camera && image.model != image.kEditionModel ? m_camera->GetRawProcessor() : nullptr;
    if (processor && processor->GetCalibrationKind() >= 2) record.m_nFlags |= kProcessingNoCrosstalkEstimate;
    CSourceInfo info;
    if (m_camera) info.SetSoftware(m_camera->GetSoftwareVersion());
    info.SetSourceKind(RawSourceKind::kCameraCapture);
    info.SetDateTime(image.GetDateTime());
    info.SetCaptureInfo(record);
    return info;
}

std::unique_ptr<CRawColorCorrection> CBackImageExporter::CreateColorCorrection(const CY58_ImageData& image) {
    const std::int32_t kind = image.sensorKind;
    // These sensors share one correction. The leading colons call the free function; without them
    // the name would mean this method.
    if (kind == kSensor22M || (kind >= kSensorFirst && kind <= kSensor16M))
        return ::CreateColorCorrection(kSensor16M, CRawColorCorrection::kDefaultTemperature);
    if (kind != kSensorEdition) return nullptr;
    const CCameraPreferences& preferences = GetCameraPreferences();
    // The tone table is built from the preferences as they are at this call, so a later change
    // shows only in corrections created after it.
    auto correction = std::make_unique<CMarloColorCorrection>(CColorMatrix(), image.GetGains(), 2.0);
    correction->BuildToneTable(preferences.m_fGammaLow, preferences.m_fGammaHigh, preferences.m_fGammaGamma);
    return correction;
}
