// Developing a stored capture in memory of its own, for background tasks and the detail window.
#include <bit>
#include <cmath>
#include <memory>

#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/files/capture_file_writer.h"
#include "engine/camera/files/capture_mark.h"
#include "engine/camera/files/stored_capture.h"
#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/foundation/pixels/picture_memory.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/margins.h"
#include "engine/rawprocessing/raw_image_buffer.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

// How far around a pixel the interpolation and the filters look.
constexpr std::int32_t kReach = 32;

// A stored capture, read into memory.
class CLoadedCapture {
public:
    // Fails without a usable record, with a shot count other than 1, 4 or 16, or when samples are
    // missing. A missing or wrongly sized mask only means developing without one.
    bool Read(CRawImageFile& file) {
        const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadOnly);
        const std::optional<StoredCapture> stored = ReadStoredCapture(file);
        if (!stored) return false;
        m_record = stored->record;
        const std::int32_t shots = m_record.m_BufferInfo.m_nShotKind;
        if (shots != 1 && shots != 4 && shots != 16) return false;
        // The samples get memory of their own, so that the camera's planes stay free and the file
        // can be closed before development.
        m_memory = AllocatePicture(stored->sampleCount);
        m_samples = {m_memory.get(), stored->sampleCount};
        m_mask.SetSize(GetWholeImage().Width(), true, GetWholeImage().Height());
        m_hasMask = file.ReadBurnoutBuffer(m_mask) && m_mask.GetWidth() == GetWholeImage().Width() &&
                    m_mask.GetHeight() == GetWholeImage().Height();
        if (file.ReadRawData(m_samples) != m_samples.size()) return false;
        const CRawImageBufferInfo& info = m_record.m_BufferInfo;
        if (shots == 1)
            FillMargins(m_samples, {info.m_nWidth, info.m_nHeight, info.m_nLeft, info.m_nRight, info.m_nTop,
                                    info.m_nBottom});
        return true;
    }

    CXRect GetWholeImage() const {
        return {0, 0, m_record.RawBufferOutputWidth(), m_record.RawBufferOutputHeight()};
    }
    std::uint16_t GetFlags() const { return static_cast<std::uint16_t>(m_record.m_nFlags); }

    // Once only. The region is one of the turned picture, and gets the pixels that it has in the whole.
    bool Develop(const CXRect& region, std::span<std::uint16_t> output, CTaskQueues* progress) {
        // The output needs three samples for each pixel of the region, and the region must lie
        // wholly inside the turned picture.
        if (region.IsEmpty() ||
            !GetWholeImage().Contains(region.m_left, region.m_top, region.m_right, region.m_bottom) ||
            std::ssize(output) < 3 * region.Area()) {
            return false;
        }
        // Develops a border along with the region, so that filters see the same neighbours as in
        // the whole picture. A region from (100, 100) to (200, 200) grows to (68, 68) to (232,
        // 232) and is cut out again at offset 32. At the picture's edge the border is clipped, so
        // a region starting at column 10 has offset 10.
        CXRect surroundings = region;
        surroundings.Inset(-kReach, -kReach);
        surroundings.Intersect(GetWholeImage());
        // Only the whole picture has no border to add; it goes straight into the output without a
        // second buffer.
        if (surroundings.IsEqual(region)) return DevelopAlone(region, output, progress);

        const PictureMemory memory = AllocatePicture(3 * surroundings.Area());
        const std::span<std::uint16_t> pixels(memory.get(), 3 * surroundings.Area());
        if (!DevelopAlone(surroundings, pixels, progress)) return false;
        const RgbImage developed =
            RgbImage::Packed(pixels.data(), surroundings.Width(), surroundings.Height());
        const RgbImage wanted = RgbImage::Packed(output.data(), region.Width(), region.Height());
        CopyPixels(developed.Part(region.m_left - surroundings.m_left, region.m_top - surroundings.m_top,
                                  wanted.width, wanted.height),
                   wanted);
        return true;
    }

