// The kinds and modes that an image's correction and description store. Their numbers are part of the file
// formats.
#pragma once

#include <cstdint>

enum ImageSourceKind : std::int16_t { kSourceScanner = 1, kSourceFile = 2 };

enum FilmType : std::int32_t { kFilmPositive = 0, kFilmColorNegative = 1, kFilmBlackWhiteNegative = 2 };

// The output types (the correction's mode).
enum OutputMode : std::int32_t {
    kModeRGB = 0,
    kModeRGB16 = 1,
    kModeGray = 2,
    kModeLineArt = 3,
    kModeCMYK = 4,
    kModeGray16 = 5,
};

// What becomes of levels beyond the shadow or the highlight.
enum EndPointMode : std::int32_t {
    kEndStaysAtDot = 0,
    // From the dot on to black or white.
    kEndRunsOn = 1,
    kEndIsBlackOrWhite = 2,
};

// The groups of settings that can be stored alone, as presets.
enum CorrectionGroup : std::int32_t {
    kGroupTone = 0,
    kGroupGradations = 1,
    kGroupLevels = 2,
    kGroupColors = 3,
    kGroupSharpening = 4,
    kGroupDust = 5,
    kGroupColorNoise = 6,
    kGroupCount = 7,
};

// How a camera back takes a picture.
enum class CaptureType : std::int32_t {
    kSingleShot = 0,
    kFourShot = 1,
    kSixteenShot = 2,
    kRegionPreview = 3,
};

// How a film scanner's take is chosen for an output resolution.
enum ResizeLevel : std::uint8_t { kResizeQuality = 1, kResizeSpeed = 2, kResizeTrueResolution = 3 };
