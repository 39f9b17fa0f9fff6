#include "simulators/back/area_sensor.h"

#include <algorithm>

#include "common/hot_loop.h"
#include "simulators/scene/drawing.h"

namespace {

// What the scene's white gives when it is well exposed: the host's tone curve leaves room above it.
constexpr float kWhiteLevel = 0.55f * 65535;
constexpr float kBlackLevel = 1000;
constexpr float kBlackDriftPerRow = 0.03f;
constexpr float kReadNoise = 12;
constexpr float kNoisePerSignal = 0.004f;
constexpr float kPixelSpread = 0.05f;
constexpr float kColumnSpread = 0.02f;
// At the middle of each edge.
constexpr float kFalloff = 0.09f;
constexpr float kHotLevel = 30000;
constexpr std::uint16_t kStuckLevel = 52000;
constexpr int kDefectCount = 300;

// Longer than the widest sensor by the places where a row may begin.
constexpr std::uint32_t kTableStarts = 16384;
constexpr std::uint32_t kTableLength = kTableStarts + 4200;

struct Tables {
    Tables() {
        for (std::uint32_t i = 0; i < kTableLength; ++i) {
            sensitivity[i] = 1 + kPixelSpread * (Random(i, 11) - 0.5f);
            const float warmth = Random(i, 12);
            dark[i] = 100 + 500 * warmth * warmth + (Random(i, 13) < 0.001f ? 1500 : 0);
            // Three uniform numbers are close to a normal distribution; this one has the deviation 1.
            noise[i] = 2 * (Random(i, 14) + Random(i, 15) + Random(i, 16) - 1.5f);
        }
    }
    std::array<float, kTableLength> sensitivity, dark, noise;
};

const Tables& GetTables() {
    static const Tables tables;
    return tables;
}

const float* GetDarkRow(int row) {
    return &GetTables().dark[Hash(row, 2) % kTableStarts];
}

// From -1 to 1.
float OffAxis(int position, int first, int count) {
    return 2 * static_cast<float>(position - first) / static_cast<float>(count) - 1;
}

struct RowSignal {
    const float* light;
    const float* sensitivities;
    const float* dark;
    const float* blackLevels;
    const float* noise;
    float lightScale;
    float darkScale;
    float drift;
};

HOT_LOOP void Convert(RowSignal row, std::span<std::uint16_t> samples) {
    for (std::size_t x = 0; x < samples.size(); ++x) {
        const float signal = row.light[x] * row.sensitivities[x] * row.lightScale;
        const float level = signal + row.dark[x] * row.darkScale + row.blackLevels[x] + row.drift +
                            row.noise[x] * (kReadNoise + kNoisePerSignal * signal);
        samples[x] = static_cast<std::uint16_t>(std::clamp(static_cast<int>(level + 0.5f), 0, 65535));
    }
}

HOT_LOOP void Multiply(const float* pixels, const float* columns, float row, std::span<float> products) {
    for (std::size_t x = 0; x < products.size(); ++x)
        products[x] = pixels[x] * columns[x] * row;
}

HOT_LOOP void Invert(const float* sensitivities, std::span<std::uint16_t> gains) {
    for (std::size_t x = 0; x < gains.size(); ++x)
        gains[x] = static_cast<std::uint16_t>(static_cast<int>(32768 / sensitivities[x] + 0.5f));
}

HOT_LOOP void AddBlackLevel(const float* dark, std::span<std::uint16_t> levels) {
    for (std::size_t x = 0; x < levels.size(); ++x)
        levels[x] = static_cast<std::uint16_t>(static_cast<int>(kBlackLevel + dark[x] + 0.5f));
}

}  // namespace

CAreaSensor::CAreaSensor(const SensorModel& model)
    : m_model(model),
      m_columnSensitivities(model.width, 1),
      m_columnBlackLevels(model.width, model.isCorrected ? 0 : kBlackLevel),
      m_sensitivities(model.width, 1),
      m_light(model.width) {
    if (model.isCorrected) return;
    for (int x = 0; x < model.width; ++x) {
        const float offAxis = OffAxis(x, model.left, model.optics.width);
        m_columnSensitivities[x] =
            (1 - kFalloff * offAxis * offAxis) * (1 + kColumnSpread * (Random(x, 17) - 0.5f));
    }
    PlaceDefects();
}

