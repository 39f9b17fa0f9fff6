// How much charge a sensor leaves behind when it moves a pixel, and how much leaks into the neighbours.
#pragma once

#include <optional>

#include "engine/spare/service/sensor_plane.h"

class CCalibrationLog;
struct CCDLayout;

// Under red or blue light, what stays behind brightens one of the two greens more and more down the sensor.
// Returns the efficiency of the worst band of columns, 1 for no loss, and logs that of each.
double MeasureVerticalCte(const SensorPlane& image, const SensorRect& active, CCalibrationLog& log);
// For one transfer, from two bands of a red shot.
double MeasureTransferLoss(const SensorPlane& image, const SensorRect& active);

// Of a flash during the readout, from the rows in which the light begins and ends to rise; in seconds.
struct FlashTiming {
    double start = 0;
    double length = 0;
};
// Null when the frame gets no brighter towards its end, or has no such rows.
std::optional<FlashTiming> FindFlashTiming(const SensorPlane& image, const SensorRect& active);

// The difference of the greens as a fraction of their mean.
double GreenBalance(const PhaseMeans& means, double reference, bool& accepted);

// From the edges between the lit and the masked pixels of a flat shot. All but the crosstalk are for one
// transfer.
struct EdgeMeasurements {
    double crosstalk = 0;
    double horizontalInefficiency = 0;
    double horizontalLoss = 0;
    double verticalInefficiency = 0;
    double verticalLoss = 0;
};
EdgeMeasurements MeasureEdges(const SensorPlane& image, const CCDLayout& layout);

// The fractions of their charge that red, green and blue pixels lose to each neighbour.
using Diffusion = std::array<double, 3>;
using PhaseLevels = std::array<double, 4>;
// From the greens' difference under red and under blue light. Null when the two don't tell the colours apart.
std::optional<Diffusion> SolveDiffusion(const PhaseLevels& red, const PhaseLevels& blue);
