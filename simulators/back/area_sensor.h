// The CCD of a camera back, with its flaws: a black level that drifts, dark current, uneven sensitivity,
// noise and defects. Red lies at even rows and columns. The same pixel has the same flaws on every machine,
// and nothing is stored for each pixel: a row takes its values from its own place in a few short tables.
#pragma once

#include <functional>

#include "simulators/back/optical_image.h"

struct SensorModel {
    // All that is read out, and where the pixels that get light begin.
    int width = 0;
    int height = 0;
    int left = 0;
    int top = 0;
    SensorOptics optics;
    // As the back reports it: 2 and 3 in old backs, 4 and 6 in bank backs, 7 in the edition back.
    int variant = 2;
    // The back has removed all flaws but the noise.
    bool isCorrected = false;
    // The first sample of every row is a test pattern.
    bool marksRows = false;
};

struct SensorDefect {
    enum class Kind { Dead, Stuck, Hot };
    int column = 0;
    int row = 0;
    Kind kind = Kind::Dead;
};

struct Shot {
    // Null with the shutter closed.
    std::shared_ptr<COpticalImage> image{};
    // 1 exposes the scene well.
    float exposure = 1;
    // For how long the dark current flows.
    std::uint32_t milliseconds = 0;
    SensorShift shift{};
    std::uint32_t noiseSeed = 0;
    // When set, it gives the rows of a whole readout of that size in the sensor's place.
    std::function<void(int row, std::span<std::uint16_t> samples)> replacement{};
    int replacementWidth = 0;
    int replacementHeight = 0;
};

class CAreaSensor {
public:
    // For this time GetDarkLevels gives the dark signal.
    static constexpr std::uint32_t kDarkReferenceMilliseconds = 15000;

    explicit CAreaSensor(const SensorModel& model);

    const SensorModel& GetModel() const { return m_model; }
    // In the order of their rows.
    const std::vector<SensorDefect>& GetDefects() const { return m_defects; }

    // Each fills a whole row.
    void ReadRow(const Shot& shot, int row, std::span<std::uint16_t> samples);
    // What evens the sensitivity out; 0x8000 is 1.
    void GetGains(int row, bool zeroAtDefects, std::span<std::uint16_t> gains);
    void GetDarkLevels(int row, std::span<std::uint16_t> levels) const;

private:
    void PlaceDefects();
    std::span<const SensorDefect> GetDefectsOf(int row) const;
    bool IsLit(int row) const { return row >= m_model.top && row < m_model.top + m_model.optics.height; }
    std::span<const float> GetSensitivities(int row);

    SensorModel m_model;
    std::vector<SensorDefect> m_defects;
    std::vector<float> m_columnSensitivities;
    std::vector<float> m_columnBlackLevels;
    std::vector<float> m_sensitivities;
    std::vector<float> m_light;
};
