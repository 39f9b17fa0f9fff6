// The windows and levels of the live picture.
#include <algorithm>

#include "engine/camera/device/camera_switches.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

constexpr std::int32_t kSmallestWindow = 64;
constexpr std::size_t kLevelParameter = 2;

enum Capability : std::uint16_t { kUnbinned = 0x01, kBinsUpTo15 = 0x40, kBinsUpTo255 = 0x80 };

std::int16_t ToInt16(std::int32_t value) {
    return static_cast<std::int16_t>(std::clamp(value, 0, 32767));
}

bool IsInside(const LiveVideoRequest& request, const RawFrame& frame) {
    return request.rows >= 1 && request.columns >= 1 && request.firstRow >= 0 && request.firstColumn >= 0 &&
           request.firstRow <= frame.ActiveHeight() - kSmallestWindow &&
           request.firstColumn <= frame.ActiveWidth() - kSmallestWindow;
}

void SetWindow(CLiveVideoParams& params, const LiveVideoRequest& request, const RawFrame& frame) {
    const std::int32_t binning = request.binning;
    const bool isWhole = binning > 1;
    params.rowOrigin = isWhole ? 0 : ToInt16(request.firstRow & ~3);
    params.columnOrigin = isWhole ? 0 : ToInt16(request.firstColumn & ~3);
    params.rows = ToInt16(isWhole ? (frame.ActiveHeight() - 1) / binning : request.rows);
    params.columns = ToInt16(isWhole ? ((frame.ActiveWidth() - 1) / binning + 1) & ~1 : request.columns);
    params.subsampleFactor = static_cast<std::uint8_t>(binning);
}

bool IsSixteenBit(const CLiveVideoParams& params) {
    return params.kind == CLiveVideoParams::kSixteenBit;
}

}  // namespace

CBackLiveVideo::CBackLiveVideo(CCamera& camera) : m_camera(camera) {}

bool CBackLiveVideo::IsBankBack() const {
    return GetBack().GetBackType() == BackType::kBank;
}

void CBackLiveVideo::InitGeometry() {
    constexpr std::int32_t binning = 7;
    constexpr std::int16_t detailSize = 256;
    const CRawProcessor* processor = m_camera.GetRawProcessor();
    const RawFrame frame = processor ? processor->GetFrame() : RawFrame{.width = 3072, .height = 2048};

    auto& [overview, detail] = m_settings;
    overview = {};
    overview.rowOrigin = ToInt16(frame.topMargin);
    overview.columnOrigin = ToInt16(frame.leftMargin);
    overview.rows = ToInt16(frame.ActiveHeight() / binning);
    overview.columns = ToInt16(frame.ActiveWidth() / binning);
    overview.subsampleFactor = binning;
    if (IsBankBack()) {
        constexpr std::int32_t block = CCameraBackProtocol::kBankBlockSize;
        overview.referenceRow = overview.rows;
        overview.hasReferenceRow = true;
        overview.rowStride = ToInt16(frame.ActiveWidth());
        overview.frameBytes = ((overview.rows + 1) * frame.ActiveWidth() * 2 + block - 1) / block * block;
    }
    detail = overview;
    detail.rows = detail.columns = detailSize;
    detail.subsampleFactor = 1;
    detail.rowOrigin = ToInt16((frame.topMargin + frame.EndRow() - detailSize) / 2);
    detail.columnOrigin = ToInt16((frame.leftMargin + frame.EndColumn() - detailSize) / 2);
    m_refusesEvenBinning = false;
    m_settingsChanged = true;
}

bool CBackLiveVideo::AllowsBinning(std::int32_t binning) const {
    const std::uint16_t capabilities = GetBack().GetLiveVideoCapabilities();
    if (binning <= 1) return binning == 1 && capabilities & kUnbinned;
    if (capabilities & kBinsUpTo255) return binning <= 255;
    return capabilities & kBinsUpTo15 && binning <= 15 && !(binning % 2 == 0 && m_refusesEvenBinning);
}

bool CBackLiveVideo::Configure(const LiveVideoRequest& request) {
    const CRawProcessor* processor = m_camera.GetRawProcessor();
    if (!processor || !gCameraPreferences || !AllowsBinning(request.binning)) return false;
    const RawFrame& frame = processor->GetFrame();
    if (!IsInside(request, frame)) return false;

    // A chunk that is under way belongs to the old window.
    StopLiveTransfer();
    CLiveVideoParams& params = m_settings[request.detail];
    SetWindow(params, request, frame);
    std::int16_t& levelOffset = gCameraPreferences->m_anBackParams[kLevelParameter];
    if (GetBack().GetVariantCode() == kSensor22M) levelOffset = 500;
    params.integrationTime = ToInt16((frame.ActiveHeight() - 2048) / 15 + levelOffset);
    IsBankBack() ? SetUpBankPicture(params, request.detail) : SetUpOldPicture(params, request);
    SendSettings(request.detail);
    return true;
}