private:
    // As if there were no picture around the region.
    bool DevelopAlone(const CXRect& region, std::span<std::uint16_t> output, CTaskQueues* progress) {
        const CRawImageBufferInfo& info = m_record.m_BufferInfo;
        const std::int32_t kelvin = m_record.m_nColorTemperature;
        // A record without a positive temperature is developed with the camera's default.
        const auto correction = CreateColorCorrection(
            m_record.m_nBackClass, kelvin > 0 ? kelvin : CCamera::kDefaultColorTemperature);
        if (!info.m_ColorInfo.ApplyTo(*correction, m_record.m_nBackClass == kSensorOld16M)) return false;

        RawImageBuffer buffer = GetBuffer(region);
        // Rounds to quarter turns and brings them into 0 to 270. A rotation of -90 gives -1,
        // masked to 3 and so 270, and 360 gives 0.
        buffer.m_nRotation = static_cast<std::int16_t>(std::lround(m_record.m_fRotation / 90) & 3) * 90;
        buffer.m_nShotCount = info.m_nShotKind;
        buffer.m_nSensorKind = m_record.m_nBackClass;
        buffer.m_nOptions = buffer.kStrongSharpening |
                            (GetFlags() & kProcessingNoCrosstalkEstimate ? buffer.kNoCrosstalkEstimate : 0);
        // A gain that isn't positive would wipe out its channel, so it counts as 1.
        std::ranges::transform(info.m_fLevel, buffer.m_Gains.begin(),
                               [](float gain) { return gain > 0 ? gain : 1.0f; });
        // The buffer only points to the correction, which has to live until ProcessRawBuffer
        // returns.
        buffer.m_pColorCorrection = correction.get();
        return CRawProcessor::ProcessRawBuffer(buffer, output, progress);
    }

    RawImageBuffer GetBuffer(const CXRect& region) const {
        const CRawImageBufferInfo& info = m_record.m_BufferInfo;
        const bool isMosaic = info.m_nShotKind == 1;
        RawImageBuffer buffer;
        buffer.m_Samples = m_samples;
        buffer.m_ImageRect = region;
        buffer.m_DataRect = m_record.GetRawRect(region, 0);
        buffer.m_PictureRect = info.GetImageRect(m_record.m_fRotation);
        // A single shot has one sample per pixel and covers the whole sensor buffer, margins
        // included. A series has three per pixel and covers just the picture, so a width of 100
        // there means a pitch of 300.
        buffer.m_BufferRect = isMosaic ? CXRect(0, 0, info.m_nWidth, info.m_nHeight) : buffer.m_PictureRect;
        buffer.m_nPitch = buffer.m_BufferRect.Width() * (isMosaic ? 1 : 3);
        if (m_hasMask) {
            buffer.m_nClipMaskPitch = m_mask.GetWordsPerRow();
            // Skips to the region's first row but keeps whole rows. With 4 words per row and a top
            // of 10, it starts at word 40.
            buffer.m_ClipMask =
                m_mask.GetWords().subspan(std::size_t(region.m_top) * m_mask.GetWordsPerRow());
        }
        return buffer;
    }

    CRawCaptureInfo m_record;
    PictureMemory m_memory;
    std::span<std::uint16_t> m_samples;
    CBitMap32Buffer m_mask{0, 0};
    bool m_hasMask = false;
};

// A part of the progress's current range, until the scope ends.
class ProgressPart {
public:
    ProgressPart(CProgress* progress, double from, double to) : m_progress(progress) {
        if (!progress) return;
        m_low = progress->GetSubRangeLow();
        m_high = progress->GetSubRangeHigh();
        // Parts are relative to the range in force: 0.1 to 0.9 of a range from 0 to 1000 is 100 to
        // 900. The destructor puts the old range back, also on an early return.
        progress->SetSubRange(std::lerp(m_low, m_high, from), std::lerp(m_low, m_high, to));
    }
    ~ProgressPart() { SetProgressPart(m_progress, m_low, m_high); }

private:
    CProgress* m_progress;
    double m_low = 0;
    double m_high = 1;
};

