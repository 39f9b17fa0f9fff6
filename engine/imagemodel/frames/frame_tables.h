// The frames and holder positions that the program knows without the user's help, and what the scanners take.
// Masks hold the model bits of scanners.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/imagemodel/frames/frame_format.h"

// Model n has the bit 1 << (n - 1), so model 13 is 1 << 12 = 4096 and the 16 bits of a mask hold
// every model from 1 to 13. Model 0 has no bit and so matches no mask.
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

// Raise the count with each row that is added. One initialiser too many does not compile, but one
// too few leaves a last row of zeros, with a null name and a mask that no model matches.
constexpr std::size_t kBuiltInFrameCount = 60;
extern const BuiltInFrame kBuiltInFrames[kBuiltInFrameCount];

constexpr std::size_t kBuiltInPositionCount = 94;
struct BuiltInPosition {
    std::uint16_t holderCode;
    bool alias;
    std::uint8_t index;
    bool hasGeometry;
    std::int16_t frameId;
    std::int16_t variantId;
    float offset;
    float scanStart;
    float width;
    float length;
    std::uint16_t modelMask;
};

extern const BuiltInPosition kBuiltInPositions[kBuiltInPositionCount];

struct HolderKinds {
    std::uint16_t modelMask;
    std::int32_t kindCount;
    std::int16_t kinds[12];
};

constexpr std::size_t kHolderKindsCount = 9;
extern const HolderKinds kHolderKinds[kHolderKindsCount];

struct HolderLimits {
    std::uint16_t modelMask;
    float maxLength[kCategoryCount];
    float maxWidth[kCategoryCount];
};

constexpr std::size_t kHolderLimitsCount = 5;
extern const HolderLimits kHolderLimits[kHolderLimitsCount];