void CBackLiveVideo::SetUpBankPicture(CLiveVideoParams& params, bool detail) {
    params.kind = CLiveVideoParams::kSixteenBit;
    params.binned = params.subsampleFactor % 2 == 0;
    params.rotation =
        m_isOn ? m_settings[!detail].rotation
               : ToInt16(static_cast<std::int32_t>((GetBack().GetOrientation() + 405) / 90) % 4 * 90);
}

void CBackLiveVideo::SetUpOldPicture(CLiveVideoParams& params, const LiveVideoRequest& request) {
    params.rotation = request.angle;
    params.margins = {};
    params.kind = CLiveVideoParams::kSmearCorrected;
    if (request.firstRow > 10 && request.binning == 1) {
        params.kind = CLiveVideoParams::kPlain;
    } else if (GetBack().GetVariantCode() == kSensorOld16M) {
        params.kind = GetBack().GetControllerFirmware() < 6033 ? CLiveVideoParams::kPlain
                                                               : CLiveVideoParams::kReferenceRow;
    }
    // The exposure of a frame, in the times that it takes to read one line.
    const std::int32_t clocks =
        3 * params.columns + (request.binning > 1 ? 6 : 3) * m_camera.GetRawProcessor()->GetWidth();
    params.smear = params.integrationTime * 1000 / (10 * request.binning + clocks / 32);
    if (request.detail) return;
    m_correction.SetOffsetRange(-700.0, 500.0);
    m_correction.SetExposureRange(1.0, 10.0, 7);
    m_correction.SetExposure(params.exposure = 10.0);
}

void CBackLiveVideo::SendSettings(bool detail) {
    StopLiveTransfer();
    CLiveVideoParams& params = m_settings[detail];
    // The white balance that was picked in one window is that of both.
    params.gains = m_settings[m_detailConfigured].gains;
    m_settingsChanged = GetBack().SetupLiveVideo(params) != BackResult::kOK;
    SetupLiveVideoCorrection(params, m_correction);
    m_detailConfigured = detail;
    m_skipNextFrame = IsSixteenBit(params) && m_isOn;
}

void CBackLiveVideo::SetAngle(std::int16_t angle) {
    for (CLiveVideoParams& params : m_settings)
        params.rotation = angle;
}

void CBackLiveVideo::SetColor(bool color) {
    for (CLiveVideoParams& params : m_settings)
        params.color = color;
    SetupLiveVideoCorrection(m_settings[m_detailConfigured], m_correction);
}

void CBackLiveVideo::SetLiveEvenBinning(bool allowed, bool detail) {
    m_refusesEvenBinning = !allowed;
    // The other window's correction is set up when its turn comes.
    if (detail == m_detailConfigured) SetupLiveVideoCorrection(m_settings[detail], m_correction);
}

CCamera::Gains CBackLiveVideo::SetLiveNeutralPoint(std::int32_t x, std::int32_t y) {
    CLiveVideoParams& params = m_settings[m_detailConfigured];
    if (m_settingsChanged) return params.gains;
    m_correction.MeasureWhiteBalance(x, y);
    std::ranges::transform(m_correction.GetGains(), params.gains.begin(),
                           [](std::int32_t gain) { return gain / 256.0f; });
    m_correction.SetWhiteBalanceTarget(&params.gains);
    return params.gains;
}

void CBackLiveVideo::SetLiveMeasurePoint(std::int32_t x, std::int32_t y) {
    constexpr std::int32_t radius = 20;
    x = std::min(std::max(x, radius), m_correction.GetWidth() - radius);
    y = std::min(std::max(y, radius), m_correction.GetHeight() - radius);
    m_correction.SetMeteringWindow({y - radius, x - radius, y + radius, x + radius});
}

double CBackLiveVideo::GetLiveValueAt(std::int32_t x, std::int32_t y) {
    const CLiveVideoParams& params = m_settings[m_detailConfigured];
    const std::span<std::uint8_t> frame = GetFrameMemory(!m_fillsSecondHalf);
    if (frame.empty() || m_settingsChanged) return 0;
    x -= params.columnOrigin;
    y -= params.rowOrigin;
    if (!IsSixteenBit(params)) return m_correction.MeasureFocus(x, y, frame.data());
    return m_correction.MeasureFocus16(reinterpret_cast<const std::uint16_t*>(frame.data()), x, y);
}

void CBackLiveVideo::SetNeutralValues(const LiveExposure& exposure) {
    if (std::ranges::any_of(m_settings, IsSixteenBit)) return;
    for (CLiveVideoParams& params : m_settings) {
        params.exposure = exposure.gain;
        params.levelValue = exposure.level;
    }
    m_settings[0].automaticExposure = exposure.automatic;
    m_settings[1].automaticExposure = true;
    m_settingsChanged = true;
}

LiveExposure CBackLiveVideo::GetLiveExposure() const {
    const CLiveVideoParams& overview = m_settings[0];
    if (IsSixteenBit(overview)) return {};
    return {overview.automaticExposure, overview.exposure, overview.levelValue};
}
