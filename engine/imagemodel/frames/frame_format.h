// The records behind the film-holder frames: a frame is an area that a scanner can scan, a holder position
// one of the places that a holder has for a frame. CFrameManager keeps both lists.
#pragma once

#include <cstdint>
#include <string>

// Frames below this id are built in, the others made by the user.
constexpr std::int32_t kFirstCustomFrame = 100;

// Lengths are in centimetres; masks hold the model bits of scanners, 1 << (model - 1).
struct FrameFormat {
    std::int32_t id = -1;
    // The id of the frame that stands for the holder itself.
    std::int32_t holderKind = -1;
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
    // 0 to 7; 3 needs the slide feeder, 6 and 7 are the holders of model 13.
    std::int32_t category = 0;
    std::string name;
    // The frame that this one belongs to (-1 none), its position there, and that frame's name.
    std::int32_t linkId = -1;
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
    std::int32_t frameId = -1;
    // The frame that describes this position.
    std::int32_t variantId = -1;
    // Replaces the frame's own offset.
    float offset = 0.0f;
    float scanStart = 0.0f;
    float width = 0.0f;
    float length = 0.0f;
    std::uint16_t modelMask = 0;

    // Made by the user, and therefore stored.
    bool IsCustom() const { return !alias && holderCode >= 2048 && holderCode <= 20479; }
};
