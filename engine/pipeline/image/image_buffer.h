// An image of 16-bit RGB pixels in memory that is filled and read line by line. It is made once for its
// largest size. Copies share their pixels until one of them is written: a thread can go on reading its copy
// while the next image arrives. Only the thread that writes may make and destroy copies.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/foundation/pixels/rgb_pixel.h"

class CImageBuffer {
public:
    CImageBuffer() = default;
    explicit CImageBuffer(std::uint32_t pixelLimit);

    // Begins a new image, whose pixels are still to be written. It must have fewer of them than the limit;
    // false otherwise.
    bool SetSize(std::int32_t width, std::int32_t height);
    // Lines after the last one are ignored.
    void PutLine(const std::uint16_t* line);
    // After the last line the destination stays as it is.
    void GetLine(std::uint16_t* line);
    void RewindRead() { m_readPosition = 0; }
    void RewindWrite() { m_writePosition = 0; }
    // Makes the image black.
    void Clear();
    // Whether anything was written since the image was begun or made black.
    bool HasPicture() const { return m_hasPicture; }

    // Black outside of the image.
    CRGBPixel GetPixel(std::int32_t x, std::int32_t y) const;
    // From 0 to 1 across the image.
    CRGBPixel GetPixelAt(double x, double y) const;

    std::int32_t GetWidth() const { return m_width; }
    std::int32_t GetHeight() const { return m_height; }
    const std::uint16_t* GetData() const { return m_data->data(); }
    std::uint16_t* GetWritableData();
    // What PutLine has filled since the last rewind.
    std::uint32_t GetPixelsWritten() const { return m_writePosition; }
    std::uint32_t GetPixelLimit() const { return m_pixelLimit; }

private:
    using Samples = std::vector<std::uint16_t>;

    std::shared_ptr<Samples> m_data = std::make_shared<Samples>();
    std::uint32_t m_pixelLimit = 0;
    std::uint32_t m_pixelsInUse = 0;
    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    // In pixels from the start.
    std::uint32_t m_readPosition = 0;
    std::uint32_t m_writePosition = 0;
    bool m_hasPicture = false;
};
