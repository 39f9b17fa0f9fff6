// The raw processor's colour correction and white balance.
#include <algorithm>
#include <cmath>

#include "engine/colour/maths/lab_converter.h"
#include "engine/colour/raw_correction/sensor_color_corrections.h"
#include "engine/rawprocessing/development/fast_color_path.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/preference_switches.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

constexpr CColorMatrix kBuiltInMatrix = {2.0743,  -1.4432, 0.3689,  -0.2309, 2.0478,
                                         -0.8169, -0.1542, -0.8355, 1.9897};
constexpr double kBuiltInGamma = 1.8;
constexpr CColorMatrix kLuminanceMatrix = {0.6552, 0.1672, 0.1784, 0.2949, 0.3595,
                                           0.3462, 0.1052, -0.222, 1.1175};
constexpr std::int32_t kEditionSensor = 7;

bool IsKind46(std::int32_t sensorKind) {
    return sensorKind == 4 || sensorKind == 6;
}

// The sensor's main matrix; those for strong colours follow it.
const FloatMatrix* MatricesOf(const CCameraPreferences& preferences, std::int32_t sensorKind) {
    return &preferences.m_aafColorMatrix[IsKind46(sensorKind) ? 6 : sensorKind == 3 ? 3 : 0];
}

void SetChromaLimits(CRawColorCorrection& correction, const CCameraPreferences& preferences) {
    correction.SetDesaturationLimits(preferences.m_fToneParam1, preferences.m_fToneParam2);
    correction.SetShadowParameters(preferences.m_afLumaWeights, preferences.m_fColorScale,
                                   preferences.m_fColorParam);
}

void SetFilmCurve(CRawColorCorrection& correction, const CCameraPreferences& preferences) {
    correction.BuildToneTable(preferences.m_fGammaLow, preferences.m_fGammaHigh, preferences.m_fGammaGamma);
}

void ApplyPreferences(CRawColorCorrection& correction, const CCameraPreferences& preferences,
                      std::int32_t sensorKind, bool withExtraMatrix) {
    const FloatMatrix* matrices = MatricesOf(preferences, sensorKind);
    correction.SetMatrix(matrices[0]);
    SetChromaLimits(correction, preferences);
    SetFilmCurve(correction, preferences);
    if (sensorKind == 3) {
        if (preferences.m_nExtraMatrixCount >= 2) correction.SetMatrixB(preferences.m_aafExtraMatrix[1]);
        correction.SetMatrixC(matrices[1]);
    } else {
        correction.SetMatrixB(matrices[1]);
    }
    correction.SetMatrixE(matrices[2]);
    if (IsKind46(sensorKind)) {
        correction.SetMatrixD(matrices[3]);
    } else if (withExtraMatrix) {
        correction.SetMatrixD(preferences.m_aafExtraMatrix[0]);
    }
}

std::unique_ptr<CRawColorCorrection> MakeCorrectionOfSensor(std::int32_t sensorKind) {
    const CCameraPreferences* preferences = gCameraPreferences;
    const CColorMatrix matrix =
        preferences ? CColorMatrix(*MatricesOf(*preferences, sensorKind)) : kBuiltInMatrix;
    const double gamma = preferences ? preferences->m_fGammaLow : kBuiltInGamma;
    if (sensorKind == 1 || sensorKind == 2)
        return std::make_unique<CRawColorCorrectionPhilips>(gamma, matrix);
    if (sensorKind == 3) return std::make_unique<CRawColorCorrectionKodak>(gamma, matrix);
    if (IsKind46(sensorKind) && preferences && preferences->m_bSimpleColorCorrection) {
        auto correction = std::make_unique<CSimpleColorCorrection>(preferences->m_aafExtraMatrix[2], 2.2);
        SetChromaLimits(*correction, *preferences);
        return correction;
    }
    if (IsKind46(sensorKind)) return std::make_unique<CRawColorCorrectionKAF_16802C>(gamma, matrix);
    if (sensorKind == kEditionSensor) {
        auto correction = std::make_unique<CMarloColorCorrection>(CColorMatrix(), 2.0);
        if (preferences) SetFilmCurve(*correction, *preferences);
        return correction;
    }
    return std::make_unique<CRawColorCorrection>(matrix, gamma);
}

}  // namespace

