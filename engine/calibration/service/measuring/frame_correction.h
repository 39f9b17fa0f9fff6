// Makes a light frame clean enough to be measured.
#pragma once

#include "engine/calibration/service/sensor_plane.h"

class CSensorDefects;
class CY58_ColorCalibration;

// Subtracts the dark frame and applies the gains. Saturated pixels stay so, and no other becomes so.
void CorrectDarkAndFlat(const SensorPlane& image, const SensorPlane& dark, const SensorPlane& flat);
// The same for a bank back, with its charge transfer, defects and crosstalk.
void CorrectType3Rows(const SensorPlane& image, const SensorPlane& dark, const SensorPlane& flat,
                      const SensorRect& active, const CSensorDefects& defects,
                      const CY58_ColorCalibration& record);
