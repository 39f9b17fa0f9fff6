// Sources, geometry, dust repair and sharpening of the image.

#include "engine/pipeline/image/image_data.h"

#include <algorithm>
#include <cmath>

#include "common/saturate.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"
#include "engine/pipeline/image/image_buffer.h"

CImageData::CImageData() : m_progress(std::make_unique<CProgress>()) {}

CImageData::~CImageData() = default;

void CImageData::SetDescription(CImageDescription* description) {
    m_description = description;
    m_sources.SetDescription(description);
}

// A null argument brings back a plain CProgress, so m_progress is never left empty here.
void CImageData::SetProgress(std::unique_ptr<CProgress> progress) {
    m_progress = progress ? std::move(progress) : std::make_unique<CProgress>();
}

// --- Sources ---

CScanner* CImageData::GetScanner(ImageSourceKind kind) {
    // The file scanner is made when it is first asked for; other kinds are only looked up.
    if (kind == kSourceFile && !m_sources.GetScanner(kind)) m_sources.SetFileScanner(CreateFileScanner());
    return m_sources.GetScanner(kind);
}

void CImageData::SelectImageSource(ImageSourceKind kind) {
    if (kind != kSourceScanner && kind != kSourceFile) return;
    // Called for its side effect: the file scanner has to exist before it is activated. The
    // correction learns the kind as well, because the sharpening filter adds to its amount for
    // scanners.
    GetScanner(kind);
    m_sources.Activate(kind);
    if (m_correction) m_correction->SetSourceKind(kind);
}

void CImageData::PrepareCorrections() {
    // Finds profiles that somebody has replaced under their names. The file that is saved will have them.
    const CProfileHold profiles(m_colorManager);
    m_correction->UpdateGrayBalance(m_colorManager);
    m_correction->BuildLookupTables();
    m_correction->PrepareColorCorrection();
}

// --- Geometry ---

void CImageData::CreatePreviewBuffer() {
    constexpr float shortSide = 748;
    constexpr std::int64_t width = 900;
    constexpr std::int64_t mostPixels = 1800000;
    // An aspect ratio of 1.5 gives a height of 1122 and room for 1009800 pixels. The cap takes
    // hold at ratios above about 2.67. An image must have fewer pixels than this limit, or SetSize
    // refuses it.
    const std::int64_t height = std::lround(GetFrameManager().GetMaxAspectRatio() * shortSide);
    m_previewBuffer =
        std::make_unique<CImageBuffer>(static_cast<std::uint32_t>(std::min(height * width, mostPixels)));
}

// A JPEG is made as RGB where the mode is CMYK. Byte size and bits per pixel both ask here, so
// they agree on that.
OutputMode CImageData::GetFileMode() const {
    const OutputMode mode = m_correction->GetMode();
    return m_makesJpeg && mode == kModeCMYK ? kModeRGB : mode;
}

CImageDescription CImageData::DescribeOutput() {
    // Works on a copy, so the full crop filled in for a missing one does not reach the image's own
    // description, unlike in ResetCropToFullImage.
    CImageDescription description = *m_description;
    if (!description.HasCrop() && GetActiveSource()) {
        description.SetCrop(0, 0, GetActiveSource()->GetMaxWidth(), GetActiveSource()->GetMaxHeight());
    }
    return description;
}

std::int32_t CImageData::GetLongerOutputSide() {
    const CImageDescription output = DescribeOutput();
    // A crop of 2.54 centimetres at a resolution of 300 per inch gives 300 pixels; the half is
    // added for rounding.
    return SaturateToInt(std::max(output.GetCropWidth(), output.GetCropHeight()) *
                             double{output.GetEffectiveResolution()} / kCentimetresPerInch +
                         0.5);
}

std::int64_t CImageData::GetOutputByteSize() {
    return DescribeOutput().GetByteSize(GetFileMode());
}

std::int32_t CImageData::GetBitsPerPixel() const {
    // Indexed by the mode, so the order must follow the values of OutputMode. A mode outside the
    // table gives 0.
    constexpr std::int32_t bits[] = {24, 48, 8, 1, 32, 16};
    const OutputMode mode = GetFileMode();
    return mode >= 0 && mode < static_cast<std::int32_t>(std::size(bits)) ? bits[mode] : 0;
}

void CImageData::ResetCropToFullImage() {
    if (!GetActiveSource()) return;
    m_description->RemoveCrop();
    m_description->SetCrop(0, 0, GetActiveSource()->GetMaxWidth(), GetActiveSource()->GetMaxHeight());
}

