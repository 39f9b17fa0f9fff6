#pragma once

#include <cstdint>
#include <vector>

// The curves that a back carries for its sensor: charge-transfer loss and the drift of the gains with the
// level. The data are packed tables of 16-bit values in host order.
struct CCDCalibrationBlock {
    // The level keys of kind 1 still lack the back's level offset.
    std::uint16_t kind = 0;
    // 1: one level table, 2: two, 3: two and, from kind 4 on, a model.
    std::uint16_t version = 0;
    std::vector<std::uint16_t> data;
};

// Moves the levels of a block of kind 1 by the back's offset setting, which makes it one of kind 2.
void AdjustLevels(CCDCalibrationBlock& block, double offsetSetting);
