// Reading the frames of the live picture.
#include <algorithm>
#include <cstdio>

#include "engine/camera/device/camera_switches.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

constexpr std::uint32_t kChunkTimeOut = 5000;

}  // namespace

std::uint8_t* CBackLiveVideo::PixelWriter::PutPixel(std::uint8_t* destination, std::uint8_t red,
                                                    std::uint8_t green, std::uint8_t blue) const {
    const std::uint8_t pixel[] = {blue, green, red, 0};
    return std::ranges::copy(pixel, destination).out;
}

bool CBackLiveVideo::SwitchOn() {
    (void)SwitchOff();
    m_nLastFrameTicks.reset();
    // The video would make an old back forget what was just taken at the camera.
    if (IsBackSimulated() || (m_camera.IsOldBack() && m_camera.HasPictureOfCamera())) return false;
    if (m_camera.BodyHasApertureControl()) (void)GetBack().SetAperture(m_camera.GetLiveAperture(), true);
    // An old back counts the frames with them.
    m_picturesAtStart = IsBankBack() ? m_camera.CountWaitingPictures() : 0;
    return m_isOn = GetBack().StartLiveVideo(true) == BackResult::kOK;
}

bool CBackLiveVideo::HasNewPicture() const {
    return m_isOn && IsBankBack() && !GetBack().IsBusy() &&
           m_camera.CountWaitingPictures() > m_picturesAtStart;
}

bool CBackLiveVideo::SwitchOff() {
    m_fillsSecondHalf = false;
    if (!std::exchange(m_isOn, false)) return true;
    StopLiveTransfer();
    (void)GetBack().StartLiveVideo(false);
    return GetBack().SetAperture(m_camera.GetChosenAperture(), true) == BackResult::kOK && GetBack().IsIdle();
}

void CBackLiveVideo::StopLiveTransfer() {
    if (std::exchange(m_transfer, Transfer::kNone) != Transfer::kReading) return;
    (void)GetBack().Finish(BackResult::kRunning, kChunkTimeOut);
    (void)GetBack().CloseTransfer();
}

void CBackLiveVideo::Restart() {
    StopLiveTransfer();
    (void)GetBack().StartLiveVideo(false);
    GetBack().Wait(300);
    (void)GetBack().SetAperture(m_camera.GetLiveAperture(), true);
    m_isOn = GetBack().StartLiveVideo(true) == BackResult::kOK;
}

std::span<std::uint8_t> CBackLiveVideo::GetFrameMemory(bool secondHalf) const {
    const CLiveVideoParams& params = m_settings[m_detailConfigured];
    // Even, so that the second frame's samples are aligned too.
    const std::size_t size = params.kind == CLiveVideoParams::kSixteenBit
                                 ? std::size_t(params.frameBytes) / 2 * 2
                                 : std::size_t(params.rows) * params.columns;
    CRawProcessor* processor = m_camera.GetRawProcessor();
    if (!processor || size > processor->GetRawPlane().size_bytes() / 2) return {};
    return AsBytes(processor->GetRawPlane()).subspan(secondHalf ? size : 0, size);
}

LiveFrame CBackLiveVideo::ReadFrame(const CPlanesLease& planes, bool detail, std::uint8_t* output,
                                    std::int32_t stride, std::string* rateText) {
    if (detail != m_detailConfigured || m_settingsChanged) SendSettings(detail);
    const std::size_t frameSize = GetFrameMemory(false).size();
    if (frameSize == 0 || m_settingsChanged) return LiveFrame::kNothingNew;

    if (m_transfer == Transfer::kNone) {
        if (!(m_isOn || m_camera.SwitchLiveVideoOn(planes)) || !GetBack().IsExposureStarted())
            return LiveFrame::kNothingNew;
        m_bytesRequested = 0;
    } else if (GetBack().IsBusy()) {
        return LiveFrame::kNothingNew;
    } else if (GetBack().Finish(BackResult::kRunning, kChunkTimeOut) != BackResult::kOK) {
        AbandonFrame();
        return LiveFrame::kNothingNew;
    }
    if (m_bytesRequested >= frameSize) return FinishFrame(output, stride, rateText);
    ReadNextChunk();
    return LiveFrame::kNothingNew;
}

void CBackLiveVideo::ReadNextChunk() {
    const std::span<std::uint8_t> rest = GetFrameMemory(m_fillsSecondHalf).subspan(m_bytesRequested);
    const auto chunk = rest.first(std::min<std::size_t>(rest.size(), GetBack().GetMaxTransferSize()));
    std::uint32_t length = 0;
    const BackResult result =
        GetBack().ReadImageData(chunk, {.first = m_bytesRequested == 0, .async = true}, length);
    m_bytesRequested += chunk.size();
    m_transfer = IsAccepted(result) && !chunk.empty() ? Transfer::kReading : Transfer::kNone;
    if (!IsAccepted(result)) AbandonFrame();
}

// A frame with a hole is not shown, and a bank back announces no other one until it has been read.
void CBackLiveVideo::AbandonFrame() {
    ++m_failedFrames;
    Restart();
}

LiveFrame CBackLiveVideo::FinishFrame(std::uint8_t* output, std::int32_t stride, std::string* rateText) {
    const std::span<std::uint8_t> frame = GetFrameMemory(m_fillsSecondHalf);
    m_fillsSecondHalf = !m_fillsSecondHalf;
    m_transfer = Transfer::kNone;
    m_failedFrames = 0;
    const bool isClosed = GetBack().CloseTransfer() == BackResult::kOK;
    const bool skip = std::exchange(m_skipNextFrame, false);
    if (output && !skip) ConvertFrame(frame, output, stride);
    MeasureRate(rateText);
    if (isClosed && GetBack().IsExposureStarted()) {
        m_bytesRequested = 0;
        ReadNextChunk();
    }
    return skip ? LiveFrame::kNothingNew : LiveFrame::kConverted;
}

void CBackLiveVideo::ConvertFrame(std::span<std::uint8_t> frame, std::uint8_t* output, std::int32_t stride) {
    CLiveVideoParams& params = m_settings[m_detailConfigured];
    if (params.kind == CLiveVideoParams::kSixteenBit) {
        m_correction.RenderFrame16(output, stride, reinterpret_cast<std::uint16_t*>(frame.data()),
                                   params.subsampleFactor);
    } else if (m_correction.ProcessFrame8(output, stride, frame.data(), m_detailConfigured,
                                          params.automaticExposure) &&
               params.automaticExposure) {
        params.exposure = m_correction.GetExposure();
        (void)GetBack().SetupLiveVideo(params);
    }
}

void CBackLiveVideo::MeasureRate(std::string* rateText) {
    const std::uint32_t now = m_camera.GetMilliseconds();
    if (rateText && m_nLastFrameTicks) {
        char text[32];
        std::snprintf(text, sizeof text, "%.1f fps", 1000.0 / std::max(now - *m_nLastFrameTicks, 1u));
        *rateText = text;
    }
    m_nLastFrameTicks = now;
}
