// The camera's texts in the message catalogue, and their way into a progress object.
#pragma once

#include <cstdint>
#include <string>

class CProgress;

// The group kMessCameraProgress.
enum class CameraText : std::int32_t {
    kUpdatingFirmware = 1,
    kUpdatingFpga = 2,
    kUpdatingOSCode = 3,
    kUpdatingBank = 4,
    kUpdatingLink = 5,
    kUpdatingCCD = 6,
    kPreparingCalibrations = 7,
    kCopyingCalibrationFiles = 9,
    kGainMap = 10,
    kDefectList = 11,
    kUpdatingBack = 12,
    kRestartingBack = 13,
    kSimulatedVariant = 14,
    kPreparing = 15,
    kSimulatedCapture = 16,
    kRegionPreview = 17,
    kSingleShot = 18,
    kFourShot = 19,
    kSixteenShot = 20,
    kDone = 21,
    kCancelled = 22,
    kNotPossible = 23,
    kHeldImage = 24,
    kHeldImages = 25,
    kExposure = 26,
    kPositionFrame = 27,
    kFlatField = 29,
    kDiagnostics = 31,
    kRestoringGainMap = 32,
    kNoMemory = 33,
    kLightChanged = 34,
    kMovement = 35,
    kSimulationFailed = 36,
    kBlackReferenceNeeded = 37,
    kTakingBlackReference = 38,
    kFlashRecharge = 39,
    kDiskNotRestored = 40,
};

// What the user is told in a box, from the group kMessCamera.
enum class CameraNotice : std::int32_t {
    kInvalidIdentification = 3,
    kUnsupportedMemory = 4,
    kNoCalibration = 9,
    kFirmwareNotUpdated = 10,
    // A shot at the camera came while another picture was on its way.
    kTwoAtOnce = 11,
    kMissedShot = 12,
    // A shot took the place of the one that waited in the back.
    kReplacedShot = 13,
};
void ShowCameraNotice(CameraNotice notice);

// The value goes where the text has "%i".
std::string GetCameraText(CameraText text, std::int32_t value = 0);

// All of these take null for the progress.
void StartProgress(CProgress* progress, CameraText text, std::uint32_t steps = 1000);
void SetProgressText(CProgress* progress, CameraText text);
void SetProgressPart(CProgress* progress, double low, double high);
void SetProgressFraction(CProgress* progress, double fraction);
void EndProgress(CProgress* progress);
bool IsCancelled(CProgress* progress);
