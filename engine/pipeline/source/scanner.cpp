/*
 * Gives a source the answers that need no device access: where the crop starts, how large a
 * preview gets, which resolutions count as takes, and which names and texts go with it. Methods
 * that accept a description resolve it through Describe, so a null argument falls back to the
 * current one. The limits for resolution and zoom both start from the finest take and divide by
 * the other quantity. SetPreviewSize and MakePreviewScanSpec share m_scanSpec, which GetSpecLines
 * and GetSpecPixels read back.
 */
#include "engine/pipeline/source/scanner.h"

#include <algorithm>
#include <cmath>

#include "common/saturate.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"

namespace {

// The two numbers belong to different catalogue groups, kMessScanner and kMessDeviceStuff.
constexpr std::int32_t kScanFailedText = 10;
constexpr std::int32_t kVirtualScannerText = 11;

}  // namespace

// The result is a reference, so it lives no longer than the argument or the current description;
// only the default object is permanent.
const CImageDescription& CScanner::Describe(const CImageDescription* description) const {
    static const CImageDescription defaults;
    if (description) return *description;
    return m_description ? *m_description : defaults;
}

// --- The area ---

std::int32_t CScanner::GetLeftOffset() {
    if (m_noOffsets) return 0;
    const CImageDescription& description = Describe();
    // Mirrored lines start at the far edge, so the distance is measured from there: a width of 6
    // cm and a right crop edge at 5 cm leave 1 cm, which is 100 pixels at 254 per inch.
    const float left = IsMirrored() ? GetMaxWidth() - description.GetCropRight() : description.GetCropLeft();
    return SaturateToInt(std::floor(left * description.GetEffectiveResolution() / kCentimetresPerInch + 0.5));
}

std::int32_t CScanner::GetTopOffset() {
    if (m_noOffsets) return 0;
    const CImageDescription& description = Describe();
    return SaturateToInt(
        description.GetEffectiveResolution() * description.GetCropTop() / kCentimetresPerInch + 0.5);
}

void CScanner::SetPreviewSize(std::uint16_t width, std::uint16_t height) {
    // Later calls of MakePreviewScanSpec start from this width too, in place of the initial 900.
    m_previewBase = width;
    m_scanSpec = CScanSpec(width, width, height);
}

CScanSpec CScanner::MakePreviewScanSpec(std::uint32_t pixelLimit) {
    const std::uint32_t width = m_previewBase;
    const float fullWidth = GetMaxWidth();
    // A source without a width gets a square preview. Otherwise a 6 by 9 cm area and the base of
    // 900 give 1350 lines.
    const float ratio = fullWidth > 0 ? GetMaxHeight() / fullWidth : 1.0f;
    const auto height = static_cast<std::uint32_t>(std::max(std::lround(ratio * width), 1L));
    CScanSpec spec(width, width, height);
    if (spec.GetPixelCount() > pixelLimit) spec.FitPixelCount(pixelLimit);

    // The long side of the most elongated frame, which the preview's view has room for.
    constexpr float shortSide = 748;
    constexpr std::uint32_t largestSide = 4000;
    std::uint32_t sideLimit = 3900;
    if (m_description) {
        // An aspect ratio of 1.5 gives 1122 and one of 6 would give 4488, which is cut to 4000.
        // Without a description the limit stays at 3900.
        const long longSide = std::lround(GetFrameManager().GetMaxAspectRatio() * shortSide);
        sideLimit = std::min(static_cast<std::uint32_t>(longSide), largestSide);
    }
    spec.FitLongSide(sideLimit);
    m_scanSpec = spec;
    return spec;
}

// --- Takes ---

float CScanner::GetTakeResolution(std::int32_t index, const CImageDescription*) {
    // Each index below m_takeCount gets the same resolution and the description is ignored, so a
    // source with several different takes has to override this.
    return index < m_takeCount ? ChooseScanResolution() : 0.0f;
}

