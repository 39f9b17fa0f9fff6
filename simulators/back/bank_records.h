// The binary records of a bank back: the header of an image, and the two calibration records.
#pragma once

#include "simulators/back/simulated_back.h"

// What a header tells of its image.
struct ImageFacts {
    enum Kind : std::uint8_t { kSingleShot = 1, kBlackShot = 2, kFourShots = 3, kSixteenShots = 4 };

    Kind kind = kSingleShot;
    std::uint32_t id = 0;
    int shotIndex = 0;
    std::string name{};
    std::array<std::uint8_t, 7> date = {2005 & 0xFF, 2005 >> 8, 6, 21, 19, 45, 0};
    SimulatedBody body{};
    std::uint32_t milliseconds = 125;
    std::uint32_t iso = 50;
    int rotation = 0;
    std::uint32_t errorBits = 0;
};

// In tenths of a stop, from f/1 and from 1/8000 s.
int ToApertureValue(std::uint32_t aperture);
int ToShutterValue(std::uint32_t microseconds);

// With an image to make it from, it has a thumbnail.
Bytes MakeImageHeader(const ImageFacts& facts, const SensorModel& model, std::uint32_t serial,
                      const COpticalImage* image);

// The sensor must outlive them. The image numbers under which the disk lists them follow.
CDataStream MakeGainRecord(CAreaSensor& sensor, std::uint32_t serial);
CDataStream MakeDarkRecord(CAreaSensor& sensor, std::uint32_t serial);
constexpr std::uint32_t kGainRecordId = 0xFFFF0100;
constexpr std::uint32_t kDarkRecordId = 0xFFFF0180;

// The host's tables and live video count in a frame that leaves most masked pixels out. These give the
// sensor's row and column for one of that frame.
constexpr int kTableWidth = 4090;
constexpr int GetTableHeight(const SensorModel& model) {
    return model.optics.height + 10;
}
constexpr int ToSensorRow(int row) {
    return row < 6 ? row + 12 : row + 22;
}
constexpr int ToSensorColumn(int column) {
    return column < 4083 ? column + 34 : column + 44;
}
