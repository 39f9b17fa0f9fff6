// What the image data asks of the TIFF directory of an output file. The directory class of the raw files
// derives from it; the application makes it.
#pragma once

#include <cstdint>

class CStream;

class CImageDirectory {
public:
    virtual ~CImageDirectory() = default;

    // Reserves room in the file for data of more than 4 bytes, and returns the stream at its place for
    // writing them; null when there is no room.
    virtual CStream* AddTagBlock(std::uint16_t tag, std::uint16_t type, std::uint32_t count) = 0;
    // Sets the sizes in pixels, the output type and the resolution (unit 2: inch), and writes the directory.
    // The stream then stands where the pixels begin.
    virtual bool SetImage(std::uint32_t length, std::uint32_t width, std::int32_t outputMode,
                          std::uint16_t resolution, std::uint16_t unit) = 0;
};
