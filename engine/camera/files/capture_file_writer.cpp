/*
 * Stores what a camera's raw processor holds in a raw capture file. SaveProcessedCapture makes a
 * preview if there is none and hands it to SaveImageToRawFile, which chooses between writing all
 * records and samples and updating only the gains, and then copies the main image. A caller with a
 * large image can leave out that copy, call CopyImageChunkToRawFile until it returns true, and
 * finish with StoreCaptureFlags, which saves the changes. The helpers report failure by throwing,
 * and SaveProcessedCapture turns those exceptions into result codes.
 */
#include "engine/camera/files/capture_file_writer.h"

#include <algorithm>
#include <stdexcept>

#include "engine/camera/camera.h"
#include "engine/camera/capture_records.h"
#include "engine/camera/files/sample_writing.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/progress_range.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

void Require(bool succeeded) {
    if (!succeeded) throw std::runtime_error("The capture could not be written into its file.");
}

void Require(RawFileStatus status) {
    Require(status == RawFileStatus::kOK);
}

// Reads the whole source info, lets `change` edit its capture record, and writes everything back.
// A file without such a record stays as it is, and that is no error.
template <class Change>
void ChangeCaptureRecord(CRawImageFile& file, Change change) {
    std::optional<CSourceInfo> info = file.ReadSourceInfo();
    if (!info || !info->GetCaptureInfo()) return;
    change(*info->GetCaptureInfo());
    Require(file.WriteSourceInfo(*info));
}

void StoreProcessingGains(CRawImageFile& file, const CRawProcessor& processor) {
    ChangeCaptureRecord(file, [&](CRawCaptureInfo& record) {
        // The flag goes together with the new gains: a main image developed with other gains no
        // longer counts as the finished one.
        record.m_nFlags &= ~kProcessingDone;
        std::ranges::copy(processor.GetPreviewGains(), record.m_BufferInfo.m_fLevel.begin());
    });
}

void WriteThumbnail(CRawImageFile& file, const CaptureImage& image) {
    const CaptureThumbnail thumbnail = MakeThumbnail(image);
    Require(file.WriteThumbnail(thumbnail.width, thumbnail.height, thumbnail.rgb));
}

void WriteCaptureRecords(CRawImageFile& file, CCamera& camera) {
    CRawProcessor& processor = *camera.GetRawProcessor();
    CRawCaptureInfo record;
    // An edition back exposes by itself, and doesn't say how.
    constexpr std::uint8_t unknown = 0xFF;
    // Codes from other backs keep only their low eight bits, so 258 would be stored as 2.
    const auto toCode = [&](std::int32_t code) {
        return camera.GetProtocol()->GetBackType() == BackType::kEdition ? unknown
                                                                         : static_cast<std::uint8_t>(code);
    };
    const CaptureCodes codes{.body = static_cast<std::uint8_t>(camera.GetCameraBody()),
                             .shutter = toCode(camera.GetCaptureInfo().GetParameter()),
                             .aperture = toCode(camera.GetAperture()),
                             .secondShutter = toCode(camera.GetShutterIndex()),
                             .flags = static_cast<std::int16_t>(camera.GetProcessingFlags())};
    FillFromBackState(record, *camera.GetProtocol(), codes, &processor);
    // A simulated capture has no back to tell its sensor.
    record.m_nBackClass = camera.GetSensorVariant();
    // Starts from the info already in the file, so that whatever is not set below survives a
    // rewrite.
    CSourceInfo info = file.ReadSourceInfo().value_or(CSourceInfo());
    info.SetSoftware(camera.GetSoftwareVersion());
    info.SetSourceKind(RawSourceKind::kCameraCapture);
    info.SetDateTime(camera.GetBackClock());
    info.SetCaptureInfo(record);

    std::int32_t bytes = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    bool isRGB = false;
    // The size follows from the record, which therefore has to be filled before this. `isRGB` then
    // decides whether the samples come from the capture buffer or from the raw plane.
    Require(record.m_BufferInfo.GetDataSize(bytes, isRGB, width, height));
    const std::span<const std::uint16_t> samples =
        isRGB ? camera.GetCaptureBuffer() : processor.GetRawPlane();
    // `bytes` counts two per sample. Checked before the first write, because first() must not be
    // asked for more samples than the span has.
    Require(std::ssize(samples) >= bytes / 2);
    Require(file.WriteSourceInfo(info));
    Require(file.WriteRawData(samples.first(bytes / 2)));
    if (const CBitMap32Buffer* mask = processor.GetClipMap()) Require(file.WriteBurnoutBuffer(*mask));
}

}  // namespace

