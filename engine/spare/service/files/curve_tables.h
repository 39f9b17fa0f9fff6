// The "Curves" of an old back: from flat shots at rising light to the tables that the CCD correction reads.
#pragma once

#include <optional>
#include <vector>

#include "engine/spare/service/sensor_plane.h"

struct CCDCalibrationBlock;

struct CurveMeasurements {
    struct Shot {
        PhaseMeans average{};
        // Row by row.
        std::vector<PhaseMeans> blocks;
    };

    int GetColumns() const { return active.Width() / blockSize; }
    int GetRows() const { return active.Height() / blockSize; }
    SensorRect GetBlock(int column, int row) const {
        const int left = active.left + column * blockSize;
        const int top = active.top + row * blockSize;
        return {left, top, left + blockSize, top + blockSize};
    }

    SensorRect active;
    // A power of two.
    int blockSize = 64;
    // Red or blue: the colour of the light of `shots`.
    int signalPhase = 0;
    std::vector<Shot> shots{};
    // Under white light.
    std::vector<Shot> extraShots{};
};

// Versions 1 to 3 have two level tables; with extra shots, 3 becomes 7 and has the gain model too.
CCDCalibrationBlock BuildCurveTables(const CurveMeasurements& measurements, int version = 3);

// A back holds the file in big-endian order.
std::vector<std::uint8_t> PackCurvesFile(const CCDCalibrationBlock& block, bool bigEndian = false);
// Null when the file's lengths don't fit.
std::optional<CCDCalibrationBlock> UnpackCurvesFile(std::span<const std::uint8_t> file);
