// The codes in which camera backs and bodies exchange apertures and exposure times.
//
// A value counts tenths of a stop: aperture value 20 is f/2, shutter value 0 is 1/8000 s. An index counts
// thirds of a stop: aperture index 0 is f/2, shutter index 0 is 1/1000 s.
#pragma once

#include <cstdint>

inline constexpr std::uint16_t kLastApertureIndex = 33;
inline constexpr std::uint16_t kLastShutterIndex = 45;

std::uint16_t ApertureValueToIndex(std::uint16_t value);
std::uint16_t ApertureIndexToValue(std::uint16_t index);
std::uint16_t ShutterValueToIndex(std::uint16_t value);
std::uint16_t ShutterIndexToValue(std::uint16_t index);
std::int64_t ShutterValueToMicroseconds(std::int16_t value);

// In whole stops of 10, from 1/8000 s; 254 for a time that is unknown or too long.
std::uint8_t ExposureTimeToShutterValue(std::uint32_t numerator, std::uint32_t denominator);
// In half stops of 5, from f/1.
std::uint8_t FNumberToApertureValue(std::uint16_t fNumber10);
