// The codes that the camera exchanges with its callers.
#pragma once

#include <cstdint>

#include "engine/rawprocessing/capture_info.h"

constexpr bool IsSeries(CaptureType type) {
    return type == CaptureType::kFourShot || type == CaptureType::kSixteenShot;
}
constexpr std::int32_t GetShotCount(CaptureType type) {
    return type == CaptureType::kFourShot ? 4 : type == CaptureType::kSixteenShot ? 16 : 1;
}

enum class [[nodiscard]] CaptureResult : std::int16_t{
    kOK = 0,
    // The back refused a command because it was busy.
    kBackBusy = 2,
    kFailed = -1,
    kCancelled = -2,
    kNoMemory = -3,
    kNotPossible = -4,
    // Capture returns these two as kOK; the capture's state tells of them.
    kLightChanged = -5,
    kMovement = -6,
    kSimulationFailed = -7,
    kBlackReferenceNeeded = -8,
    kNoDiskSpace = -9,
    kImpossible = -10,
    // The four error bits that a back reports for a shot. The last also means missing calibration files.
    kShotError0 = -11,
    kShotError1 = -12,
    kShotError2 = -13,
    kShotError3 = -14,
    kBodyRefused = -15,
    // These two come from the capture controller.
    kCameraNotReady = -16,
    kNoCameraBody = -17,
    // The folder has gone, or is write-protected.
    kNotWritten = -18,
};

// What PollBackStatus returns.
enum class BackStatus : std::int32_t {
    kReady = 0,
    kImageWaiting = 1,
    kNeedsBlackReference = 2,
    kNeedsInitialization = 3,
    kNotReady = 5,
    kWorking = 6,
    kNotIdle = 7,
    kNoBack = 8,
    kReadyWithFeature = 11,
    // The sensor needs more memory than the camera was made for.
    kSensorTooLarge = 12,
    kSettingsTakenOver = 13,
    kBodyChanged = 14,
};
constexpr bool IsBusy(BackStatus status) {
    return status == BackStatus::kWorking || status == BackStatus::kNotIdle;
}

enum class [[nodiscard]] WhiteResult : std::int16_t{
    kOK = 0,
    // There is no picture of an evenly lit white surface, taken with this back.
    kNotWhite = 1,
    // The user has stopped it, or there is nothing to do it with.
    kNotDone = 2,
    // The picture was evened out with another custom white than the present one.
    kOtherWhite = 3,
    // The back doesn't answer.
    kNoBack = 4,
    // It is in use, but could not be stored for the next start.
    kNotStored = 5,
};

enum class BackReadiness : std::int16_t { kReady = 0, kNoCheck = 1, kNotReady = 2 };

// What TakeShots does.
enum class ShotKind : std::int32_t {
    kSingle = 0,
    kFour = 1,
    kSixteen = 2,
    kRegionPreview = 3,
    kBlack = 4,
    // A dark shot that is not processed.
    kUnprocessed = 5,
    // Tells whether the scene holds still, before a sixteen-shot of a bank back.
    kPosition = 6,
};

// Indices of a black shot besides 0, a plain one, and 1 to 8, the frames of dark pairs.
constexpr std::int32_t kCorrectedDarkFrame = -1;
constexpr std::int32_t kRawDarkFrame = -2;

enum class CalibrationFileUse {
    kRead,   // null when the file is missing
    kWrite,  // makes a missing one
    kFetch,  // only a whole file, or one that is fetched from the back; else null
};

enum class [[nodiscard]] LiveFrame : std::int32_t{
    kConverted = 0,
    kNothingNew = 1,
    kNoBack = -1,
    kSensorTooLarge = -10,
};

enum class [[nodiscard]] SimulationResult : std::int32_t{kOK = 0, kNotAvailable = 26, kFailed = 76};

// Bits of a capture's flag word, besides those of ProcessingFlag.
constexpr std::uint16_t kProcessingDefault = 0x0100;
constexpr std::uint16_t kProcessingDone = 0x0400;
