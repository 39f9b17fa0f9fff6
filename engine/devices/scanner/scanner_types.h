// The records and codes that the film scanner exchanges with its callers. Lengths are in centimetres.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine/imagemodel/frames/frame_format.h"

// What the mechanics and the light are set up for.
enum ScannerMode : std::uint8_t {
    kModeBlackCalibration = 0,
    kModeWhiteCalibration = 1,
    kModeFrameID = 2,
    kModeMonitor = 3,
    kModeHome = 4,
    kModeScanStart = 5,
};

enum class ScannerMotor : std::uint8_t {
    kPosition = 1,
    kFocus = 2,
    // The feeder; on flatbed models the carriage.
    kFeeder = 8,
    kStripCounter = 16,
    // Also the roll-film motor.
    kStrip = 24,
};

enum class MotorOperation : std::uint8_t { kMoveTo = 3, kReference = 5, kSelectSlot = 7, kSetCounter = 8 };

enum class ScannerKey { kAlt = 0, kCtrl = 1, kShift = 2 };
enum class ScannerCondition : std::uint16_t { kStalled = 0x6000, kNeedsAttention = 0x8000 };
enum class ScannerOption { kServiceA = 2, kServiceB = 3, kWhiteOnFly = 4 };
enum class CalibrationAccess { kStore = 2, kLoad = 3 };

enum class FaultyPixelOrigin { kNone = 0, kService = 1, kFactory = 2 };

enum class [[nodiscard]] FeederResult : std::int16_t{kOK = 0, kDeviceError = -1, kSlideNotPlaced = -2};

// Which parts of the calibration also go into the scanner's permanent memory, in service mode.
struct CalibrationParts {
    bool identification = false;
    bool tables = false;
    bool ccd = false;
};

struct ScannerTiming {
    std::int32_t powerDownMinutes = 0;
    std::int32_t lightOff = 0;
};

struct ScannerTimingChange {
    std::optional<std::int32_t> powerDownMinutes{};
    std::optional<std::int32_t> lightOff{};
};

// A part of a frame, in fractions of its width and length.
struct FrameLimits {
    float left = 0;
    float top = 0;
    float right = 1;
    float bottom = 1;
};

// The values are those of CFrameManager::PositionKind.
enum class FrameSearchMode : std::int32_t {
    // The film's edges are looked for in each aperture of the holder.
    kDetectEdges = 0,
    // The limits are applied to the positions of one variant, or to all positions.
    kNominalOfVariant = 1,
    kNominalOfAll = 2,
};

struct FrameSearch {
    FrameId frameId = kFrame60x60;
    // For kNominalOfVariant: the position whose kind of frame is wanted.
    std::int32_t variant = -1;
    FrameSearchMode mode = FrameSearchMode::kDetectEdges;
    FrameLimits limits;
    // Nominal frames need no pre-scan, since their levels are not wanted.
    bool nominalAllowed = false;
    // Of the user's choice, so that nothing in the pictures is taken for the mask of a negative.
    bool isPositive = false;
    // The size of the scans to come, for which each frame is focused. 0 megabytes is no limit.
    std::int32_t zoomPercent = 100;
    std::int32_t maxMegabytes = 0;
};

struct FoundFrame {
    std::uint8_t index = 0;
    // With the frame id, for CImageDescription::SetFrame.
    std::int8_t variant = -1;
    FrameId frameId = kNoFrame;
    // The crop within that frame.
    float top = 0;
    float bottom = 0;
    float left = 0;
    float right = 0;
    // A FilmType, or -1 when no film was seen.
    std::int16_t filmType = -1;
    // For SetFocusLine; 0 when not measured.
    float focusLine = 0;
    // For SetPresetFocus. Nothing when it was not looked for; the scan does that itself then.
    std::optional<std::int32_t> focus{};
    // The darkest and brightest level of each channel.
    std::array<std::uint16_t, 3> lowLevels{};
    std::array<std::uint16_t, 3> highLevels{0x3FFF, 0x3FFF, 0x3FFF};
};

// The sharpness of the whole width, and of its four quarters.
using FocusEvaluation = std::array<std::int32_t, 5>;

// An aperture of a holder, as CalibrateHolderFocus measures it.
struct HolderAperture {
    std::int32_t holderCode = 0;
    // From 1.
    std::uint8_t index = 0;
    // The aperture itself.
    float scanStart = 0;
    float length = 0;
    float width = 0;
    // A frame around it.
    float frameOffset = 0;
    float frameLength = 0;
    float frameWidth = 0;
};
