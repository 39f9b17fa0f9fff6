// What the edition back's firmware needs to know of one lens at one setting.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/calibration/lens/calibration_blocks.h"

// For 21 rings of equal area around the centre: the gain that undoes the fall-off, in units of 1/8192, and
// its rise to the next ring.
std::vector<std::uint16_t> ComputeVignetteTable(const BlockGrid& grid);
// The gains for a profile of mean levels; they never fall.
std::vector<std::uint16_t> VignetteGainsFromProfile(std::span<const std::int64_t> profile);
// How red and blue leak into the two greens: three least-squares lines over the readout's rows, each as its
// intercept in units of 1/8192 and its slope in units of 2^-30.
std::vector<std::uint16_t> ComputeDiffusionTable(const BlockGrid& red, const BlockGrid& blue);

// From ten times the APEX value to ten times the f-number, in half stops.
std::uint16_t ApertureValueToNominalFNumber(std::int32_t value);
