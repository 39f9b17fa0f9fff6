// The geometry of all that a back reads out of its sensor. The calibration works in this readout throughout;
// the image of a capture is cut out of it.
#pragma once

#include <map>
#include <vector>

#include "engine/spare/service/sensor_plane.h"

class CCamera;

enum class SensorArea {
    kDarkRows = 0,
    kDiffusion = 2,
    // All that gets light.
    kCrosstalk = 5,
    kHorizontalOverscan = 6,
    kVerticalOverscan = 7,
    // Near the horizontal register, and away from it.
    kNear = 8,
    kAway = 9,
    // Of special readouts.
    kTransferTest = 10,
    kClockTest = 11,
    kDarkColumns = 12,
};

struct CCDLayout {
    struct Segment {
        int first = 0;
        int end = 0;
    };

    // Throws for a camera without a sensor.
    static CCDLayout Of(const CCamera& camera);
    // A readout that is the image.
    static CCDLayout Plain(int width, int height, const SensorRect& active);
    // Both by the size of the active area.
    static CCDLayout OfBankBack(int activeWidth, int activeHeight);
    static CCDLayout OfEditionBack(int activeWidth, int activeHeight);

    // The active area for one that is not defined.
    SensorRect GetSensorAreaRect(SensorArea area) const;
    std::size_t SampleCount() const { return std::size_t(width) * height; }
    // The rows or columns of the readout that make the image.
    std::vector<int> GetImageRows() const;
    std::vector<int> GetImageColumns() const;
    // Moves the image to the start of the readout's samples, and returns it.
    SensorPlane ReorderReadout(const SensorPlane& readout) const;

    int width = 0;
    int height = 0;
    SensorRect active;
    std::map<SensorArea, SensorRect> areas;
    std::vector<Segment> rowSegments;
    std::vector<Segment> columnSegments;
    // In millimetres.
    double pixelPitch = 0.009;
    // From the cover glass, on which dust lies, to the sensor.
    double glassDistance = 1.5;
};
