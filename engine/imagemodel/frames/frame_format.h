// The records behind the film-holder frames: a frame is an area that a scanner can scan, a holder position
// one of the places that a holder has for a frame. CFrameManager keeps both lists.
#pragma once

#include <cstdint>
#include <string>

// The number of a frame. These are the ones that scanners treat in their own way; there are more, and stored
// records can hold any number.
enum FrameId : std::int32_t {
    kNoFrame = -1,
    // What the code of a holder can lead to in place of a frame.
    kFrameNoCodeRead = -1,
    kFrameNotRecognised = -2,
    kFrameEmptyPlace = -3,

    kFrame24x36 = 0,
    kFrame60x60 = 1,
    kFrame4x5 = 2,
    kFrameA4Print = 4,
    kFrame4x6Print = 5,
    kFrame24x36x2 = 9,
    kFrame24x36x4 = 10,
    kFrame120x170 = 12,
    kFrameTransmission = 13,
    kFrameDrumTransmission = 14,
    kFrameFlatbedTransmission = 15,
    kFrameStandardHolder = 16,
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
    kFrame60x90MediumFormat = 50,
    kFrameMixed60x60 = 55,
    // Frames below this one are built in, the others made by the user.
    kFirstCustomFrame = 100,
};

// What a frame lies in.
enum FrameCategory : std::int32_t {
    kNoCategory = -2,
    kCategoryFilm = 0,
    kCategoryLongFilm = 1,
    kCategorySlide = 2,
    kCategorySlideFeeder = 3,
    kCategoryPrint = 4,
    kCategoryFlatbed = 5,
    // The two holders of model 13.
    kCategoryStrip = 6,
    kCategoryMediumFormat = 7,
    kCategoryCount = 8,
};

// The holder that a T50 or T70 reports.
enum InsertedHolder : std::int32_t {
    kHolderNone = 0,
    kHolderSlideFeeder = 1,
    kHolderStripFeeder = 2,
    kHolderFocusTarget = 3,
};

// Lengths are in centimetres; masks hold the model bits of scanners, 1 << (model - 1).
struct FrameFormat {
    FrameId id = kNoFrame;
    // The frame that stands for the holder itself.
    FrameId holderKind = kNoFrame;
    // Where the frame starts along the holder.
    float offset = 0.0f;
    // The frame's width for each optical configuration of a scanner.
    float widthA = 6.333f;
    float widthB = 6.333f;
    float widthC = 6.344f;
    float widthD = 6.344f;
    // Along the scan direction.
    float length = 6.45f;
    // The models that know the frame, and those for which the user has it in the lists.
    std::uint16_t modelMask = 0;
    std::uint16_t enabledMask = 0;
    bool reflective = false;
    FrameCategory category = kCategoryFilm;
    std::string name;
    // The frame that this one belongs to (none: kNoFrame), its position there, and that frame's name.
    FrameId linkId = kNoFrame;
    std::uint8_t linkPosition = 0;
    std::string linkName;
    std::int16_t sortOrder = 0;

    bool IsCustom() const { return id >= kFirstCustomFrame; }
};

struct HolderPosition {
    // What the holder tells of itself.
    std::uint16_t holderCode = 0;
    // Only translates a holder code into a frame; look-ups by frame pass over it.
    bool alias = false;
    // 0 stands for the whole of a holder with several positions.
    std::uint8_t index = 255;
    // Whether scan start, width and length are those of an aperture.
    bool hasGeometry = true;
    FrameId frameId = kNoFrame;
    // The frame that describes this position.
    FrameId variantId = kNoFrame;
    // Replaces the frame's own offset.
    float offset = 0.0f;
    float scanStart = 0.0f;
    float width = 0.0f;
    float length = 0.0f;
    std::uint16_t modelMask = 0;

    // Made by the user, and therefore stored.
    bool IsCustom() const { return !alias && holderCode >= 2048 && holderCode <= 20479; }
};