// The aperture code stands where a variant is expected. It names no position of a built-in holder, so the
// frame itself counts.
std::int32_t CScanner::CountOfferedTakes() {
    return GetTakeCount(Describe().GetFrame(), Describe().GetAperture());
}

bool CScanner::IsTakeResolution(std::int32_t resolution) {
    const std::int32_t count = CountOfferedTakes();
    for (std::int32_t index = 0; index < count; ++index) {
        // Zoom is in per cent: an output of 2000 at zoom 200 needs 4000 pixels per inch, and a
        // take of 4000 gives a ratio of 1. One per cent of deviation is tolerated, because rounded
        // resolutions rarely match exactly.
        const float ratio = Describe().GetZoom() * resolution / (GetTakeResolution(index) * 100);
        if (ratio > 0.99f && ratio < 1.01f) return true;
    }
    return false;
}

bool CScanner::ResizeLevelAffectsTake(const CImageDescription* description) {
    // The levels are tried on a copy, so the caller's description stays as it is.
    CImageDescription trial = Describe(description);
    const auto takeAt = [&](ResizeLevel level) {
        trial.SetResizeLevel(level);
        return GetTakeFactor(false, &trial);
    };
    const std::int32_t usual = takeAt(kResizeQuality);
    // With the inherited GetTakeFactor, which answers 1 for any level, this is false.
    return takeAt(kResizeTrueResolution) != usual || takeAt(kResizeSpeed) != usual;
}

// Twice the finest take, except at true resolution, where nothing is interpolated.
std::int32_t CScanner::GetMaxEffectiveResolution(const CImageDescription& description) {
    CImageDescription plain = description;
    std::int32_t enlargement = 2;
    if (plain.GetResizeLevel() == kResizeTrueResolution) {
        plain.SetResizeLevel(kResizeQuality);
        // The factor drops to 1 only for variant optics and a frame that isn't reflective. A
        // finest take of 4000 then gives 4000, in the other cases 8000.
        if (GetVariantFlag() && !GetFrameManager().IsReflective(plain.GetFrame())) enlargement = 1;
    }
    return SaturateToInt(enlargement * std::round(GetTakeResolution(0, &plain)));
}

std::int32_t CScanner::GetMaxResolution(const CImageDescription* description) {
    if (!description && !m_description) return 20000;
    const CImageDescription& chosen = Describe(description);
    // An effective limit of 8000 at zoom 200 leaves 4000 for the output.
    return SaturateToInt(GetMaxEffectiveResolution(chosen) * 100.0 / chosen.GetZoom() + 0.005);
}

std::int32_t CScanner::GetMaxScale(const CImageDescription* description) {
    if (!description && !m_description) return 20000;
    const CImageDescription& chosen = Describe(description);
    // The same limit of 8000 at an output resolution of 400 allows a zoom of 2000. A resolution
    // below 1 counts as 1, which keeps the divisor positive.
    return SaturateToInt(GetMaxEffectiveResolution(chosen) * 100.0 /
                         std::max<int>(chosen.GetResolution(), 1));
}

float CScanner::GetMinHolderResolution(FrameCategory category) const {
    return GetScannerModel(m_model).GetRange(category).lowest;
}

// --- Names and texts ---

std::string CScanner::GetDeviceProfileName(const std::string& baseName, const char* variant) const {
    // Null and empty differ: null asks for the plain name, empty yields no name. Null must be
    // handled first, since the next line dereferences the pointer.
    if (!variant) return "Sc" + baseName;
    if (!*variant || GetCatalogueText(kMessDeviceStuff, kVirtualScannerText) == variant) return {};
    return "Sc" + baseName + " " + variant;
}

std::string CScanner::GetScanErrorText(ScanStatus status) {
    const auto code = static_cast<std::int32_t>(status);
    // Negative codes share one text that carries the number, while codes from 2 up are themselves
    // the numbers of their texts.
    if (code < 0) return GetCatalogueText(kMessScanner, kScanFailedText, {std::to_string(code)});
    return code >= 2 ? GetCatalogueText(kMessScannerErrors, code) : std::string();
}