void CAreaSensor::PlaceDefects() {
    constexpr int margin = 16;
    const int spacing = (m_model.optics.height - 2 * margin) / kDefectCount;
    for (int i = 0; i < kDefectCount; ++i) {
        const int column = static_cast<int>(Hash(i, 18) % (m_model.optics.width - 2 * margin));
        m_defects.push_back({m_model.left + margin + column, m_model.top + margin + i * spacing + i % 2,
                             static_cast<SensorDefect::Kind>(i % 3)});
    }
}

std::span<const SensorDefect> CAreaSensor::GetDefectsOf(int row) const {
    return std::ranges::equal_range(m_defects, row, {}, &SensorDefect::row);
}

std::span<const float> CAreaSensor::GetSensitivities(int row) {
    if (m_model.isCorrected) return m_sensitivities;
    const float offAxis = OffAxis(row, m_model.top, m_model.optics.height);
    Multiply(&GetTables().sensitivity[Hash(row, 1) % kTableStarts], m_columnSensitivities.data(),
             1 - kFalloff * offAxis * offAxis, m_sensitivities);
    return m_sensitivities;
}

void CAreaSensor::ReadRow(const Shot& shot, int row, std::span<std::uint16_t> samples) {
    if (shot.replacement) return shot.replacement(row, samples);
    const std::span<float> lit = std::span(m_light).subspan(m_model.left, m_model.optics.width);
    if (shot.image && IsLit(row)) {
        const int firstFilter = row % 2 + m_model.left % 2;
        const int secondFilter = row % 2 + 1 - m_model.left % 2;
        shot.image->GetRow(row - m_model.top, shot.shift, {firstFilter, secondFilter}, lit);
    } else {
        std::ranges::fill(lit, 0.0f);
    }
    const bool hasFlaws = !m_model.isCorrected;
    const float darkScale = hasFlaws ? static_cast<float>(shot.milliseconds) / kDarkReferenceMilliseconds : 0;
    // Far beyond saturation, and within what the conversion to integers can take.
    constexpr float mostExposure = 1000;
    Convert({.light = m_light.data(),
             .sensitivities = GetSensitivities(row).data(),
             .dark = GetDarkRow(row),
             .blackLevels = m_columnBlackLevels.data(),
             .noise = &GetTables().noise[Hash(row, 3 + shot.noiseSeed) % kTableStarts],
             .lightScale = kWhiteLevel * std::min(shot.exposure, mostExposure),
             .darkScale = darkScale,
             .drift = hasFlaws ? kBlackDriftPerRow * static_cast<float>(row) : 0},
            samples);

    for (const SensorDefect& defect : GetDefectsOf(row)) {
        std::uint16_t& sample = samples[defect.column];
        const float hot = std::min(sample + kHotLevel * darkScale, 65535.0f);
        sample = defect.kind == SensorDefect::Kind::Stuck
                     ? kStuckLevel
                     : static_cast<std::uint16_t>(defect.kind == SensorDefect::Kind::Hot ? hot : kBlackLevel);
    }
}

// Hot pixels are left for the host to find in the dark signal.
void CAreaSensor::GetGains(int row, bool zeroAtDefects, std::span<std::uint16_t> gains) {
    Invert(GetSensitivities(row).data(), gains);
    for (const SensorDefect& defect : GetDefectsOf(row)) {
        if (zeroAtDefects && defect.kind != SensorDefect::Kind::Hot) gains[defect.column] = 0;
    }
}

void CAreaSensor::GetDarkLevels(int row, std::span<std::uint16_t> levels) const {
    AddBlackLevel(GetDarkRow(row), levels);
    for (const SensorDefect& defect : GetDefectsOf(row)) {
        if (defect.kind == SensorDefect::Kind::Hot)
            levels[defect.column] += static_cast<std::uint16_t>(kHotLevel);
    }
}