std::unique_ptr<CRawColorCorrection> CreateColorCorrection(std::int32_t sensorKind, double colorTemperature) {
    std::unique_ptr<CRawColorCorrection> correction = MakeCorrectionOfSensor(sensorKind);
    if (gCameraPreferences && !gCameraPreferences->m_bSimpleColorCorrection) {
        if (sensorKind != kEditionSensor)
            ApplyPreferences(*correction, *gCameraPreferences, sensorKind, true);
        correction->SetReferenceTemperature(gCameraPreferences->m_fDefaultColorTemperature);
    }
    correction->AdaptToTemperature(colorTemperature);
    return correction;
}

void CRawProcessor::SetupColorCorrection(std::int32_t sensorKind) {
    m_ColorCorrection = CreateColorCorrection(sensorKind, m_ColorTemperature);
    m_ColorCorrection->AttachInfo(&GetFastColorPath());
    m_LumaChroma = std::make_unique<CLabConverter>();
    m_LumaChroma->SetProductMatrix(m_ColorCorrection->GetMatrix(),
                                   gCameraPreferences ? gCameraPreferences->m_afXYZMatrix : kLuminanceMatrix);
}

void CRawProcessor::ApplyCapturePreferences(std::int32_t sensorKind) {
    if (!gCameraPreferences || !m_ColorCorrection) return;
    const CCameraPreferences& preferences = *gCameraPreferences;
    if (sensorKind != kEditionSensor) {
        ApplyPreferences(*m_ColorCorrection, preferences, sensorKind, preferences.m_nExtraMatrixCount != 0);
    }
    m_ColorCorrection->SetReferenceTemperature(preferences.m_fDefaultColorTemperature);
    m_ColorCorrection->AdaptToTemperature(m_ColorTemperature);
    m_LumaChroma->SetProductMatrix(m_ColorCorrection->GetMatrix(), kLuminanceMatrix);
    m_MotionThreshold = ClampToSample(preferences.m_fMotionThreshold * 100 + 0.5);
    m_ShotTolerance = ClampToSample(preferences.m_fShotTolerance * 100 + 0.5);
}

ChannelGains CRawProcessor::MeasureNeutralGains(double x, double y) const {
    constexpr std::int32_t size = 6;
    if (m_frame.width < size || m_frame.height < size) return {1, 1, 1};
    const CXPoint centre = ToRawPosition(std::min(std::max(0.0, x), 1.0), std::min(std::max(0.0, y), 1.0));
    const std::int32_t top = std::clamp(centre.m_y - size / 2, 0, m_frame.height - size) & ~1;
    const std::int32_t left = std::clamp(centre.m_x - size / 2, 0, m_frame.width - size) & ~1;
    std::array<Moments, 3> channels;
    for (std::int32_t row = top; row < top + size; ++row) {
        for (std::int32_t column = left; column < left + size; ++column) {
            channels[ChannelAt(row, column)].Add(RawRow(row)[column]);
        }
    }
    const auto [lowest, highest] = std::minmax({channels[0].Mean(), channels[1].Mean(), channels[2].Mean()});
    if (lowest == 0) return {1, 1, 1};
    return {highest / channels[0].Mean(), highest / channels[1].Mean(), highest / channels[2].Mean()};
}

double CRawProcessor::MapTone(double value) const {
    if (!(value > 0)) return 0;
    if (value >= 1) return 1;
    return m_ColorCorrection ? m_ColorCorrection->ApplyToneTable(value) : value;
}
