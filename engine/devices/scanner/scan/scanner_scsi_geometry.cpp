// From a frame and a description to resolutions, takes and motor positions.

#include <algorithm>
#include <cmath>

#include "common/saturate.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"

namespace {

// The T70 and the TQ have light enough for take index n only from the n-th of these resolutions on.
constexpr float kResolutionSteps[] = {1600, 2040, 2400, 3000};

// The limits of the model table are reached after rounding.
constexpr float kResolutionTolerance = 0.4f;
// How far the lens may zoom beyond the resolution at which the sensor just covers a frame.
constexpr float kZoomReserve = 1.02f;
// A crop that was chosen in another picture of the frame may be wider by rounding. Nobody sees the
// difference.
constexpr double kWidthTolerance = 0.002;
// In centimetres. The search for frames tells where one ends to a line of its own.
constexpr double kEndTolerance = 0.05;

}  // namespace

// --- Widths ---

float CScannerSCSI::GetScanWidthAt(float resolution) const {
    return resolution > 0 ? static_cast<float>(GetSensor().pixels * kCentimetresPerInch / resolution) : 0.0f;
}

float CScannerSCSI::GetHolderResolution(FrameCategory category) const {
    return GetScanWidthAt(GetScannerModel(m_model).GetRange(category).highest + kResolutionTolerance);
}

float CScannerSCSI::GetHolderResolutionLow(FrameCategory category) const {
    return GetScanWidthAt(GetMinHolderResolution(category) - kResolutionTolerance);
}

float CScannerSCSI::GetFrameWidth(FrameId frameId, std::int32_t variant) const {
    const CFrameManager& frames = GetFrameManager();
    const float width = frames.GetMaxResolution(frameId, variant);
    return frameId < kFirstCustomFrame ? width
                                       : std::max(width, GetHolderResolution(frames.GetCategory(frameId)));
}

bool CScannerSCSI::IsCropInFrame(const CImageDescription& description) const {
    const FrameId frame = description.GetFrame();
    const std::int32_t variant = description.GetFrameVariant();
    const double width = GetFrameWidth(frame, variant);
    const double length = GetFrameManager().GetFrameLength(frame, variant);
    const double outputPixel = kCentimetresPerInch / description.GetEffectiveResolution();
    const double across = std::max(outputPixel, width * kWidthTolerance);
    const double along = std::max(outputPixel, kEndTolerance);
    return description.GetCropLeft() >= -across && description.GetCropRight() <= width + across &&
           description.GetCropTop() >= -along && description.GetCropBottom() <= length + along;
}

float CScannerSCSI::GetMaxWidth(bool highResolution, const CImageDescription* description) {
    if (highResolution && IsHighResolutionMode(description))
        return GetScanWidthAt(GetFrameOpticalResolution(description));
    return GetFrameWidth(Describe(description).GetFrame(), Describe(description).GetFrameVariant());
}

float CScannerSCSI::GetMaxHeight() {
    return GetFrameManager().GetFrameLength(Describe().GetFrame(), Describe().GetFrameVariant());
}

std::int32_t CScannerSCSI::GetTopOffset() {
    const CImageDescription& description = Describe();
    float top = GetFrameManager().GetFrameFactor(description.GetFrame(), description.GetFrameVariant());
    if (!m_noOffsets) top += description.GetCropTop();
    const float resolution = m_noOffsets ? GetScanResolution() : description.GetEffectiveResolution();
    return SaturateToInt(resolution * top / kCentimetresPerInch + 0.5);
}

// --- Optical resolutions ---

// The resolution at which the sensor just covers a frame. The calibrations name frames that not every model
// or holder has; the default frame stands in for them.
float CScannerSCSI::GetFullResolution(FrameId frameId, std::int32_t variant) const {
    float width = GetFrameWidth(frameId, variant);
    if (width <= 0) width = GetFrameWidth(GetFrameManager().GetDefaultFrame(), -1);
    return width > 0 ? static_cast<float>(GetSensor().pixels * kCentimetresPerInch / width) : 0.0f;
}

bool CScannerSCSI::IsHighResolutionMode(const CImageDescription* description) const {
    const CImageDescription& chosen = Describe(description);
    return !m_noOffsets && chosen.GetResizeLevel() == kResizeTrueResolution && GetVariantFlag() &&
           !GetFrameManager().IsReflective(chosen.GetFrame());
}

// The lowest optical resolution at which a take can be used.
float CScannerSCSI::GetHighResolution(FrameId frameId, std::int32_t take) const {
    const FrameCategory category = GetFrameManager().GetCategory(frameId);
    if (IsModel({kScannerT70, kScannerTQ})) {
        return take < 1 ? GetMinHolderResolution(category) : kResolutionSteps[std::min(take, 4) - 1];
    }
    const float width = GetFrameManager().GetMaxHolderWidth(category);
    return width > 0 ? static_cast<float>(GetSensor().pixels * kCentimetresPerInch / width) : 0.0f;
}

