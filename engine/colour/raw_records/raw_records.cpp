// What the capture records are filled from, and what follows from them.

#include "engine/colour/raw_records/raw_records.h"

#include <algorithm>
#include <cmath>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/colour/raw_records/raw_capture_params.h"
#include "engine/imagemodel/preferences/camera_preferences.h"

namespace {

// Keeps the sums of a few coordinates of a damaged record within 32 bits.
std::int32_t ClampCoordinate(std::int64_t value) {
    constexpr std::int64_t largest = 1 << 27;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, 0, largest));
}

CXRect GetRGBImageRect(const CRawImageBufferInfo& buffer, bool isOnItsSide) {
    const std::int32_t scale = buffer.m_nShotKind > CRawImageBufferInfo::kFourShots ? 2 : 1;
    const std::int32_t width = scale * buffer.GetActiveWidth();
    const std::int32_t height = scale * buffer.GetActiveHeight();
    return isOnItsSide ? CXRect(0, 0, height, width) : CXRect(0, 0, width, height);
}

CXRect GetOutputRect(const CRawCaptureInfo& info) {
    return GetRGBImageRect(info.m_BufferInfo, info.m_fRotation == 90 || info.m_fRotation == 270);
}

// A shutter value, not an index: 30 for about 1/1000 s, and 10 more for each stop.
std::uint8_t ShutterCodeOfTime(double seconds) {
    constexpr double longestOfStop[] = {0.0015, 0.003, 0.005, 0.01, 0.02, 0.04, 0.1, 0.2,
                                        0.4,    0.8,   1.5,   3,    6,    12,   25};
    const auto stop = std::ranges::find_if(longestOfStop, [&](double limit) { return seconds <= limit; });
    return static_cast<std::uint8_t>(30 + 10 * (stop - std::begin(longestOfStop)));
}

std::uint8_t ApertureCodeOfFNumber(std::uint16_t tenths) {
    constexpr int firstOfStop[] = {24, 30, 50, 70, 100, 140, 200, 280, 400, 560, 800};
    return static_cast<std::uint8_t>(
        3 * (std::ranges::upper_bound(firstOfStop, tenths) - std::begin(firstOfStop)));
}

}  // namespace

double ExposureIndexOfGain(double greenGain) {
    const double index = greenGain * 50 / GetCameraPreferences().m_afChannelScale[1];
    return index > 0 ? std::min<double>(index, INT16_MAX) : 0;
}

// --- The colour record ---

void CRawColorCorrectionInfo::InitDefaults() {
    const CCameraPreferences& preferences = GetCameraPreferences();
    *this = {};
    m_nFormatVersion = kFormatVersion;
    m_fGain = {1, 1, 1};
    m_fMatrix = CColorMatrix().ToFloats();
    m_fToneLow = preferences.m_fGammaLow;
    m_fToneHigh = preferences.m_fGammaHigh;
    m_fTonePower = preferences.m_fGammaGamma;
    m_dDesatLow = 0.01;
    m_dDesatHigh = 0.09;
}

void CRawColorCorrectionInfo::InitFromCapture(const std::array<float, 9>& captureMatrix,
                                              const CRawColorCorrection* correction) {
    InitDefaults();
    m_fMatrix = captureMatrix;
    if (correction) FillFrom(*correction);
}

void CRawColorCorrectionInfo::FillFrom(const CRawColorCorrection& correction) {
    m_nFormatVersion = kFormatVersion;
    m_fMatrix = correction.GetMatrix().ToFloats();
    m_fToneLow = static_cast<float>(correction.GetToneLow());
    m_fToneHigh = static_cast<float>(correction.GetToneHigh());
    m_dDesatLow = correction.GetChromaLimits().desatLow;
    m_dDesatHigh = correction.GetChromaLimits().desatHigh;
    m_bReserved = 0;
    m_nReserved = {};
}

