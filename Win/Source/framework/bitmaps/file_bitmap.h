// A BMP file in memory, made from a header and its pixels.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "platform/window/drawing/gdi_objects.h"

class CFileBitmap {
public:
    CFileBitmap() = default;
    CFileBitmap(const BITMAPINFO* header, std::span<const std::uint8_t> pixels) { Create(header, pixels); }

    // False, and empty, without a header, pixels or memory.
    bool Create(const BITMAPINFO* header, std::span<const std::uint8_t> pixels);
    std::span<const std::uint8_t> GetBuffer() const { return {m_buffer.get(), m_fileSize}; }
    std::uint32_t GetFileSize() const { return m_fileSize; }

private:
    std::unique_ptr<std::uint8_t[]> m_buffer;
    std::uint32_t m_fileSize = 0;
};

// For 72 pixels an inch. A negative height means rows top-down.
BITMAPINFO InitBitmapInfoHeader(int bitCount, int height, int width);
// In packed pixels of three bytes.
void SwapRedBlue24(std::span<std::uint8_t> pixels);
