// Sorts the defects into columns, rows, clusters and spots, and judges the sensor by the limits of its
// variant.
#pragma once

#include "engine/spare/service/defects/sensor_defects.h"

struct DefectTotals {
    int pixels = 0;
    int clusters = 0;
    int columns = 0;
    int spots = 0;
    bool operator==(const DefectTotals&) const = default;
};

// What the report names one by one.
struct DefectListing {
    bool columns = true;
    bool spots = true;
    bool pixels = false;
};

// Writes the report and returns the verdict, which the summary gets too, with the reasons.
bool SummarizeDefects(CSensorDefects& defects, const SensorRect& active, CCalibrationLog& log,
                      const DefectListing& listing = {});
// Adds the counters up, and fails a sensor that is over a limit.
DefectTotals JudgeDefects(DefectSummary& summary);
// True when every pixel has two good neighbours of its colour.
bool IsClusterCorrectable(const CSensorDefects& defects, std::span<const SensorPoint> cluster);

// The rules for the six-megapixel sensors, whose tests count nothing.
void SummarizeSmallSensor(CSensorDefects& defects, const SensorRect& active, CCalibrationLog& log,
                          const DefectListing& listing);