float CImageData::GetCropWidthOrFull() {
    const float width = m_description->GetCropWidth();
    // A width of 0 stands for no crop. Without an active source it is returned as it is.
    return width == 0 && GetActiveSource() ? GetActiveSource()->GetMaxWidth() : width;
}

float CImageData::GetCropHeightOrFull() {
    const float height = m_description->GetCropHeight();
    return height == 0 && GetActiveSource() ? GetActiveSource()->GetMaxHeight() : height;
}

// Finds the smallest zoom, in steps of 0.01, whose output is not below the wanted size. Each trial
// sets the zoom in the shared description, because GetOutputByteSize reads it there, so nothing
// else may use the description until the old zoom is back.
float CImageData::FindZoomForSize(double megabytes) {
    constexpr double bytesPerMegabyte = 1024.0 * 1024.0;
    constexpr float smallestZoom = 0.01f;
    constexpr float largestZoom = 100000.0f;
    const float ownZoom = m_description->GetZoom();
    const auto isSmaller = [&](float zoom) {
        m_description->SetZoom(zoom);
        return GetOutputByteSize() < megabytes * bytesPerMegabyte;
    };
    // The size grows with the zoom, so halving the range finds what single steps would.
    const auto findStep = [&](float start, float step, std::int32_t steps) {
        // The lower end counts as too small and the upper end as enough without being tried. If
        // even the largest zoom is too small, the result is therefore that zoom.
        std::int32_t tooSmall = 0;
        std::int32_t enough = steps;
        while (enough - tooSmall > 1) {
            const std::int32_t middle = tooSmall + (enough - tooSmall) / 2;
            (isSmaller(start + middle * step) ? tooSmall : enough) = middle;
        }
        return enough;
    };
    // If the size is reached at 3.456, the whole steps stop at 4, and the hundredths counted from
    // 3 stop at 46, giving 3.46. That takes about 17 and 7 trials.
    float zoom = findStep(0, 1, static_cast<std::int32_t>(largestZoom));
    zoom = zoom - 1 + 0.01f * findStep(zoom - 1, 0.01f, 100);
    m_description->SetZoom(ownZoom);
    return std::max(zoom, smallestZoom);
}

// --- Dust repair and sharpening ---

namespace {

constexpr std::int16_t kInputBits = 14;
constexpr double kRepairGamma = 2.0;

}  // namespace

void CImageData::SetupDustRepair(std::int32_t lineWidth, double resolution, bool show) {
    if (!m_dustRepairEnabled) return;
    // The manager is made once and kept, and GetRepairBorder may have made it already. Film type,
    // gamma, resolution and width are therefore given again for each job, before the settings are
    // filled in and Setup is called.
    if (!m_repair) m_repair = std::make_unique<CFilmRepairManager>(kInputBits, kRepairGamma);
    m_repair->SetFilmType(m_correction->GetFilmType());
    m_repair->SetGamma(ReadsFile() ? 2.0 : 1.0);
    m_repair->SetResolution(resolution);
    m_repair->SetWidth(lineWidth);
    m_repair->ResetSettings();

    CFilmRepairSettings& settings = m_repair->GetSettings();
    // The correction gives per cent, the settings take fractions: 50 becomes 0.5.
    settings.SetDustLevel(m_correction->GetDustLevel() / 100.0f);
    settings.SetSecondLevel(m_correction->GetSecondRepairLevel() / 100.0f);
    // Defects are shown only if both the caller and the correction ask for it.
    settings.SetShowMode(show && m_correction->GetShowDefects());
    settings.SetSmoothing(m_correction->GetSmoothing());
    // A manager that could not be set up is not active, and its lines pass unrepaired.
    m_repair->Setup();
}

std::int32_t CImageData::GetRepairBorder(double resolution) {
    // The border can be asked for before SetupDustRepair, even with repair switched off. The
    // resolution set here stays in the shared manager until the next call sets another.
    if (!m_repair) m_repair = std::make_unique<CFilmRepairManager>(kInputBits, kRepairGamma);
    m_repair->SetResolution(resolution);
    return m_repair->GetScratchExtraLines();
}

std::unique_ptr<CSharpenAndBlur> CImageData::MakeSharpenFilter(const FilterJob& job) const {
    // The filter reads the correction and the settings only while it is made, but it keeps the
    // colour manager, which must outlive it.
    return std::make_unique<CSharpenAndBlur>(job.colorManager, job.width, &job.correction, &job.settings,
                                             job.noiseLevel, job.strength);
}
