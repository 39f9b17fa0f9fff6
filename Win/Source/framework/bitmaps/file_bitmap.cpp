/*
 * Builds a BMP file in one block: file header, info header, pixels and four spare zero bytes. The
 * helpers prepare a matching info header and swap the colour order of 24-bit pixels.
 */
#include "Win/Source/framework/bitmaps/file_bitmap.h"

#include <cstdlib>
#include <cstring>
#include <limits>

#include "Win/Source/framework/system/platform_ptr.h"

namespace {

// Unpacked, the numbers would be aligned to four bytes and the header would take 16 bytes instead
// of the 14 of the format.
struct [[gnu::packed]] FileHeader {
    char type[2] = {'B', 'M'};
    std::uint32_t fileSize = 0;
    std::uint32_t reserved = 0;
    std::uint32_t pixelOffset = 0;
};

constexpr std::uint32_t kPixelOffset = sizeof(FileHeader) + sizeof(BITMAPINFOHEADER);
constexpr std::uint32_t kSpareBytes = sizeof(RGBQUAD);
constexpr std::int32_t kPixelsPerMetre = 2834;

}  // namespace

bool CFileBitmap::Create(const BITMAPINFO* header, std::span<const std::uint8_t> pixels) {
    // Cleared before the checks, so that a failure leaves no earlier file behind.
    m_buffer.reset();
    m_fileSize = 0;
    const std::size_t size = kPixelOffset + pixels.size() + kSpareBytes;
    // The header stores the file size in 32 bits, so a larger file is refused.
    if (!header || pixels.empty() || size > std::numeric_limits<std::uint32_t>::max()) return false;
    m_buffer = NewByteArrayNoThrow(size);
    if (!m_buffer) return false;
    m_fileSize = static_cast<std::uint32_t>(size);
    const FileHeader fileHeader{.fileSize = m_fileSize, .pixelOffset = kPixelOffset};
    std::memcpy(&m_buffer[0], &fileHeader, sizeof fileHeader);
    std::memcpy(&m_buffer[sizeof fileHeader], &header->bmiHeader, sizeof header->bmiHeader);
    std::memcpy(&m_buffer[kPixelOffset], pixels.data(), pixels.size());
    std::memset(&m_buffer[size - kSpareBytes], 0, kSpareBytes);
    return true;
}

BITMAPINFO InitBitmapInfoHeader(int bitCount, int height, int width) {
    BITMAPINFO info;
    BITMAPINFOHEADER& header = info.bmiHeader;
    header.biWidth = width;
    header.biHeight = height;
    header.biBitCount = static_cast<std::uint16_t>(bitCount);
    // Multiplied in 64 bits, and without the sign of a top-down height: 100 by -50 at 24 bits
    // gives 15000.
    header.biSizeImage = static_cast<std::uint32_t>(std::int64_t{width} * std::abs(height) * bitCount / 8);
    header.biXPelsPerMeter = header.biYPelsPerMeter = kPixelsPerMetre;
    return info;
}

void SwapRedBlue24(std::span<std::uint8_t> pixels) {
    // One or two bytes left over at the end stay as they are.
    for (std::size_t place = 0; place + 3 <= pixels.size(); place += 3)
        std::swap(pixels[place], pixels[place + 2]);
}
