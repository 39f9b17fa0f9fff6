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
