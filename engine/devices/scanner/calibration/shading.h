// The dark level and the white gain of every sample of a film scanner's sensor, and the drift of the dark
// level during a scan. Samples are counted from the start of the line that was calibrated. The scanner owns
// it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/pipeline/statistics/stat_rolling_average.h"

// The longest raw line, with the masked pixels before the picture.
constexpr std::int32_t kMaxRawPixels = 8016;
constexpr float kUnityWhiteGain = 10000;

class CShading {
public:
    CShading();

    // Both have room for a whole line from any pixel of the sensor on.
    std::span<std::int32_t> GetDarkLevels() { return m_darkSums; }
    std::span<float> GetWhiteGains() { return m_whiteGains; }
    void ClearDarkSums();
    void SetUnityGains();

    // --- Drift: the masked pixels show how the dark level moves ---

    void StartDriftMonitor();
    void StopDriftMonitor() { m_drift.reset(); }
    void DarkMonitor(std::span<const std::uint16_t> maskedSamples);
    double GetDarkFactor() const;
    std::int32_t GetLongDarkMean() const;

    // --- Lines ---

    void SubtractDark(std::span<std::uint16_t> samples, std::size_t firstSample, double darkFactor) const;
    // To be called after the gains have changed and before lines are composed.
    void PrepareComposing(bool applyGains);
    // Takes each colour from its own raw line, and applies the gains from that sample on.
    void Compose(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue,
                 std::size_t firstSample, std::span<std::uint16_t> line) const;

private:
    struct Drift {
        static constexpr std::int32_t kLength = 200;
        CStatRollingAverage recent{kLength};
        // Starts a hundred lines later.
        CStatRollingAverage later{kLength};
        std::int32_t linesSeen = 0;
        std::int32_t reference = 0;
    };

    std::vector<std::int32_t> m_darkSums;
    std::vector<float> m_whiteGains;
    std::vector<float> m_factors;
    std::optional<Drift> m_drift;
};
