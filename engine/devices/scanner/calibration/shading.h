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

// What a calibration holds for.
struct ShadingConditions {
    std::int32_t model = 0;
    std::int32_t take = 0;
    float opticResolution = 0;
    bool onFlatbed = false;
    std::uint8_t adaptiveLight = 0;
    bool operator==(const ShadingConditions&) const = default;
};

class CShading {
public:
    CShading();

    // Both have room for a whole line from any pixel of the sensor on.
    std::span<std::int32_t> GetDarkLevels() { return m_darkSums; }
    std::span<float> GetWhiteGains() { return m_whiteGains; }
    void ClearDarkSums();
    void SetUnityGains();
    // Forgets the last white, and returns room for so many samples of one at that take.
    std::span<float> ClearWhite(std::int32_t take, std::size_t sampleCount);
    // The take of the white; 0 for none.
    std::int32_t GetTake() const { return m_take; }

    // --- Whether scans can use it again: not once any of it has been cleared ---

    void SetValidFor(const ShadingConditions& conditions) { m_validFor = conditions; }
    bool IsValidFor(const ShadingConditions& conditions) const { return m_validFor == conditions; }
    void Invalidate() { m_validFor.reset(); }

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
    std::int32_t m_take = 0;
    std::optional<ShadingConditions> m_validFor;
};
