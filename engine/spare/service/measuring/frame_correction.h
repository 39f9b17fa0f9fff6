// Makes a light frame clean enough to be measured.
#pragma once

#include "engine/spare/service/sensor_plane.h"

class CSensorDefects;
class CY58_ColorCalibration;

// Subtracts the dark frame and applies the gains. Saturated pixels stay so, and no other becomes so.
void CorrectDarkAndFlat(const SensorPlane& image, const SensorPlane& dark, const SensorPlane& flat);
// The same for a bank back, with its charge transfer, defects and crosstalk.
void CorrectType3Rows(const SensorPlane& image, const SensorPlane& dark, const SensorPlane& flat,
                      const SensorRect& active, const CSensorDefects& defects,
                      const CY58_ColorCalibration& record);

// The dark signal of an old back: a pattern of offsets, the pixel's own dark current, and that of all rows
// above, through which it was moved.
struct DarkModel {
    // A factor as value / 2^shift.
    struct Factor {
        std::int32_t value = 1;
        int shift = 0;
    };

    // One period.
    std::span<const int> profile;
    SensorPlane dark;
    Factor ownFactor{};
    // The sums are shifted down before their factor is applied.
    int sumShift = 0;
    Factor sumFactor{};
};
// The gains may be null. The sums, one for each column, carry the dark rows on from one call to the next.
void CorrectRows(const SensorPlane& image, const SensorRect& region, const DarkModel& model,
                 const SensorPlane& gains, std::span<std::uint32_t> columnSums);
