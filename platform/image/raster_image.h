// A picture of 8-bit samples in memory that is read from TIFF, JPEG, PNG and BMP files and saved as JPEG.
// Failures are returned, with a text in GetLastError(). Objects may be used on any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/base/string.h"

enum class ImageFormat { Detect, Bmp, Jpeg, Png, Tiff };

// Rows from the top without gaps. A pixel is grey (1 channel), RGB (3), or RGB with straight alpha (4).
struct ImagePixels {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t channels = 3;
    std::vector<std::uint8_t> samples;
    // Pixels per inch.
    double resolution = 72;
    // Empty without an ICC profile.
    std::vector<std::uint8_t> profile;
    // A TIFF file's image resources, which hold its IPTC texts. A JPEG file takes them over.
    std::vector<std::uint8_t> resources = {};
};

class CRasterImage {
public:
    static constexpr std::int32_t kDefaultJpegQuality = 90;
    // A gigapixel.
    static constexpr std::int64_t kMostPixels = std::int64_t{1} << 30;

    CRasterImage() = default;
    explicit CRasterImage(ImagePixels pixels) : m_pixels(std::move(pixels)) {}
    virtual ~CRasterImage() = default;

    // A failure leaves no picture.
    bool Load(const CString& path, ImageFormat format = ImageFormat::Detect);
    bool Decode(std::span<const std::uint8_t> file, ImageFormat format = ImageFormat::Detect);
    // An older file stays as it is until the new one is whole. Alpha is dropped.
    bool SaveJpeg(const CString& path);

    bool IsValid() const { return !m_pixels.samples.empty(); }
    std::int32_t GetWidth() const { return m_pixels.width; }
    std::int32_t GetHeight() const { return m_pixels.height; }
    const ImagePixels& GetPixels() const { return m_pixels; }

    // Larger pictures are not loaded. They would take gigabytes.
    void SetMostPixels(std::int64_t count) { m_mostPixels = count; }
    // From 1 to 100.
    void SetJpegQuality(std::int32_t quality) { m_jpegQuality = quality; }

    const std::string& GetLastError() const { return m_lastError; }

private:
    template <class Step>
    bool Try(const Step& step);

    ImagePixels m_pixels;
    std::int64_t m_mostPixels = kMostPixels;
    std::int32_t m_jpegQuality = kDefaultJpegQuality;
    std::string m_lastError;
};
