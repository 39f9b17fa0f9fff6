/*
 * Copies the state of a capture between the raw processor and the record stored with it. Restoring
 * begins with the frame, so that a record whose frame does not fit is turned away before anything
 * has changed; the shot, dark statistics, gains and colours follow. The camera's way in checks the
 * record's version, hands out the codes and then takes the same restoring path. Of the channel
 * means, a record carries one set, that of the current shot index.
 */
#include "engine/rawprocessing/processor_records.h"

#include <algorithm>

#include "engine/colour/maths/color_matrix.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

std::array<std::int8_t, 32> GetShotSteps(const CRawProcessor& processor) {
    const std::span<const ShotOffset> offsets =
        processor.GetShotOffsets(MultiShotKindOf(processor.GetShotCount()));
    std::array<std::int8_t, 32> steps{};
    // A shot takes two entries, so the 32 have room for 16 shots. Four offsets fill entries 0 to
    // 7, and whatever is not filled stays zero.
    for (std::size_t shot = 0; shot < std::min(offsets.size(), steps.size() / 2); ++shot) {
        steps[2 * shot] = offsets[shot].x;
        steps[2 * shot + 1] = offsets[shot].y;
    }
    return steps;
}

}  // namespace

void FillFromProcessor(CRawImageBufferInfo& info, const CRawProcessor& processor) {
    const RawFrame& frame = processor.GetFrame();
    info.m_nFormatVersion = CRawImageBufferInfo::kFormatVersion;
    info.m_nWidth = frame.width;
    info.m_nHeight = frame.height;
    info.m_nLeft = frame.leftMargin;
    info.m_nRight = frame.rightMargin;
    info.m_nTop = frame.topMargin;
    info.m_nBottom = frame.bottomMargin;
    info.m_nShotKind = static_cast<std::int16_t>(processor.GetShotCount());
    info.m_nVariant = static_cast<std::int16_t>(processor.GetShotIndex());
    if (const ChannelLevels* const sums = processor.GetShotSums(processor.GetShotIndex())) {
        std::ranges::copy(*sums, info.m_nVariantValue.begin());
    }
    info.SetShotSteps(GetShotSteps(processor));
    info.m_nProcParamA = processor.GetDarkMean();
    // A noise above 32767 turns negative here, and the cast in ApplyToProcessor brings it back:
    // 40000 is stored as -25536 and read as 40000.
    info.m_nProcParamB = static_cast<std::int16_t>(processor.GetDarkNoise());
    info.SetGains(processor.GetGains());
    info.m_fLevel = CColorVector(processor.GetPreviewGains()).ToFloats();
    if (const CRawColorCorrection* const correction = processor.GetColorCorrection())
        info.m_ColorInfo.FillFrom(*correction);
}

bool ApplyToProcessor(const CRawImageBufferInfo& info, CRawProcessor& processor, bool useStored) {
    if (!processor.SetFrame(
            {info.m_nWidth, info.m_nHeight, info.m_nLeft, info.m_nRight, info.m_nTop, info.m_nBottom})) {
        return false;
    }
    processor.SetShotCount(info.m_nShotKind);
    // Must come before the sums are set: the index is clamped, and they are filed under the
    // clamped one. A stored 20 becomes 15, and the sums go to shot 15.
    processor.SetShotIndex(info.m_nVariant);
    ChannelLevels sums;
    std::ranges::copy(info.m_nVariantValue, sums.begin());
    processor.SetShotSums(processor.GetShotIndex(), sums);
    if (info.AreProcParamsTrusted(useStored)) {
        processor.SetDarkStatistics(info.m_nProcParamA, static_cast<std::uint16_t>(info.m_nProcParamB));
    } else {
        processor.SetDarkStatistics(0, 0);
    }
    processor.SetGains(info.GetGains());
    processor.SetPreviewGains(CColorVector(info.m_fLevel).GetValues());
    CRawColorCorrection* const correction = processor.GetColorCorrection();
    return correction && info.m_ColorInfo.ApplyTo(*correction, useStored);
}

bool ApplyToCamera(const CRawCaptureInfo& info, CRawProcessor& processor, CaptureCodes& codes) {
    if (info.m_nFormatVersion < CRawCaptureInfo::kOldestUsableVersion) return false;
    // Assigned before the processor is restored, so the caller has the new codes even when
    // ApplyToProcessor then returns false.
    codes = {info.m_nBodyCode, info.m_nShutterCode, info.m_nApertureCode, info.m_nShutterCode2,
             info.m_nFlags};
    constexpr std::int32_t oldLargeSensorClass = 3;
    return ApplyToProcessor(info.m_BufferInfo, processor, info.m_nBackClass == oldLargeSensorClass);
}
