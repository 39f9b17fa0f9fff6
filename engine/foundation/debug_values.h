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
    kServiceMode = 49,
};

constexpr std::int32_t kDebugValueCount = 50;

// Defined by the application, like the functions of application_services.h.
std::uint16_t GetDebugValue(DebugValue which);
