// The private tags of raw capture files, all in the first directory. Their count is the room that is
// reserved; the data tell their own length.
#pragma once

#include <cstddef>
#include <cstdint>

enum CaptureFileTag : std::uint16_t {
    // Only read: a correction and a description.
    kTagOldestSetting = 46272,
    // Version, width and height in 16 bits each, reserved bytes, 8-bit RGB.
    kTagThumbnail = 46273,
    // Only read: a capture record in its legacy form.
    kTagLegacyCaptureInfo = 46274,
    kTagRawSamples = 46275,
    // Only read: the words of a mask, without its size.
    kTagOldestBurnoutMask = 46276,
    // The current index, the count, and each setting with its size.
    kTagBinarySettings = 46277,
    // These two are records with their sizes.
    kTagSourceInfo = 46279,
    kTagBurnoutMask = 46281,
    // A date with its size.
    kTagCustomWhite = 46282,
    // A keyed archive with its size.
    kTagKeyedSettings = 50457,
    // Of newer versions: a thumbnail without the reserved bytes.
    kTagNewerThumbnail = 50458,
};

inline constexpr std::int16_t kThumbnailVersion = 2;
inline constexpr std::size_t kThumbnailHeaderBytes = 6;
inline constexpr std::size_t kThumbnailReservedBytes = 20;

// What the images of raw capture files and DNG files state: 72, without a unit.
inline constexpr std::uint16_t kNominalResolution = 72;
inline constexpr std::uint16_t kNoResolutionUnit = 1;
