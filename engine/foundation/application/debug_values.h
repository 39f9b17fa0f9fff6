// Numbered values that service staff set in a dialog to try something out; all are 0 when the program starts.
// Several switches may share a number: they then react to different values.
#pragma once

#include <cstdint>

enum class DebugValue : std::int32_t {
    kColumnMeansOutput = 0,
    kShowIntegrationTime = 2,
    kSmoothSpline = 10,
    kLightnessPivot = 12,
    kColumnDumps = 13,
    kShowRepairs = 17,
    kStripeThreshold = 19,
    kCameraPixelCorrection = 27,
    kSingleThread = 30,
    kPreviewSpline = 39,
    kFilmDiagnosis = 40,
    kSharpeningRampWidth = 41,
    kPositiveSharpening = 42,
    kNegativeSharpening = 43,
    kShowRing = 45,
    kHalfLine = 47,
    kRawSharpening = 48,
    kCaptureTest = 48,  // 102 and 103 capture four and sixteen shots without end
    kServiceMode = 49,

    // The film scanner's.
    kScanOptionB = 0,  // 2 stores it cleared, 3 set
    kNoShading = 1,
    kDumpWhiteGains = 2,
    kDarkPass = 3,          // 2 dumps the dark levels, 3 switches the light off for them
    kCalibrationReuse = 4,  // 1 no white gains, 2 never reuse, 3 a warm-up keeps the calibration
    kDarkLineCount = 5,
    kWhiteLineCount = 6,
    kLogDarkLevels = 7,  // 2 adds the drift factor
    kLogWhiteQuality = 13,
    kDumpWhiteTables = 14,  // 1 always, 2 with the white on the fly, 3 the white on the fly itself
    kShowFaultyPixels = 18,
    kFaultyLimitRed = 20,
    kFaultyLimitGreen = 21,
    kFaultyLimitBlue = 22,
    kSecondPassIntegration = 23,
    kRawDumpPixel = 30,
    kRawDumpPixelCount = 31,
    kScannerService = 48,  // 1 no FPGA update, 3 show the drum offset, 151 log the autofocus
};

constexpr std::int32_t kDebugValueCount = 50;

// Defined by the application, like the functions of application_services.h.
std::uint16_t GetDebugValue(DebugValue which);
void SetDebugValue(DebugValue which, std::uint16_t value);
