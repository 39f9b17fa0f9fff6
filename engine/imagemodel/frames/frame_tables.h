// The frames and holder positions that the program knows without the user's help, and what the scanners take.
// Masks hold the model bits of scanners.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/imagemodel/frames/frame_format.h"

struct BuiltInFrame {
    std::int16_t id;
    std::int16_t nameNumber;
    const char* englishName;
    std::int16_t holderKind;
    std::int16_t linkId;
    bool reflective;
    float offset;
    float widthA;
    float widthB;
    float widthC;
    float widthD;
    float length;
    std::uint16_t modelMask;
    std::uint16_t enabledMask;
    std::int16_t category;
    std::int16_t sortOrder;
};

constexpr std::size_t kBuiltInFrameCount = 60;
extern const BuiltInFrame kBuiltInFrames[kBuiltInFrameCount];

constexpr std::size_t kBuiltInPositionCount = 94;
extern const HolderPosition kBuiltInPositions[kBuiltInPositionCount];

struct HolderKinds {
    std::uint16_t modelMask;
    std::int32_t kindCount;
    std::int16_t kinds[12];
};

constexpr std::size_t kHolderKindsCount = 9;
extern const HolderKinds kHolderKinds[kHolderKindsCount];

constexpr std::size_t kFrameCategoryCount = 8;

struct HolderLimits {
    std::uint16_t modelMask;
    float maxLength[kFrameCategoryCount];
    float maxWidth[kFrameCategoryCount];
};

constexpr std::size_t kHolderLimitsCount = 5;
extern const HolderLimits kHolderLimits[kHolderLimitsCount];
