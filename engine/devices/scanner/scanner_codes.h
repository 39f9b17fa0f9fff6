// Numbers that several parts of the film scanner share: frames and holders, and texts of the message
// catalogue.
#pragma once

#include <cstdint>

#include "engine/pipeline/source/scanner_models.h"

inline bool HasModePages(std::int32_t model) {
    return GetScannerModel(model).protocolClass == kModePageProtocol;
}

// The field of the configuration page that holds the serial number.
constexpr std::size_t kConfSerialField = 1;

// Frame ids. A holder is known by the id of the frame that stands for it.
enum ScannerFrame : std::int32_t {
    kFrame24x36 = 0,
    kFrame60x60 = 1,
    kFrame4x5 = 2,
    kFrameA4Print = 4,
    kFrame4x6Print = 5,
    kFrame24x36x2 = 9,
    kFrame24x36x4 = 10,
    kFrame120x170 = 12,
    kFrameFlatbed60x180 = 17,
    kFrameFlatbedA4 = 19,
    kFrameFlatbedA3 = 20,
    kFrameFlatbed4x6Print = 22,
    kFrameFlatbedA4Print = 23,
    kFrameFlatbedA3Print = 24,
    kFrameOlderSlide = 28,
    kFrameSlide = 31,
    kFrame24x36HiRes = 32,
    kFrame36x24x5 = 33,
    kFrameFixed24x36x4 = 39,
    kFrame60x60x2 = 40,
    kFrameMixed24x36 = 41,
    kFrameFeeder = 44,
    kFrameStrip24x36 = 45,
    kFrameFeederHiRes = 47,
    kFrameFeeder24x36 = 48,
    kFrameMixed60x60 = 55,
};

// In group kMessScanner.
enum ScannerMessage : std::int32_t {
    kTextNeedsSlideHolder = 3,
    kTextNeedsSlideFrame = 4,
    kTextNeedsFeederFrame = 6,
    kTextNeedsFeeder = 7,
    kTextEmptyPlace = 8,
    kTextSlideNotPlaced = 11,
};

// In group kMessScannerProgress.
enum ScannerProgressText : std::int32_t {
    kTextPreScanCalibration = 6,
    kTextHolderCode = 10,
    kTextFrameSearch = 11,
    kTextAutofocus = 12,
    kTextWhiteOnFilm = 13,
    kTextWhiteCalibration = 14,
    kTextCcdCalibration = 15,
    kTextFocusEvaluationWithOffset = 16,
    kTextFocusEvaluation = 17,
};

// Of CProgress::ShowNotice and AskContinue.
constexpr std::int32_t kNoticeNoTarget = 0;
constexpr std::int32_t kQuestionKeepFocus = 0;
constexpr std::int32_t kQuestionOpenDrawer = 1;

// Options of SetScannerMode: which of its own trims the scanner makes on the way.
constexpr std::uint8_t kTrimOffsets = 1;
constexpr std::uint8_t kTrimExposure = 2;
constexpr std::uint8_t kTrimAll = 3;
