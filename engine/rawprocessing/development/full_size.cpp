// From the corrected mosaic, or the assembled series, to the finished picture.
#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawprocessing/development/highlight_repair.h"
#include "engine/rawprocessing/development/luma_chroma.h"
#include "engine/rawprocessing/interpolation/bilinear.h"
#include "engine/rawprocessing/interpolation/full_frame.h"
#include "engine/rawprocessing/interpolation/interpolate_cfa.h"
#include "engine/rawprocessing/multishot/multi_shot_filters.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/preference_switches.h"
#include "engine/rawprocessing/raw_image_buffer.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// Steps of the progress: interpolating or filtering comes first, the colours get the rest.
constexpr std::uint16_t kFilterSteps = 1000;
// ProcessSingleShot splits this total and the next one itself for the driver: 900 + 400 with
// kDriver, 800 + 1700 with kDriverWithoutOptions.
constexpr std::uint16_t kFastSingleShotSteps = 1300;
constexpr std::uint16_t kSingleShotSteps = 2500;
constexpr std::uint16_t kFilteredSeriesSteps = 1500;
constexpr std::uint16_t kRenderedSeriesSteps = 2000;
constexpr std::uint16_t kInterpolationStart = 50;

// The numbers are values of the preferences' demosaic options.
enum class Algorithm : std::int32_t {
    kBilinear = 12,
    kAlternativeWithNoisePass = 15,
    kAlternative = 16,
    kDriver = 20,
    kDriverWithoutOptions = 21,
};

// Without preferences, or with the value 7 or one from 32 up, the choice falls on the driver.
// kDriver is returned only when fast; the value 20 otherwise becomes kDriverWithoutOptions.
Algorithm ChooseAlgorithm(bool fast) {
    const std::int32_t options = gCameraPreferences ? gCameraPreferences->m_nDemosaicOptions : 7;
    const Algorithm algorithm = options == 7 || options >= 32 ? Algorithm::kDriver : Algorithm{options};
    return algorithm == Algorithm::kDriver && !fast ? Algorithm::kDriverWithoutOptions : algorithm;
}

// As far as a ring of distances and one of repaired rows would fit into the scratch block.
std::int32_t ChooseRepairRadius(std::int32_t width, std::size_t scratchSize) {
    std::int32_t radius = gCameraPreferences ? gCameraPreferences->m_nHighlightRepairRadius : 0;
    // A column needs 8 * radius + 7 bytes. ScratchSize grants 138 to each column of a wide frame,
    // enough for radius 16 with 135 but not for 17 with 143.
    while (radius > 0 && std::size_t(width) * (2 * radius + 1 + 6 * (radius + 1)) > scratchSize) {
        --radius;
    }
    return radius;
}

void RepairHighlightsAndCorrectColors(const RgbImage& image, CRawColorCorrection* correction,
                                      const CBitMap32Buffer* clipMap, std::int32_t radius,
                                      const ProgressStage& progress) {
    if (!clipMap || radius == 0) {
        CorrectColors(image, correction, progress);
        return;
    }
    // The order matters: the clip map is first applied to the uncorrected samples, and the edges
    // are blurred in the corrected ones. A cancel during the correction skips the blur. Nothing is
    // returned, so the caller must ask the queues itself.
    NormalizeToWhite(image, *clipMap);
    if (CorrectColors(image, correction, progress.Part(0, 2))) {
        BlurHighlightEdges(image, *clipMap, radius, progress.Part(1, 2));
    }
}

// Checks that the record's rectangles, which come from a file, fit the memory.
RgbImage GetDestination(const RawImageBuffer& buffer, std::span<std::uint16_t> destination) {
    const CXRect& whole = buffer.m_BufferRect;
    const CXRect& picture = buffer.m_PictureRect;
    const CXRect& data = buffer.m_DataRect;
    const bool isMosaic = buffer.m_nShotCount <= 1;
    const std::int64_t rowSize = std::int64_t{whole.Width()} * (isMosaic ? 1 : 3);
    // Each rectangle must lie in the next larger one. The last row needs only its samples, not a
    // full pitch: with a pitch of 110, 100 samples a row and 100 rows, 110 * 99 + 100 = 10990
    // samples are enough. The products are formed in 64 bits so that large values cannot wrap
    // round and pass.
    const bool fits =
        !data.IsEmpty() && picture.Contains(data.m_left, data.m_top, data.m_right, data.m_bottom) &&
        whole.Contains(picture.m_left, picture.m_top, picture.m_right, picture.m_bottom) &&
        whole.Width() > 0 && whole.Height() > 0 && buffer.m_nPitch >= rowSize &&
        std::int64_t{buffer.m_nPitch} * (whole.Height() - 1) + rowSize <= std::ssize(buffer.m_Samples) &&
        data.Area() <= std::ssize(destination) / 3;
    if (!fits) throw std::invalid_argument("The rectangle to be developed does not fit its buffers.");
    // A quarter turn swaps the sides of a mosaic's picture; a series is laid out as it is stored.
    if (isMosaic && buffer.m_nRotation % 180 != 0)
        return RgbImage::Packed(destination.data(), data.Height(), data.Width());
    return RgbImage::Packed(destination.data(), data.Width(), data.Height());
}

