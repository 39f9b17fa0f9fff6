// Telling a back which live picture to send.
#include <algorithm>

#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/vendor_opcodes.h"
#include "engine/pipeline/live_video/live_video_params.h"

std::uint16_t CCameraBackProtocol::EncodeGain(double gain) {
    if (!(gain > 1)) return 0;
    return static_cast<std::uint16_t>(std::min((gain - 1) * 1024 / 9 + 0.5, 1023.0));
}

std::uint16_t CCameraBackProtocol::EncodeOffset(double offset) {
    const std::uint16_t range = offset < -450 ? 3 : offset < -250 ? 2 : offset > 250 ? 1 : 0;
    static constexpr double rangeOffsets[] = {0, 200, -200, -400};
    const double steps = (offset - rangeOffsets[range]) * 128 / 300;
    const auto magnitude = static_cast<std::uint16_t>(std::min(127.0, std::abs(steps)));
    return static_cast<std::uint16_t>(range << 8 | (steps < 0 ? 0x80 : 0) | magnitude);
}

BackResult CCameraBackProtocol::SetupLiveVideo(CLiveVideoParams& params) {
    if (!HasLiveVideo()) return BackResult::kNotSupported;
    return Is(BackType::kOld) ? SetupOldLiveVideo(params) : SetupBankLiveVideo(params);
}

BackResult CCameraBackProtocol::SetupOldLiveVideo(CLiveVideoParams& params) {
    // The amplifier gives up to 10; each shift of the digits doubles that.
    double gain = params.exposure;
    std::uint8_t shifts = 0;
    for (; gain > 10 && shifts < 7; ++shifts)
        gain /= 2;

    std::array<std::uint8_t, 32> block{2, 0, 2};
    if (params.subsampleFactor >= 2) block[2] = (params.subsampleFactor & 0x3F) | 0x80;
    WriteLittleEndian(block, 3, 2, params.rowOrigin);
    WriteLittleEndian(block, 5, 2, params.columnOrigin);
    WriteLittleEndian(block, 7, 2, params.rowOrigin + params.rows);
    WriteLittleEndian(block, 9, 2, params.columnOrigin + params.columns);
    block[14] = shifts;
    WriteLittleEndian(block, 15, 2, EncodeGain(gain));
    WriteLittleEndian(block, 17, 2,
                      EncodeOffset((DecodeOffset() / GetLevelFactor() + params.levelValue) * gain));
    WriteLittleEndian(block, 20, 2, params.integrationTime);
    return SendNumberedCommand(kOldLiveVideoSetup, block);
}

BackResult CCameraBackProtocol::SetupBankLiveVideo(CLiveVideoParams& params) {
    // The sensor begins with lines that no picture shows.
    constexpr std::int32_t hiddenLines = 34;
    CModePageLiveVideo page;
    BackResult result = ReadModePage(page);
    if (result != BackResult::kOK) return result;

    const std::int32_t factor = params.subsampleFactor;
    const bool hasCells = factor >= 2 && params.binned;
    const std::int32_t top = params.rowOrigin + hiddenLines;
    page.Set(page.kImageType, hasCells      ? page.kSubsampledCells
                              : factor >= 2 ? page.kSubsampled
                                            : page.kFullResolution);
    page.Set(page.kCrop, top, 0);
    page.Set(page.kCrop, top + factor * params.rows, 1);
    page.Set(page.kCrop, params.columnOrigin, 2);
    page.Set(page.kCrop, params.columnOrigin + factor * params.columns, 3);
    page.Set(page.kSubsamplingCount, hasCells ? 2 * factor : factor);
    page.Set(page.kExposureTime, params.integrationTime);
    result = WriteModePage(page);
    m_liveVideoArmed = true;
    if (result == BackResult::kOK) result = ReadModePage(page);
    if (result != BackResult::kOK) return result;

    params.frameBytes =
        static_cast<std::int32_t>(std::min<std::uint32_t>(page.Get(page.kPictuteByteSize), INT32_MAX));
    params.rowStride = page.Get(page.kPixelsPerLine);
    params.referenceRow = page.Get(page.kImageLines);
    params.hasReferenceRow = page.Get(page.kDarkLines) != 0;
    return result;
}

BackResult CCameraBackProtocol::StartLiveVideo(bool on) {
    if (!HasLiveVideo()) return BackResult::kNotSupported;
    if (Is(BackType::kOld)) return ShotDone(on ? kSequenceLiveVideo : kSequenceEnd);
    m_events.liveVideoReady = m_liveVideoArmed = false;
    if (!on) {
        const BackResult stopped = SetLiveVideoMode(false);
        const BackResult written = WriteSequenceType(CModePageCapture::kIdle);
        return stopped == BackResult::kOK ? written : stopped;
    }
    if (const BackResult result = WriteSequenceType(CModePageCapture::kLiveVideo); result != BackResult::kOK)
        return result;
    Wait(50);
    return SetLiveVideoMode(true);
}

BackResult CCameraBackProtocol::SetLiveVideoMode(bool on) {
    if (!Is(BackType::kBank)) return BackResult::kNotSupported;
    BackResult result = SendVendorCommand({kOpLiveVideo, 0, on});
    if (result == BackResult::kOK && !on && HasFirmware(144)) result = WaitUntilReady(7000);
    return result == BackResult::kOK ? result : BackResult::kFailed;
}