// Without a look at the cancel: the file has either its small image or the whole new one.
void ReplaceMainImage(CRawImageFile& file, const CaptureImage& image, std::uint16_t flags) {
    // Saving writes the texts too, and the user may have changed them while the image was developed.
    file.LoadIPTC();
    // The size has to be known before the copy asks for the place of the image data.
    file.SetImageSize(image.width, image.height);
    std::int64_t copied = 0;
    CopyImageChunkToRawFile(file, image.samples, INT64_MAX, copied);
    // Marks the main image as developed and saves, which makes the new size and pixels take effect
    // together.
    StoreCaptureFlags(file, flags | kProcessingDone);
}

}  // namespace

CaptureMark::CaptureMark(CRawImageFile& file) {
    const std::optional<CSourceInfo> info = file.ReadSourceInfo();
    // Without a capture record the mark keeps its zeros, so two such files compare as equal.
    if (!info || !info->GetCaptureInfo()) return;
    date = {info->GetDateTime().DateValue(), info->GetDateTime().TimeValue()};
    // Comparing the bits makes any change of a gain count, and lets even a NaN equal itself.
    gainBits = std::bit_cast<decltype(gainBits)>(info->GetCaptureInfo()->m_BufferInfo.m_fLevel);
    // Tells apart captures that have the same date and gains.
    file.ReadRawData(firstSamples);
}

// With an empty `output`, the whole picture is developed and becomes the file's main image, and
// `crop` is ignored. Otherwise the pixels go to `output` and the file is only read. The lock is
// held while reading and while writing, but not during the long development between them.
bool CCamera::RenderRawFile(std::span<std::uint16_t> output, CRawImageFile& file, CProgress* progress,
                            CXMutex* lock, const CXRect* crop) {
    std::unique_ptr<CMutexProtector> locked;
    CLoadedCapture capture;
    if (lock) locked = std::make_unique<CMutexProtector>(*lock);
    if (!capture.Read(file)) return false;
    // Taken under the same lock as the samples, so that the mark describes exactly what was read.
    const CaptureMark mark(file);
    locked.reset();

    const bool intoFile = output.empty();
    const CXRect region = crop && !intoFile ? *crop : capture.GetWholeImage();
    // Rejects an empty or oversized region before memory is allocated for it. Develop checks its
    // position.
    if (region.IsEmpty() || region.Area() > capture.GetWholeImage().Area()) return false;
    const PictureMemory memory = intoFile ? AllocatePicture(3 * region.Area()) : nullptr;
    const std::span<std::uint16_t> pixels = intoFile ? std::span(memory.get(), 3 * region.Area()) : output;
    {
        // The scope ends before the fraction is set to 1.0 below, which therefore refers to the
        // caller's full range again.
        const ProgressPart part(progress, 0.1, 0.9);
        CTaskQueues queues(progress);
        // A cancel up to here leaves the file untouched.
        if (!capture.Develop(region, pixels, &queues) || IsCancelled(progress)) return false;
    }
    if (!intoFile) {
        SetProgressFraction(progress, 1.0);
        return true;
    }
    if (lock) locked = std::make_unique<CMutexProtector>(*lock);
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadWrite);
    // During the development the user may have neutralized the capture, or given its name to another one.
    if (!file.IsOpen() || CaptureMark(file) != mark) return false;
    // A failed write is thrown to the caller, not returned as false.
    ReplaceMainImage(file, {pixels, region.Width(), region.Height()}, capture.GetFlags());
    SetProgressFraction(progress, 1.0);
    return true;
}

// Takes no lock and offers no cancel, so the caller has to keep others away from the file
// meanwhile.
bool CCamera::RenderRawRegion(std::span<std::uint16_t> output, CRawImageFile& file, const CXRect& region) {
    CLoadedCapture capture;
    return capture.Read(file) && capture.Develop(region, output, nullptr);
}