void InterpolateStoredShot(const RawImageBuffer& buffer, std::span<std::uint16_t> destination,
                           CTaskQueues* progress) {
    constexpr std::int32_t sensorWithoutCrosstalk = 7;
    const bool removesSpikes = buffer.m_nOptions & RawImageBuffer::kRemoveChromaSpikes;
    // Removing the spikes rules out the crosstalk estimate, even where the options would allow it.
    const bool hasCrosstalk = !removesSpikes && !(buffer.m_nOptions & RawImageBuffer::kNoCrosstalkEstimate) &&
                              buffer.m_nSensorKind != sensorWithoutCrosstalk;
    InterpolateCFA(hasCrosstalk,
                   removesSpikes ? InterpolationMode::kPreferredWithoutSpikes : InterpolationMode::kPreferred,
                   CInterpolationImage::BuildFromBuffer(buffer, destination), progress);
}

bool RenderStoredSeries(RawImageBuffer& buffer, std::span<std::uint16_t> destination, CTaskQueues* progress) {
    CMultiShotImage series(MultiShotKindOf(buffer.m_nShotCount),
                           buffer.m_nOptions & RawImageBuffer::kStrongSharpening);
    series.SetTarget(buffer.m_Samples, buffer.m_nPitch, buffer.m_BufferRect.Width(),
                     buffer.m_BufferRect.Height());
    CXRect rectangle = buffer.m_DataRect;
    // The rectangle is made relative to the first sample of the buffer: with the buffer's left
    // edge at 20, a data edge at 50 becomes 30.
    rectangle.Offset(-buffer.m_BufferRect.m_left, -buffer.m_BufferRect.m_top);
    series.SetRenderRect(rectangle);
    return series.PrepareRendering(&buffer.m_Gains, buffer.m_pColorCorrection) &&
           series.Render(buffer.m_nSensorKind > 3, destination, progress);
}

}  // namespace

// The minimum of 685500 bytes holds up to a width of 4967; from there on each column adds 138,
// which bounds the radius that ChooseRepairRadius can grant.
std::size_t CRawProcessor::ScratchSize(std::int32_t frameWidth) {
    return std::max<std::size_t>(std::size_t{138} * frameWidth, 685500);
}

bool CRawProcessor::ProcessFullSize(std::span<std::uint8_t> scratch, std::span<std::uint16_t> output,
                                    CTaskQueues& progress, bool fast, std::uint16_t captureFlags,
                                    bool renderMultiShot) {
    m_RGBBuffer = output;
    const RgbImage image = GetOutputImage();
    // A single shot needs room for all of the frame, margins included, because the algorithms
    // other than the driver fill the whole frame before the active area is cut out.
    if (image.IsEmpty() || (m_ShotCount == 1 && output.size() < 3 * m_frame.SampleCount())) {
        throw std::invalid_argument("The capture buffer is too small for the picture.");
    }
    // When the series cannot be prepared, the code goes on with the filters below, which get a
    // total of their own.
    if (renderMultiShot && m_ShotCount >= 2 && RenderMultiShot(progress))
        return !progress.IsCancelRequested();

    const std::uint16_t total = m_ShotCount != 1 ? kFilteredSeriesSteps
                                : fast           ? kFastSingleShotSteps
                                                 : kSingleShotSteps;
    progress.SetTotal(total);
    if (m_ShotCount == 1) {
        // True means that the colours are done or the run was cancelled. False leaves the colours
        // to the steps below, or stands for a cancel that the check after this block catches.
        if (ProcessSingleShot(scratch, progress, fast, captureFlags, renderMultiShot))
            return !progress.IsCancelRequested();
    } else {
        ApplyGains(m_PreviewGains, false);
        if (m_ShotCount == 16 && ShallSmoothMicroSteps()) {
            FilterMultiShot16(progress);
        } else if (m_ShotCount == 4 || m_ShotCount == 16) {
            FilterMultiShot(progress);
        }
    }
    if (progress.IsCancelRequested()) return false;

    progress.SetDone(kFilterSteps);
    // A single shot that is not fast gets its colours corrected without highlight repair.
    const std::int32_t radius =
        m_ShotCount == 1 && !fast ? 0 : ChooseRepairRadius(image.width, scratch.size());
    RepairHighlightsAndCorrectColors(image, m_ColorCorrection.get(), m_ClipMap.get(), radius,
                                     {&progress, 0, total - kFilterSteps});
    return !progress.IsCancelRequested();
}