CaptureThumbnail MakeThumbnail(const CaptureImage& image) {
    const std::int64_t width = image.width;
    const std::int64_t height = image.height;
    // The 300 in the maximum keeps small images from being enlarged. An image of 900 x 600 has
    // side 900 and becomes 300 x 200, while one of 200 x 100 keeps its size.
    const std::int64_t side = std::max({width, height, std::int64_t{kThumbnailSide}});
    CaptureThumbnail thumbnail{static_cast<std::int32_t>(width * kThumbnailSide / side),
                               static_cast<std::int32_t>(height * kThumbnailSide / side),
                               {}};
    thumbnail.rgb.reserve(std::size_t(thumbnail.width) * thumbnail.height * 3);
    // Gives the source position in the middle of a cell. With 900 pixels in 300 cells, cell 0
    // takes pixel 1, cell 1 takes pixel 4 and cell 299 takes pixel 898, so the result stays below
    // `size`.
    const auto centreOfCell = [](std::int64_t cell, std::int64_t cells, std::int64_t size) {
        return size / (2 * cells) + cell * size / cells;
    };
    for (std::int32_t row = 0; row < thumbnail.height; ++row) {
        const std::int64_t rowStart = centreOfCell(row, thumbnail.height, height) * width;
        for (std::int32_t column = 0; column < thumbnail.width; ++column) {
            const std::int64_t pixel = rowStart + centreOfCell(column, thumbnail.width, width);
            // Dividing by 257 maps the full 16-bit range onto 8 bits: 65535 becomes 255.
            for (const std::uint16_t sample : image.samples.subspan(3 * pixel, 3))
                thumbnail.rgb.push_back(sample / 257);
        }
    }
    return thumbnail;
}

// Nothing takes effect before the last step, so a failure leaves the file as it was.
void SaveImageToRawFile(CRawImageFile& file, CCamera& camera, const CaptureImage& image,
                        const SaveImageOptions& options) {
    // When the caller is to copy the data, the file is opened outright, so that it is still open
    // after the scoped open below has ended.
    if (!options.copyData && !file.IsOpen()) Require(file.Open(CRawImageFile::kReadWrite));
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadWrite);
    Require(file.IsOpen());
    // SetImageSize comes first in the condition so that it runs even when a full write is forced.
    const bool isFullWrite = !file.SetImageSize(image.width, image.height) || options.forceFullWrite;
    if (isFullWrite || options.isPreview) WriteThumbnail(file, image);
    if (isFullWrite) {
        WriteCaptureRecords(file, camera);
    } else if (options.isPreview) {
        StoreProcessingGains(file, *camera.GetRawProcessor());
    }
    if (!options.copyData) return;
    std::int64_t copied = 0;
    CopyImageChunkToRawFile(file, image.samples, INT64_MAX, copied);
    // Both ways save the changes. A developed image also needs the camera's current flags in its
    // record, whereas a preview had its record written above.
    options.isPreview ? Require(file.SaveChanges()) : StoreCaptureFlags(file, camera.GetProcessingFlags());
}

CaptureResult SaveProcessedCapture(CCamera& camera, CRawImageFile* file, CProgressRange& progress,
                                   bool forceFullWrite) {
    CRawProcessor& processor = *camera.GetRawProcessor();
    if (processor.GetPreviewPixels().empty()) {
        processor.MakePreviewFromRaw(processor.GetPreviewRequest().step, false, {}, &progress);
    }
    // The last look at a cancel. Once writing starts, it runs to its end or fails.
    if (progress.CheckCancel()) return CaptureResult::kCancelled;
    progress.SetFraction(0.9);
    if (!file) return CaptureResult::kOK;
    const auto [width, height] = processor.GetSampledSize();
    try {
        // Guards the spans below, which take three samples per pixel on trust from width and
        // height.
        Require(processor.GetPreviewPixels().size() >= std::size_t(width) * height * 3);
        SaveImageToRawFile(*file, camera, {processor.GetPreviewPixels(), width, height},
                           {.isPreview = true, .forceFullWrite = forceFullWrite});
        file->KeepNewFile();
    } catch (const std::bad_alloc&) {
        // Has to be caught ahead of std::exception, its base class, or lack of memory would be
        // reported as a failed write.
        return CaptureResult::kNoMemory;
    } catch (const std::exception& failure) {
        return gStreamFactory->IsDiskFullError(failure) ? CaptureResult::kNoDiskSpace
                                                        : CaptureResult::kNotWritten;
    }
    return CaptureResult::kOK;
}

bool CopyImageChunkToRawFile(CRawImageFile& file, std::span<const std::uint16_t> samples,
                             std::int64_t chunkBytes, std::int64_t& copied) {
    // `copied` is in bytes, the span in samples. The minimum keeps the offset inside the span, so
    // a call after the end finds nothing left and returns true.
    const auto rest = samples.subspan(std::min<std::size_t>(copied / 2, samples.size()));
    if (rest.empty()) return true;
    // At least one sample goes out per call, so even a `chunkBytes` of 0 or 1 makes progress. Ten
    // samples in chunks of 8 bytes take three calls of 4, 4 and 2 samples, and the third returns
    // true.
    const auto chunk = rest.first(std::clamp<std::int64_t>(chunkBytes / 2, 1, std::ssize(rest)));
    // Each call gives the same place. Others may have used the stream since the last chunk.
    CStream* const stream = file.PrepareImageData();
    Require(stream != nullptr);
    stream->Seek(stream->Tell() + copied);
    // Unlike the raw samples, pixels always have the file's byte order.
    WriteSamples(*stream, chunk, stream->IsBigEndian());
    copied += static_cast<std::int64_t>(chunk.size_bytes());
    return chunk.size() == rest.size();
}

void StoreCaptureFlags(CRawImageFile& file, std::uint16_t flags) {
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadWrite);
    ChangeCaptureRecord(file,
                        [&](CRawCaptureInfo& record) { record.m_nFlags = static_cast<std::int16_t>(flags); });
    // Runs even when there was no record to change, since the image data written earlier depends
    // on it.
    Require(file.SaveChanges());
}
