/*
 * Turns an uncompressed BMP file in memory into RGB rows from the top; the header fields are
 * checked against the file's size first, because the copying loop checks no bounds itself.
 */
#include <cstdlib>
#include <stdexcept>

#include "platform/image/codecs.h"

namespace {

// Places in the file header and the info header after it.
enum Offset {
    kPixelOffset = 10,
    kWidth = 18,
    kHeight = 22,
    kBitCount = 28,
    kCompression = 30,
    kHeadersEnd = 54
};

// The caller makes sure that the bytes exist. Four bytes FF FF FF FF give -1, which a height may
// be.
std::int32_t ReadLittleEndian(std::span<const std::uint8_t> file, std::size_t offset, int size = 4) {
    std::uint32_t value = 0;
    while (size-- > 0)
        value = value << 8 | file[offset + size];
    return static_cast<std::int32_t>(value);
}

}  // namespace

// Uncompressed, with 24 or 32 bits a pixel.
ImagePixels DecodeBmp(std::span<const std::uint8_t> file, std::int64_t mostPixels) {
    if (file.size() < kHeadersEnd || file[0] != 'B' || file[1] != 'M')
        throw std::runtime_error("Not a BMP file");
    const std::int32_t bits = ReadLittleEndian(file, kBitCount, 2);
    if ((bits != 24 && bits != 32) || ReadLittleEndian(file, kCompression) != 0) {
        throw std::runtime_error("This kind of BMP file is not supported");
    }
    const std::int64_t width = ReadLittleEndian(file, kWidth);
    const std::int64_t signedHeight = ReadLittleEndian(file, kHeight);
    const std::int64_t height = std::abs(signedHeight);
    const std::int64_t start = static_cast<std::uint32_t>(ReadLittleEndian(file, kPixelOffset));
    // Rows are padded to whole groups of 4 bytes: 3 pixels of 24 bits make (72 + 31) / 32 = 3
    // groups, so 12 bytes, of which 9 are colour.
    const std::int64_t rowBytes = (width * bits + 31) / 32 * 4;
    // The width is tested first, as a width of 0 would make rowBytes 0 and the division fail.
    if (width < 1 || (std::ssize(file) - start) / rowBytes < height) {
        throw std::runtime_error("The BMP file is too short");
    }

    ImagePixels pixels = MakePixels(width, height, 3, mostPixels);
    std::uint8_t* out = pixels.samples.data();
    for (std::int64_t y = 0; y < height; ++y) {
        // With a positive height the file begins with the bottom row.
        const std::uint8_t* in = &file[start + rowBytes * (signedHeight < 0 ? y : height - 1 - y)];
        for (std::int64_t x = 0; x < width; ++x, in += bits / 8) {
            *out++ = in[2];
            *out++ = in[1];
            *out++ = in[0];
        }
    }
    return pixels;
}