// False when the series cannot be rendered this way.
bool CRawProcessor::RenderMultiShot(CTaskQueues& progress) {
    const RgbImage image = GetOutputImage();
    CMultiShotImage series(MultiShotKindOf(m_ShotCount), true);
    series.SetTarget(m_RGBBuffer, 3 * image.width, image.width, image.height);
    if (!series.PrepareRendering(&m_PreviewGains, m_ColorCorrection.get())) return false;
    progress.SetTotal(kRenderedSeriesSteps);
    // Rendering reads and writes the same buffer, so once it has begun the filters can no longer
    // take over: a render that stops early still leads to true.
    if (series.Render(true, m_RGBBuffer, &progress)) {
        CorrectColors(image, m_ColorCorrection.get(),
                      {&progress, kFilterSteps, kRenderedSeriesSteps - kFilterSteps});
    }
    return true;
}

void CRawProcessor::FilterMultiShot(CTaskQueues& progress) {
    const RgbImage image = GetOutputImage();
    ChromaSmoothing settings;
    settings.converter = m_LumaChroma.get();
    settings.smoothChroma = IsSwitchedOn(&CCameraPreferences::m_bUseXYZMatrix);
    NoiseLevels(settings.greyBelow, settings.fullColorFrom);
    if (IsSwitchedOn(&CCameraPreferences::m_bSharpenMultiShot)) {
        // This runs for 4 and 16 shots, so kGentle falls to the four-shot series; sixteen shots
        // are told apart by the height of the picture.
        settings.sharpening = m_ShotCount != 16     ? SeriesSharpening::kGentle
                              : image.height > 5000 ? SeriesSharpening::kUnsharpMask
                                                    : SeriesSharpening::kCross;
    }
    settings.twoPasses =
        m_ShotCount == 16 && IsSwitchedOn(&CCameraPreferences::m_bSixteenShotPositionCorrection);
    SmoothChroma(image, settings, {&progress, 0, kFilterSteps});
}

// The same switch as in FilterMultiShot governs the chroma: when it is off, a null converter is
// passed.
void CRawProcessor::FilterMultiShot16(CTaskQueues& progress) {
    SmoothMicroStep(GetOutputImage(),
                    IsSwitchedOn(&CCameraPreferences::m_bUseXYZMatrix) ? m_LumaChroma.get() : nullptr,
                    IsSwitchedOn(&CCameraPreferences::m_bSharpenMultiShot), {&progress, 0, kFilterSteps});
}

bool CRawProcessor::ProcessSingleShot(std::span<std::uint8_t> scratch, CTaskQueues& progress, bool fast,
                                      std::uint16_t captureFlags, bool renderMultiShot) {
    const Algorithm algorithm = ChooseAlgorithm(fast);
    CInterpolationImage image =
        CInterpolationImage::BuildFromPlane(m_RawPlane, m_frame, m_Rotation, m_RGBBuffer, scratch.size());
    if (algorithm == Algorithm::kDriver || algorithm == Algorithm::kDriverWithoutOptions) {
        const bool withOptions = algorithm == Algorithm::kDriver;
        const std::uint16_t end = withOptions ? 900 : 800;
        progress.SetDoneAndLimit(end, kInterpolationStart);
        image.SetGains(m_PreviewGains);
        // Since ChooseAlgorithm gives kDriver only when fast, kPreferred goes with every kDriver
        // run and kBilinear with every kDriverWithoutOptions run.
        InterpolateCFA(renderMultiShot && !(captureFlags & kProcessingNoCrosstalkEstimate),
                       withOptions && (renderMultiShot || fast) ? InterpolationMode::kPreferred
                                                                : InterpolationMode::kBilinear,
                       image, &progress);
        if (progress.IsCancelRequested()) return true;
        // The driver's pictures get their colours here and return true, so they do not reach the
        // highlight repair in ProcessFullSize.
        CorrectColors(GetOutputImage(), m_ColorCorrection.get(), {&progress, end, withOptions ? 400 : 1700});
        return true;
    }

    // These fill the whole frame, unrotated.
    const std::uint16_t end = algorithm == Algorithm::kBilinear ? 500 : 900;
    progress.SetDoneAndLimit(end, kInterpolationStart);
    if (algorithm == Algorithm::kBilinear) {
        InterpolateBilinear(image, {&progress, 0, progress.GetRemaining()});
    } else if (algorithm == Algorithm::kAlternative || algorithm == Algorithm::kAlternativeWithNoisePass) {
        InterpolateFullFrame(image, {&progress, 0, progress.GetRemaining()});
    }
    if (progress.IsCancelRequested()) return false;
    progress.SetDone(end);
    if (algorithm == Algorithm::kAlternativeWithNoisePass && m_LumaChroma) {
        const RgbImage frame = RgbImage::Packed(m_RGBBuffer.data(), m_frame.width, m_frame.height);
        // This pass works on the whole frame, so it has to come before the margins are cut off. On
        // cancel the frame stays uncut.
        if (!SuppressChromaImpulses(frame, *m_LumaChroma, {&progress, 0, kFilterSteps - end})) return false;
    }
    CutOutActiveArea();
    return false;
}

