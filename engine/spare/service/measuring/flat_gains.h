// From a clean white frame to the gain of each pixel: 0x8000 is 1.0, and 0 marks a defect.
#pragma once

#include "engine/spare/service/sensor_plane.h"

class CCalibrationLog;
class CalibrationStep;
class CSensorDefects;
struct CCDLayout;

// Copies the frame without the shadows of dust on the cover glass, which have about the given size. These and
// the next two return false on cancel.
bool RemoveDustShadows(const SensorPlane& target, const SensorPlane& source, const SensorRect& active,
                       int spotWidth, int spotHeight, const CalibrationStep& step);

// Brings every pixel to the mean of its phase; one that needs less than half or more than twice becomes a
// defect. With `headroom` the gains are a little higher, so that a saturated pixel still reaches full scale
// after the black level is gone.
bool ComputeFlatGains(const SensorPlane& gains, const SensorPlane& image, const SensorRect& active,
                      bool headroom, CSensorDefects& defects, const CalibrationStep& step);
// The same to the mean of 64 x 64 pixels around.
bool ComputeLocalFlatGains(const SensorPlane& gains, const SensorPlane& image, const SensorRect& active,
                           CSensorDefects& defects, const CalibrationStep& step);

// With `badColumnRow` the first row tells the bad columns instead.
void ZeroDefectGains(const SensorPlane& gains, const CSensorDefects& defects, bool badColumnRow = false);
// Puts 1.0 wherever the readout has no pixel of the image; with `badColumnRow` such rows tell the bad
// columns.
void BuildSensorGainTable(const SensorPlane& table, const SensorPlane& gains, const CCDLayout& layout,
                          const CSensorDefects& defects, bool badColumnRow = false);
// Rounds to that many significant bits.
void QuantizeGains(const SensorPlane& gains, int bits);
// The bytes that a code of differences from two rows above would take.
int EstimateDeltaCodedSize(const SensorPlane& gains);
// The value times the mean gain of 2 x 2 pixels.
std::uint16_t FlatQuadGain(const SensorPlane& gains, int value, int x, int y);
// Logs how far single gains and the means of 8 x 8 lie from the average. True when both stay within 5 %.
bool CheckGainUniformity(const SensorPlane& gains, const SensorRect& active, const CSensorDefects& defects,
                         CCalibrationLog& log);