// What the lens zooms to for a take at true resolution.
float CScannerSCSI::GetZoomedResolution(const CImageDescription& description, std::int32_t take) const {
    const float wanted = std::max(GetHighResolution(description.GetFrame(), take),
                                  description.GetEffectiveResolution() * take);
    // Beyond this the sensor would no longer cover the frame, and the lens might leave its range.
    return std::min(wanted,
                    GetFullResolution(description.GetFrame(), description.GetFrameVariant()) * kZoomReserve);
}

float CScannerSCSI::GetFrameOpticalResolution(const CImageDescription* description) {
    const CImageDescription& chosen = Describe(description);
    const float resolution = IsHighResolutionMode(&chosen)
                                 ? GetZoomedResolution(chosen, GetTakeFactor(false, &chosen))
                                 : GetFullResolution(chosen.GetFrame(), chosen.GetFrameVariant());
    return std::trunc(resolution + 0.5f);
}

// --- Takes ---

std::int32_t CScannerSCSI::GetTakeIndex(float resolution) const {
    if (!(resolution > 0)) return m_takeCount;
    if (IsModel({kScannerT50, kScannerT40}))
        return m_takeCount - (resolution < m_lightTest.takeReductionThreshold);
    if (!IsModel({kScannerT70, kScannerTQ})) return m_takeCount;
    const auto reached =
        std::ranges::count_if(kResolutionSteps, [&](float step) { return resolution + 0.5f > step; });
    return std::max(static_cast<std::int32_t>(reached), 1);
}

std::int32_t CScannerSCSI::GetTakeCount(FrameId frameId, std::int32_t variant) {
    return GetFrameManager().IsReflective(frameId) ? m_takeCount
                                                   : GetTakeIndex(GetFullResolution(frameId, variant));
}

float CScannerSCSI::GetTakeResolution(std::int32_t index, const CImageDescription* description) {
    const std::int32_t take = GetTake(index + 1);
    return take != 0 ? GetFrameOpticalResolution(description) / take : 0.0f;
}

// The coarsest take that is not too far below the output resolution for the resize level.
std::int32_t CScannerSCSI::FindTakeIndex(std::int32_t takeCount, const CImageDescription& description) {
    const ResizeLevel level = description.GetResizeLevel() == kResizeSpeed ? kResizeSpeed : kResizeQuality;
    const float required = description.GetEffectiveResolution() / CImageDescription::GetResizeFactor(level);
    std::int32_t takeIndex = takeCount;
    while (takeIndex > 1 && GetTakeResolution(takeIndex - 1, &description) < required)
        --takeIndex;
    return takeIndex;
}

std::int32_t CScannerSCSI::GetTakeFactor(bool largest, const CImageDescription* description) {
    const CImageDescription& chosen = Describe(description);
    std::int32_t takeIndex = GetTakeCount(chosen.GetFrame(), chosen.GetFrameVariant());
    if (largest) return GetTake(takeIndex);
    if (!IsHighResolutionMode(&chosen)) return GetTake(FindTakeIndex(takeIndex, chosen));

    const float optical = GetFullResolution(chosen.GetFrame(), chosen.GetFrameVariant()) + 0.5f;
    while (takeIndex > 1 && GetTake(takeIndex) * chosen.GetEffectiveResolution() > optical)
        --takeIndex;
    // The wider the lens zooms, the more light falls on each pixel.
    return GetTake(std::min(takeIndex, GetTakeIndex(GetZoomedResolution(chosen, GetTake(takeIndex)))));
}

float CScannerSCSI::ChooseScanResolution() {
    if (IsHighResolutionMode()) return GetFrameOpticalResolution() / GetTakeFactor(false);
    return GetTakeResolution(FindTakeIndex(CountOfferedTakes(), Describe()) - 1);
}

float CScannerSCSI::GetExactScale() {
    const float resolution = ChooseScanResolution();
    return resolution > 0 ? Describe().GetEffectiveResolution() / resolution : 1.0f;
}

// Pixels are passed on as they are read when the frame then keeps its size to half a pixel. At true
// resolution nothing is interpolated, so it is enough there that the output's whole number of pixels per inch
// is the nearest one.
float CScannerSCSI::GetScanScale() {
    const CImageDescription& description = Describe();
    const float resolution = ChooseScanResolution(), scale = GetExactScale();
    const float inches = std::max(GetMaxWidth(), GetMaxHeight()) / static_cast<float>(kCentimetresPerInch);
    const bool keepsSize = std::abs(scale - 1) * resolution * inches < 0.5f;
    const bool isNearest =
        description.GetResizeLevel() == kResizeTrueResolution &&
        std::lround(resolution * 100 / description.GetZoom()) == description.GetResolution();
    return keepsSize || isNearest ? 1.0f : scale;
}

