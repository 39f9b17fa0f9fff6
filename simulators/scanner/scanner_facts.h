// The simulated scanner's fixed measures.
#pragma once

#include <cstdint>

// The drum motor, in steps. Where it stands when the holder's scan area begins, and its calibrated places.
constexpr double kStepsPerCentimetre = 11300;
constexpr std::int32_t kFilmOrigin = 60400;
constexpr std::int32_t kHomePosition = 26500;
constexpr std::int32_t kWhitePosition = 10000;
constexpr std::int32_t kBlackPosition = -30000;
constexpr std::int32_t kCodePosition = 50020;

// A window's start position counts from elsewhere: these values mean the beginning of the scan area.
constexpr std::int32_t kClass2FilmStart = 15500;
constexpr std::int32_t kClass2PrintStart = -7000;
constexpr std::int32_t kClass1FilmStart = 25800;
constexpr std::int32_t kClass1PrintStart = 18000;
// The older scanners need this run-up, which the host takes off the start position.
constexpr std::int32_t kClass1RunUp = 1300;

// The integration time at take 1 that the automatic exposure finds for film, and the one that suits prints.
constexpr double kFilmExposure = 24000;
constexpr double kPrintExposure = 41000;

constexpr std::uint16_t kSenseEndOfScan = 0x09F0;
constexpr std::uint16_t kSenseTooMuchLight = 0x0900;
constexpr std::uint16_t kSenseFeederFault = 0x0930;
constexpr std::uint16_t kSenseBadChecksum = 0x0401;