bool CRawColorCorrectionInfo::ApplyTo(CRawColorCorrection& correction, bool keepDefaultMatrix) const {
    const CCameraPreferences& preferences = GetCameraPreferences();
    if (preferences.m_bReuseUGain) return true;
    if (m_nFormatVersion < 4) return false;

    correction.SetDesaturationLimits(m_dDesatLow, m_dDesatHigh);
    double distance = 0;
    for (std::size_t i = 0; i < m_fMatrix.size(); ++i) {
        distance += std::fabs(double{m_fMatrix[i]} - preferences.m_aafColorMatrix[0][i]);
    }
    const bool isDefaultMatrix = distance < 0.05;
    if (!(keepDefaultMatrix && isDefaultMatrix)) correction.SetMatrix(m_fMatrix);
    correction.BuildToneTable(m_fToneLow, m_fToneHigh, m_nFormatVersion < 5 ? 1 : m_fTonePower);
    return true;
}

// --- The buffer record ---

std::int32_t CRawImageBufferInfo::GetActiveWidth() const {
    return ClampCoordinate(std::int64_t{m_nWidth} - m_nLeft - m_nRight);
}

std::int32_t CRawImageBufferInfo::GetActiveHeight() const {
    return ClampCoordinate(std::int64_t{m_nHeight} - m_nTop - m_nBottom);
}

bool CRawImageBufferInfo::GetDataSize(std::int32_t& bytes, bool& isRGB, std::int32_t& width,
                                      std::int32_t& height) const {
    if (m_nFormatVersion < 3 || std::min({m_nLeft, m_nRight, m_nTop, m_nBottom}) < 0) return false;
    if (GetActiveWidth() == 0 || GetActiveHeight() == 0) return false;
    const std::int64_t allPixels = std::int64_t{m_nWidth} * m_nHeight;
    if (allPixels > INT32_MAX) return false;
    const std::int64_t pixels = m_nShotKind < kFourShots ? allPixels : GetRGBImageRect(*this, false).Area();
    const std::int64_t size = pixels * (m_nShotKind > kOneShot ? 6 : 2);
    if (size > INT32_MAX) return false;
    bytes = static_cast<std::int32_t>(size);
    isRGB = m_nShotKind > kOneShot;
    width = m_nWidth;
    height = m_nHeight;
    return true;
}

CXRect CRawImageBufferInfo::GetImageRect(float rotation) const {
    if (m_nShotKind == kOneShot) {
        const std::int32_t left = ClampCoordinate(m_nLeft);
        const std::int32_t top = ClampCoordinate(m_nTop);
        return {left, top, left + GetActiveWidth(), top + GetActiveHeight()};
    }
    const bool isUpright = (rotation > -45 && rotation < 45) || (rotation > 135 && rotation < 225);
    return GetRGBImageRect(*this, !isUpright);
}

void CRawImageBufferInfo::SetGains(const std::array<double, 3>& gains) {
    m_fGain = CColorVector(gains).ToFloats();
}

void CRawImageBufferInfo::FillFromTags(const CRawCaptureParams& params) {
    *this = {};
    m_nFormatVersion = kFormatVersion;
    m_nWidth = params.m_nRawWidth;
    m_nHeight = params.m_nRawLength;
    m_nLeft = m_nRight = m_nTop = m_nBottom = 4;
    m_nShotKind = kOneShot;
    m_fGain = params.m_WhiteBalance.ToFloats();
    m_ColorInfo.InitDefaults();
}

void CRawImageBufferInfo::SetShotPositions(const std::array<ShotPosition, 16>& positions) {
    std::array<std::int8_t, 32> steps{};
    for (const std::size_t axis : {0, 1}) {
        const auto coordinate = axis == 0 ? &ShotPosition::x : &ShotPosition::y;
        const auto [lowest, highest] = std::ranges::minmax(positions, {}, coordinate);
        const int range = highest.*coordinate - lowest.*coordinate;
        for (std::size_t shot = 0; shot < positions.size() && range > 0; ++shot) {
            const int step = (positions[shot].*coordinate + range / 6 - lowest.*coordinate) * 3 / range;
            steps[2 * shot + axis] = static_cast<std::int8_t>(std::min(step, 3));
        }
    }
    SetShotSteps(steps);
}