float CScannerSCSI::GetScanResolution() {
    const std::int32_t takeIndex = CountOfferedTakes();
    const float coarsest = GetTakeResolution(takeIndex - 1);
    if (m_scanSpec.GetWidth() == 0) return coarsest;
    return coarsest * m_scanSpec.GetResolution() / (GetSensor().pixels / GetTake(takeIndex));
}

bool CScannerSCSI::CanReachScale(std::int32_t resolution) {
    const CImageDescription& description = Describe();
    const CFrameManager& frames = GetFrameManager();
    if (!GetVariantFlag() || frames.IsReflective(description.GetFrame())) return false;
    const std::int32_t highest = SaturateToInt(
        GetFullResolution(description.GetFrame(), description.GetFrameVariant()) * kZoomReserve);
    const std::int32_t lowest = SaturateToInt(
        GetMinHolderResolution(frames.GetCategory(description.GetFrame())) - kResolutionTolerance);
    const std::int64_t wanted = SaturateToInt(description.GetZoom() * resolution / 100 + 0.5);
    for (std::int32_t takeIndex = GetTakeIndex(static_cast<float>(highest)); takeIndex >= 1; --takeIndex) {
        const std::int64_t optical = wanted * GetTake(takeIndex);
        if (optical >= lowest && optical <= highest) return true;
    }
    return false;
}

std::int32_t CScannerSCSI::EstimateScanDuration(const CImageDescription* description,
                                                std::int64_t outputBytes) {
    const CImageDescription& chosen = Describe(description);
    const double take = GetTakeFactor(false, &chosen);
    if (!HasModePages())
        return SaturateToInt(chosen.GetOutputHeight() * 0.09 / take + outputBytes * 0.000002 + 5);

    const double resolution = GetFrameOpticalResolution(&chosen);
    const double length = chosen.GetCropHeight() * (m_model == kScannerT40 ? 2 : 1);
    const double lines = length * resolution / (take * kCentimetresPerInch);
    if (m_model == kScannerT20) return SaturateToInt(0.05 / take * lines + 13);
    const double slowness = (IsModel({kScannerT70, kScannerTQ}) ? 0.06 : 0.125) / 17000;
    return SaturateToInt(std::min(resolution, 3400.0) / take * slowness * lines + 13);
}

// --- The window on the sensor ---

// At true resolution the sensor covers more than the frame, which then lies around the sensor's centre.
std::int32_t CScannerSCSI::GetFrameCropOffset() {
    if (!IsHighResolutionMode() || m_model == kScannerTQ) return 0;
    const double covered = GetMaxWidth(true);
    return SaturateToInt((covered - GetMaxWidth()) / covered * GetOpticsTable().GetSensorCentre() /
                         GetTakeFactor(false));
}

// --- The frame's motor positions ---

bool CScannerSCSI::IsReflectiveHolder() const {
    return m_kind == ScannerKind::kFlatbed && m_formatKind == kCategoryFlatbed;
}

// The nominal position lies inside the holder, where calibration targets are.
void CScannerSCSI::SetStartPosition(bool nominal) {
    const std::int32_t nominalOffset = IsReflectiveHolder() ? 42000 : 12000;
    m_startPosition =
        GetOpticsTable().GetStartPosition(m_formatKind) + (nominal ? nominalOffset : m_drumOffset);
}

void CScannerSCSI::SetOptics(float resolution) {
    m_opticResolution = resolution;
    m_positions = GetOpticsTable().GetPositions(m_kind == ScannerKind::kDrum ? kCategoryFilm : m_formatKind,
                                                resolution);
}

void CScannerSCSI::ApplyDescreen() {
    m_positions = GetOpticsTable().Defocus(m_positions, m_opticResolution, Describe().GetDescreen());
}

void CScannerSCSI::SetFrame(FrameId frameId, std::int32_t variant, bool keep) {
    const CFrameManager& frames = GetFrameManager();
    m_isReflective = frames.IsReflective(frameId);
    m_formatKind = frames.GetCategory(frameId);
    SetStartPosition(keep);
    CImageDescription description = Describe();
    description.SetFrame(frameId, static_cast<std::int8_t>(variant));
    SetOptics(GetFrameOpticalResolution(&description));
    if (keep) return;

    ApplyDescreen();
    std::int32_t shift = m_focusResult;
    // A mounted slide, and a 35 mm strip in its holder, lie nearer to the lens than the calibration target.
    const FrameId holder = frames.GetHolderKind(frameId);
    if (holder == kFrameOlderSlide || holder == kFrameSlide || holder == kFrameFeeder) shift -= 12000;
    const FrameId resolved = frames.ResolveFrameId(frameId, variant);
    const bool isStrip = resolved == kFrame24x36 || resolved == kFrame24x36x2 || resolved == kFrame24x36x4;
    if (isStrip && GetDebugValue(DebugValue::kServiceMode) != 1) shift -= 1000;
    m_positions.focus += shift;
    m_positions.zoom += shift;
}
