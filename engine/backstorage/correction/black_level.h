#pragma once

#include <cstdint>

#include "engine/backstorage/correction/correction_planes.h"
#include "engine/pipeline/statistics/linear_regression.h"

// Follows the black level down one image: it starts from the masked rows above the active area, and moves
// with the slope of a least-squares line through the masked columns on its right.
class CBlackLevel {
public:
    static constexpr std::int32_t kNoDrift = 999999;

    struct Settings {
        // Both in milliseconds; 0 when unknown.
        std::int32_t darkTableTime = 0;
        std::int32_t integrationTime = 0;
        std::int32_t gainShift = 0;
        // From this row on the level follows another line.
        std::int32_t driftRow = kNoDrift;
    };

    // The rows above the active area have arrived, and are not corrected yet.
    void Start(const CorrectionPlanes& planes, const Settings& settings);
    void FitSlope(const CorrectionPlanes& planes, std::int32_t rowsReceived);
    // After each corrected row.
    void Advance(const CorrectionPlanes& planes, std::int32_t rowsReceived);

    double GetLevel() const { return m_level; }
    // 4096 is 1.0.
    std::uint16_t GetDarkScale() const { return m_darkScale; }
    std::uint16_t GetNoiseVariance() const { return m_noiseVariance; }

private:
    double m_level = 0;
    double m_slope = 0;
    std::uint16_t m_darkScale = 0;
    std::uint16_t m_noiseVariance = 0;
    CLinearRegression m_fit;
    std::int32_t m_nextFitRow = 0;
    std::int32_t m_driftRow = kNoDrift;
    std::int32_t m_row = 0;
    bool m_isDrifting = false;
};
