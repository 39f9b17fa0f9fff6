// The result of starting a scan, reading a line, handling a line, or running a whole pass. A positive value
// is also the number of its text in group 809 of the message catalogue.
#pragma once

#include <cstdint>

enum class [[nodiscard]] ScanStatus : std::int16_t{
    // The file cannot take the image.
    kNotWritten = -2,
    // The image has no more lines. A whole pass that ends this way has succeeded.
    kFinished = -1,
    // The step succeeded and the scan goes on.
    kOK = 0,
    // The user stopped the scan, or it could not be set up.
    kCancelled = 1,
    kNotConnected = 3,
    kNotSupported = 4,
    kNoWhiteCalibration = 5,
    kBadWhite = 6,
    kCalibrationReplaced = 7,
    // The scan goes on with the default focus. A whole pass that ends this way has succeeded too.
    kNoAutoFocus = 8,
    kSensorCentreOutOfRange = 9,
    kInvalidFrame = 10,
    kUnknownHolder = 11,
    kUnusableHolder = 12,
    kFrameNotRecognized = 13,
    kDiskFull = 14,
    kImageNotOpened = 16,
    kBadWhiteLevels = 17,
    kNoFrameFound = 18,
    // The source ended before the last line of the image.
    kImageIncomplete = 19,
    // Calibrations that could not be made. The former ones are kept.
    kNoWhiteSheet = 20,
    kNoClearLight = 21,
    kBusy = 22,
    kNoInkProfile = 23,
    kCropOutsideFrame = 24,
};

// After StartScan: whether the source will deliver lines.
constexpr bool HasStarted(ScanStatus status) {
    return status == ScanStatus::kOK || status == ScanStatus::kNoAutoFocus;
}
// After a pass: whether it has delivered the whole image.
constexpr bool IsWholeScan(ScanStatus status) {
    return status == ScanStatus::kFinished || status == ScanStatus::kNoAutoFocus;
}
