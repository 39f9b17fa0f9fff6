/*
 * Writes an exported capture in a fixed order. The constructor opens the file, stores the source
 * info and reserves the raw data; AppendSamples then fills that space and counts down the missing
 * bytes. WritePictures derives all pictures from the one preview buffer, and Commit saves only
 * when no byte is missing. Until then the destructor discards everything.
 */
#include "engine/camera/files/capture_output.h"

#include <stdexcept>

#include "engine/backstorage/records/file_data.h"
#include "engine/camera/files/capture_file_writer.h"
#include "engine/camera/files/sample_writing.h"
#include "engine/colour/raw_correction/raw_color_correction.h"

namespace {

void Require(bool succeeded) {
    if (!succeeded) throw std::runtime_error("The image could not be written into its file.");
}

}  // namespace

PreviewLayout PreviewLayout::Of(const BackShotValues& image) {
    constexpr std::int32_t widest = 900;
    std::int32_t width = std::max(image.crop.Width(), 0);
    std::int32_t height = std::max(image.crop.Height(), 0);
    // Bins are even and grow by 2 for every full 1500 rows, counted before the rotation. A crop of
    // 6000 x 1400 starts at 2, and the loop raises it to 8, giving 750 x 175.
    std::int32_t binSize = height / 1500 * 2 + 2;
    if (image.IsSideways()) std::swap(width, height);
    while (width / binSize > widest)
        binSize += 2;
    return {binSize, width / binSize, height / binSize};
}

CCaptureOutput::CCaptureOutput(CRawImageFile& file, const CSourceInfo& info, std::int32_t previewWidth,
                               std::int32_t previewHeight) try
    : m_file(file),
      m_wasOpen(file.IsOpen()),
      m_previewWidth(previewWidth),
      m_previewHeight(previewHeight),
      m_preview(std::size_t{3} * previewWidth * previewHeight) {
    std::int32_t bytes = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    bool isRGB = false;
    Require(!m_preview.empty() &&
            info.GetCaptureInfo()->m_BufferInfo.GetDataSize(bytes, isRGB, width, height));
    Require(file.Open(CRawImageFile::kReadWrite) && file.WriteSourceInfo(info) == RawFileStatus::kOK);
    m_swapsSamples = file.IsRawDataSwapped();
    m_rawData = file.PrepareRawData(bytes);
    m_missingBytes = bytes;
    Require(m_rawData != nullptr);
} catch (...) {
    // The destructor doesn't run for an object whose constructor threw, so the changes are
    // discarded here. The exception then goes on to the caller by itself.
    file.DiscardChanges();
}

CCaptureOutput::~CCaptureOutput() {
    if (!m_isCommitted) {
        m_file.DiscardChanges();
    } else if (!m_wasOpen) {
        // A file that was open before stays open for its owner.
        m_file.Close();
    }
}

void CCaptureOutput::AppendSamples(std::span<const std::uint16_t> samples) {
    m_missingBytes -= static_cast<std::int64_t>(samples.size_bytes());
    // Surplus samples are refused before they are written, as they would run past the reserved
    // space.
    Require(m_missingBytes >= 0);
    WriteSamples(*m_rawData, samples, m_swapsSamples);
}

void CCaptureOutput::WriteSaturationMap(const CBitMap32Buffer& map) {
    Require(m_file.WriteBurnoutBuffer(map) == RawFileStatus::kOK);
}

void CCaptureOutput::WritePictures(CRawColorCorrection* correction) {
    if (correction) correction->CorrectLine(m_preview, m_preview);
    const CaptureThumbnail thumbnail = MakeThumbnail({m_preview, m_previewWidth, m_previewHeight});
    Require(m_file.WriteThumbnail(thumbnail.width, thumbnail.height, thumbnail.rgb) == RawFileStatus::kOK);
    m_file.SetImageSize(m_previewWidth, m_previewHeight);
    std::int64_t copied = 0;
    CopyImageChunkToRawFile(m_file, m_preview, INT64_MAX, copied);
    for (const PreviewDepth depth : {PreviewDepth::k8Bit, PreviewDepth::k16Bit})
        Require(m_file.WriteImageBuffer(depth, m_preview, m_previewWidth, m_previewHeight) ==
                RawFileStatus::kOK);
}

void CCaptureOutput::Commit() {
    Require(m_missingBytes == 0 && m_file.SaveChanges() == RawFileStatus::kOK);
    m_isCommitted = true;
}
