// The codes of the camera backs' protocol: results, back types, status flags, commands and kinds of data.
#pragma once

#include <cstdint>

#include "engine/backstorage/records/sensor_variant.h"

// The result of an operation that talks to a back.
enum class [[nodiscard]] BackResult : std::int16_t{
    kOK = 0,
    // Accepted and still running: CCameraBackProtocol::IsBusy tells when it has ended.
    kRunning = 1,
    kBusy = 2,
    // No transport, not connected, or this type of back has no such operation.
    kUnavailable = -1,
    kFailed = -2,
    kNotInFirmware = -3,
    kOutOfRange = -4,
    kTimeOut = -5,
    kCancelled = -6,
    kNotSupported = -8,
    // The back keeps the image in its memory instead of streaming it.
    kImageHeld = -9,
    kNoAnswerFromBody = -10,
    // The four error bits that a back reports for a shot.
    kShotError0 = -11,
    kShotError1 = -12,
    kShotError2 = -13,
    kShotError3 = -14,
    kBodyRefused = -15,
};

constexpr bool IsAccepted(BackResult result) {
    return result == BackResult::kOK || result == BackResult::kRunning;
}

enum class BackType : std::int32_t {
    // The oldest backs, with numbered commands.
    kOld = 1,
    // An old back that only waits for its firmware.
    kOldBoot = 2,
    // Backs with mode pages and an image bank.
    kBank = 3,
    // One of those with a firmware below 100, which only waits for a newer one.
    kBankBoot = 4,
    // The edition back, which has mode pages of its own.
    kEdition = 5,
};

// The bits of BackStatusReport::flags.
enum BackStatusFlag : std::uint16_t {
    kBackRebooted = 0x001,
    kBackIdle = 0x002,
    kBackWorkDone = 0x004,
    kBackWorking = 0x008,
    kBackStarting = 0x010,
    kBackStoring = 0x020,
    kBackFeatureActive = 0x040,
    kBackAlarm = 0x080,
    kBackCondition = 0x100,
    kBackFirstCondition = 0x200,
    kBackSetupChanged = 0x400,
    kBackBodyChanged = 0x800,
};

enum class TransferState : std::int32_t { kNone = 0, kImage = 1, kLiveVideo = 2, kFile = 3 };

// What WriteShotSettings asks a back to take.
enum class BackShot : std::int32_t {
    kBlack = 0,
    kSingle = 1,
    kSeries = 2,
    // Of the edition back only: without its preview, and with its flag for special shots.
    kEditionPlain = 3,
    kEditionSpecial = 4,
};

// Kinds of ShotDone. The kinds other than kEnd mean something to old backs only.
enum ShotSequence : std::uint8_t {
    kSequenceEnd = 0,
    kSequenceSingle = 1,
    kSequenceDark = 2,
    kSequenceFour = 4,
    kSequenceSixteen = 8,
    kSequenceLiveVideo = 16,
};

// Kinds of data of ReadMemory and WriteMemory. Storage and diagnostics know more of them.
enum MemoryKind : std::uint8_t {
    kMemoryHeader = 0,
    kMemoryStoredImage = 1,
    kMemoryFirstChunk = 2,
    kMemoryMiddleChunk = 3,
    kMemoryLastChunk = 4,
    kMemoryBodyText = 5,
    kMemoryRoundedHeader = 7,
    kMemoryEditionImage = 9,
    kMemoryGainMap = 10,
    kMemoryCurves = 11,
    kMemoryStoredImageRest = 12,
    kMemoryDebugText = 60,
    kMemorySelfTestText = 63,
    kMemoryLogText = 65,
    kMemoryEditionGainMap = 138,
};

// The numbered commands of old backs that have a use here. old_commands.cpp has the bytes of all.
enum OldCommand : std::int32_t {
    kOldStatus = 0,
    kOldReset = 1,
    kOldIdentity = 2,
    kOldInfoIdentity = 3,
    kOldInfoVersion = 4,
    kOldLongInfoBlock = 5,
    kOldIdentWord = 6,
    kOldFirmwareVersion = 7,
    kOldWholeTemperatures = 8,
    kOldSetBody = 11,
    kOldSetBodyWithTimings = 12,
    kOldReadBody = 13,
    kOldAperture = 14,
    kOldShutter = 15,
    kOldExposureTime = 16,
    kOldBlackExposureTime = 17,
    kOldReleaseDelay = 18,
    kOldSequence = 19,
    kOldExpose = 21,
    kOldBeginImage = 22,
    kOldImageData = 23,
    kOldEndImage = 24,
    kOldSelectFile = 25,
    kOldFlashFile = 26,
    kOldBeginFile = 27,
    kOldFileData = 28,
    kOldBeginWrite = 29,
    kOldWriteData = 30,
    kOldRestart = 31,
    kOldRestartKeeping = 32,
    kOldBootWriteData = 33,
    kOldBodyCharacter = 36,
    kOldMemoryWord = 37,
    kOldBodyReply = 38,
    kOldAcknowledge = 41,
    kOldLiveVideoSetup = 44,
    kOldLongExposureTime = 52,
    kOldExtraShotTime = 55,
    kOldBodyTimings = 57,
    kOldCaptureMode = 59,
    kOldTemperatures = 61,
    kOldInfoBlock = 62,
    kOldVerifiedData = 64,
    kOldSeekImage = 65,
};

// The two calibration files in the flash memory of an old back.
enum class BackFile : std::uint8_t { kGainMap = 0, kDefectList = 1 };

// The versions that GetIdentValue returns and CheckFirmwareFile compares.
enum IdentKind : std::int32_t {
    kIdentOldFirmware = 0,
    kIdentOldFpga = 1,
    kIdentOldSecondFpga = 2,
    kIdentFirmware = 3,
    // Three in a row.
    kIdentFirstFpga = 4,
    kIdentLastFpga = 6,
    kIdentEditionFirmware = 11,
    // Four words, then two bytes.
    kIdentFirstEditionComponent = 12,
    kIdentLastEditionComponent = 17,
};

// Camera bodies that the code treats specially; CameraBodyName knows them all.
enum BodyCode : std::int32_t {
    kBodyNone = 99,
    kBodyRolleiIntegral = 108,
    kBodyRolleiWithoutIO = 114,
    kBodyMamiyaRB = 124,
    kBodyFlashSync = 125,
    kBodyUnsupported = 127,
    kBodyZ7 = 128,
    kBodyEdition = 132,
    kBodyEdition5 = 133,
    kBodyZ7S = 135,
    // Speaks a text protocol.
    kBodyDigital = 250,
    kBodyGeneric = 255,
};
