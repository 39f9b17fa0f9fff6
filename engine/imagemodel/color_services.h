// What corrections and documents ask of colour management. The colour manager derives from it and stays
// its owner's; whoever takes a pointer also accepts none.
#pragma once

#include <cstdint>

class CFileSpec;
class CStream;

class CColorServices {
public:
    virtual ~CColorServices() = default;

    // Converts 14-bit RGB pixels in place through the transform of a target and colour kind.
    virtual void RGBToRGB(std::int32_t target, std::uint16_t* pixels, std::int32_t count,
                          std::int32_t colorKind) = 0;

    // Names the profile that an image of this output type carries; -1 when it carries none.
    virtual std::int16_t GetProfileToEmbed(std::int32_t outputMode, CFileSpec& profile,
                                           std::int32_t& profileKind) = 0;

    // Writes the profile's bytes and answers their number.
    virtual std::int32_t FlattenResolvedProfileEx(CStream& stream, const CFileSpec& profile,
                                                  std::int32_t profileKind) = 0;
};
