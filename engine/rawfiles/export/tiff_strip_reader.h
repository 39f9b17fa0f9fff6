// Reads the images that the final pass writes: uncompressed TIFF files with all pixels in one strip.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

class CStream;

class CTiffStripReader {
public:
    // False for a file of another kind. Afterwards the stream stands at the first pixel.
    bool Open(CStream& stream);

    struct Entry {
        std::uint16_t tag;
        std::uint16_t type;
        std::uint32_t count;
        // The value itself when it fits, otherwise where it is; in the file's byte order.
        std::array<std::uint8_t, 4> value;
    };
    const Entry* FindTag(std::uint16_t tag) const;
    // Reads whole numbers, at most `count`, which becomes the number of values that there were.
    void ReadValues(CStream& stream, const Entry& entry, std::uint32_t* values, std::int32_t& count) const;

    bool IsBigEndian() const { return m_bigEndian; }

    struct Image {
        std::uint32_t width = 0;
        std::uint32_t height = 0;
        std::uint16_t bitsPerSample = 0;
        std::uint16_t samplesPerPixel = 0;
        // 1 grey, 3 RGB, 4 CMYK.
        std::uint16_t colorMode = 0;
        std::uint32_t stripOffset = 0;

        std::uint32_t GetBytesPerSample() const { return bitsPerSample / 8; }
        std::uint32_t GetBytesPerPixel() const { return samplesPerPixel * GetBytesPerSample(); }
        bool IsLike(const Image& other) const;
    };
    const Image& GetImage() const { return m_image; }

private:
    std::uint32_t GetNumber(const std::uint8_t* bytes, std::int32_t size) const;
    bool ReadDirectory(CStream& stream);
    bool ReadImage(CStream& stream);
    std::uint32_t ReadFirstValue(CStream& stream, std::uint16_t tag) const;

    bool m_bigEndian = true;
    std::vector<Entry> m_entries;
    Image m_image;
};