void CRawProcessor::CutOutActiveArea() {
    const RgbImage frame = RgbImage::Packed(m_RGBBuffer.data(), m_frame.width, m_frame.height);
    const RgbImage active =
        RgbImage::Packed(m_RGBBuffer.data(), m_frame.ActiveWidth(), m_frame.ActiveHeight());
    for (std::int32_t y = 0; y < active.height; ++y) {
        // Source and target share the buffer. A row's target never starts after its source, so
        // going from top to bottom overwrites no row that is still to be moved, and memmove covers
        // a row that overlaps itself. Six bytes are one pixel of three samples.
        std::memmove(active.Row(y), frame.Pixel(m_frame.leftMargin, m_frame.topMargin + y),
                     std::size_t{6} * active.width);
    }
    if (m_Rotation == 0) return;
    // Turning within one buffer would overwrite pixels that are still to be read, hence the copy.
    std::vector<std::uint16_t> copy(active.origin, active.origin + active.SampleCount());
    CopyPixels(RgbImage::Packed(copy.data(), active.width, active.height),
               GetOutputImage().Unrotated(m_Rotation));
}

void CRawProcessor::MakeHalfSize(std::span<std::uint16_t> output, std::span<const std::uint16_t> input,
                                 CTaskQueues* progress) const {
    const std::size_t inputRow = std::size_t{3} * OutputWidth(true);
    // An odd last row or column is dropped by the halving.
    const RgbImage half = RgbImage::Packed(output.data(), OutputWidth(true) / 2, OutputHeight(true) / 2);
    if (output.size() < half.SampleCount() || input.size() < inputRow * OutputHeight(true)) {
        throw std::invalid_argument("A capture buffer is too small for the picture.");
    }
    for (std::int32_t y = 0; y < half.height; ++y) {
        if (progress && y % 25 == 0 && progress->IsCancelRequested()) return;
        const std::uint16_t* upper = &input[2 * y * inputRow];
        const std::uint16_t* lower = upper + inputRow;
        for (std::int32_t x = 0; x < half.width; ++x) {
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                // Six samples are two source pixels. The 2 added below rounds to the nearest
                // value: 10, 11, 11 and 11 sum to 43 and give 45 >> 2 = 11.
                const std::int32_t i = 6 * x + channel;
                half.Pixel(x, y)[channel] =
                    static_cast<std::uint16_t>((upper[i] + upper[i + 3] + lower[i] + lower[i + 3] + 2) >> 2);
            }
        }
    }
}

bool CRawProcessor::ProcessRawBuffer(RawImageBuffer& buffer, std::span<std::uint16_t> destination,
                                     CTaskQueues* progress) {
    // This comes before anything is written, so a record that does not fit throws and leaves the
    // destination untouched.
    const RgbImage image = GetDestination(buffer, destination);
    if (progress) {
        progress->SetTotal(kFastSingleShotSteps);
        progress->SetDoneAndLimit(kFilterSteps, 0);
    }
    if (buffer.m_nShotCount <= 1) {
        InterpolateStoredShot(buffer, destination, progress);
        if (progress && progress->IsCancelRequested()) return false;
    } else if (!RenderStoredSeries(buffer, destination, progress)) {
        return false;
    }
    const ProgressStage stage{progress, kFilterSteps, kFastSingleShotSteps - kFilterSteps};
    // Without a correction, CorrectColors returns true at once and reports nothing; the last
    // report brings the stage to its end and still notices a cancel.
    return CorrectColors(image, buffer.m_pColorCorrection, stage) && stage.Report(1, 1);
}