void CRawImageBufferInfo::SetShotSteps(const std::array<std::int8_t, 32>& steps) {
    m_ShotPositions = {};
    for (std::size_t i = 0; i < steps.size(); ++i) {
        m_ShotPositions[i / 4] |= static_cast<std::uint8_t>((steps[i] & 3) << (6 - 2 * (i % 4)));
    }
}

bool CRawImageBufferInfo::AreProcParamsTrusted(bool useStored) const {
    if (m_nFormatVersion != kFormatVersion) return m_nFormatVersion > kFormatVersion && useStored;
    return m_CorrectionState == decltype(m_CorrectionState){} && m_bTrailerA == 0 && m_bTrailerB == 0 &&
           m_fTrailer == decltype(m_fTrailer){};
}

// --- The capture record ---

std::int32_t CRawCaptureInfo::RawBufferOutputWidth() const {
    return GetOutputRect(*this).Width();
}

std::int32_t CRawCaptureInfo::RawBufferOutputHeight() const {
    return GetOutputRect(*this).Height();
}

CXRect CRawCaptureInfo::GetRawRect(const CXRect& output, std::int32_t expand) const {
    const CXRect image = m_BufferInfo.GetImageRect(m_fRotation);
    const auto isAbout = [this](float degrees) {
        return m_fRotation >= degrees - 45 && m_fRotation < degrees + 45;
    };
    CXRect raw;
    // The buffers of several shots are rotated already.
    if (isAbout(0) || m_BufferInfo.m_nShotKind > CRawImageBufferInfo::kOneShot) {
        raw = output;
        raw.Offset(image.m_left, image.m_top);
    } else if (isAbout(90)) {
        raw = {image.m_left + output.m_top, image.m_bottom - output.m_right, image.m_left + output.m_bottom,
               image.m_bottom - output.m_left};
    } else if (isAbout(180)) {
        raw = {image.m_right - output.m_right, image.m_bottom - output.m_bottom,
               image.m_right - output.m_left, image.m_bottom - output.m_top};
    } else if (isAbout(270)) {
        raw = {image.m_right - output.m_bottom, image.m_top + output.m_left, image.m_right - output.m_top,
               image.m_top + output.m_right};
    }
    if (expand <= 0) return raw;
    raw = {raw.m_left - expand, raw.m_top - expand, raw.m_right + expand, raw.m_bottom + expand};
    if (m_BufferInfo.m_nShotKind == CRawImageBufferInfo::kOneShot) return raw;
    return {std::max(raw.m_left, image.m_left), std::max(raw.m_top, image.m_top),
            std::min(raw.m_right, image.m_right), std::min(raw.m_bottom, image.m_bottom)};
}

CRawCaptureInfo CRawCaptureInfoFromTags(const CRawCaptureParams& params) {
    constexpr std::uint8_t editionBody = 133;
    CRawCaptureInfo info;
    info.m_nFormatVersion = CRawCaptureInfo::kFormatVersion;
    info.m_nBodyCode = editionBody;
    info.m_nShutterCode = info.m_nShutterCode2 =
        ShutterCodeOfTime(static_cast<double>(params.m_nExposureNum) / params.m_nExposureDen);
    info.m_nApertureCode = ApertureCodeOfFNumber(params.m_nFNumber10);
    info.m_nFlags = CRawCaptureInfo::kDefaultFlags;
    info.m_nSensorTemperature = 25;
    info.m_nInfoC = info.m_nInfoB = info.m_nInfoD = info.m_nInfoF = 1;
    info.m_nBackSerial = static_cast<std::int32_t>(params.m_nUniqueID1);
    info.m_nCaptureValue = static_cast<std::int32_t>(params.m_nUniqueID2);
    info.m_nBackClass = CRawCaptureInfo::kEditionBackClass;
    info.m_nModelCode = CRawCaptureInfo::kEditionModelCode;
    info.m_nBackRevision = 3;
    info.m_nExposureIndex = params.m_nISO;
    info.m_nColorTemperature = params.m_nColorTemperature;
    info.m_BufferInfo.FillFromTags(params);
    return info;
}
