// The film scanner models: their names, protocols and the resolutions that their optics reach.
#pragma once

#include <array>
#include <cstdint>

#include "engine/imagemodel/frames/frame_format.h"

constexpr double kCentimetresPerInch = 2.54;

// The codes are stored in capture files and in the preferences.
enum ScannerModelCode : std::int32_t {
    kScannerUnknown = 0,
    kScannerT10 = 1,
    kScannerBirch = 2,
    kScannerBirchII = 3,
    kScannerBirchIII = 4,
    kScannerT50 = 5,
    kScannerAlder = 6,
    kScannerCedar = 7,
    kScannerCedarIII = 8,
    kScannerT55 = 9,
    kScannerT40 = 10,
    kScannerT20 = 11,
    kScannerT70 = 12,
    kScannerTQ = 13,
};

enum class ScannerKind : std::int32_t {
    kFile = -1,
    kDrum = 0,
    // No zoom lens, and the lines come mirrored.
    kFixedResolution = 1,
    // A drum and a flatbed.
    kFlatbed = 2,
};

// Scanners of this protocol class have mode pages and motor commands; classes 0 and 1 have vendor buffers.
constexpr std::int32_t kModePageProtocol = 2;

struct ScannerModel {
    // Optical resolutions; 0 for a frame category that the model does not take.
    struct Range {
        float lowest = 0;
        float highest = 0;
    };

    const char* name;
    // Which widths a custom frame gets.
    std::int32_t opticsClass;
    bool hasVariantOptics;
    std::int32_t protocolClass;
    ScannerKind kind;
    // The number of its input profile's name in the message catalogue.
    std::int32_t profileFamily;
    std::array<Range, kCategoryCount> ranges;

    Range GetRange(FrameCategory category) const {
        return category >= 0 && category < kCategoryCount ? ranges[category] : Range();
    }
};

// An unknown code gives an empty model.
const ScannerModel& GetScannerModel(std::int32_t code);

constexpr std::int32_t GetScannerModelBit(std::int32_t code) {
    return code >= kScannerT10 && code <= kScannerTQ ? 1 << (code - 1) : 0;
}

// The factor of a take, by its index from 0, for sensor kind 0 or 1. 0 for a take that does not exist.
std::int32_t GetTakeTableFactor(std::int32_t sensorKind, std::int32_t index);
