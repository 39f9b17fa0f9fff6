#pragma once

#include <array>
#include <cstdint>

// What the film repair looks for and what it does about it. The manager owns one; damage objects read it.
class CFilmRepairSettings {
public:
    enum Mode : std::int32_t { kOff = 0, kRepair = 1, kShow = 2 };

    CFilmRepairSettings() { Reset(0); }
    // The film type is that of the correction.
    void Reset(std::int32_t filmType);

    // Between 0 and 1. The thresholds follow from them and from the film.
    void SetDustLevel(float level);
    void SetSecondLevel(float level);
    float GetDustLevel() const { return m_dustLevel; }
    float GetSecondLevel() const { return m_secondLevel; }
    std::int32_t GetDustThreshold() const { return m_dustThreshold; }
    std::int32_t GetSecondThreshold() const { return m_secondThreshold; }

    std::int32_t GetScratchMode() const { return m_scratchMode; }
    void SetScratchMode(std::int32_t mode) { m_scratchMode = mode; }
    std::int32_t GetDustMode() const { return m_dustMode; }
    void SetDustMode(std::int32_t mode) { m_dustMode = mode; }
    // Turns every mode that is not off into showing defects, or back into repairing them.
    void SetShowMode(bool show);
    bool GetShowMode() const { return m_show; }
    bool GetSmoothing() const { return m_smoothing; }
    void SetSmoothing(bool smoothing) { m_smoothing = smoothing; }

    // The length of the shortest scratch, in millimetres.
    double GetFactor() const { return m_factor; }
    bool IsColorNegative() const { return m_filmMode == 1; }

    // A pixel above all three, in the repair's 16-bit samples, is a hole. Nothing is above these until they
    // are set.
    const std::array<std::int32_t, 3>& GetHoleThresholds() const { return m_holeThresholds; }
    void SetHoleThresholds(const std::array<std::int32_t, 3>& thresholds) { m_holeThresholds = thresholds; }

private:
    std::int32_t m_secondThreshold = 0;
    double m_factor = 0.5;
    std::int32_t m_dustThreshold = 0;
    std::int32_t m_scratchMode = kRepair;
    std::int32_t m_dustMode = kRepair;
    std::int32_t m_holeMode = kRepair;
    std::int32_t m_filmMode = 0;
    bool m_show = false;
    bool m_smoothing = true;
    float m_secondLevel = 0.5f;
    float m_dustLevel = 0.5f;
    std::array<std::int32_t, 3> m_holeThresholds{65535, 65535, 65535};
};
