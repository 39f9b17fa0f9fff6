/*
 * Loads pictures by passing a file to the decoder for its format, and saves them as JPEG. Files on
 * disk and bytes in memory take the same path, as bytes are first put into a CMemFile. Decoders
 * throw, and Try turns that into a false result and a stored text.
 */
#include "platform/image/raster_image.h"

#include <stdexcept>
#include <string_view>

#include "platform/base/file.h"
#include "platform/image/codecs.h"

namespace {

// The limit of JPEG files.
constexpr std::int64_t kMaxSide = 65535;

std::vector<std::uint8_t> ReadAll(CFile& file) {
    std::vector<std::uint8_t> bytes(file.GetLength());
    // Keeps only what was really read.
    bytes.resize(file.Read(bytes.data(), bytes.size()));
    return bytes;
}

// A file shorter than two bytes leaves zeros, which match no format. The position goes back to the
// start for the decoder.
ImageFormat DetectFormat(CFile& file) {
    char start[2] = {};
    file.Read(start, sizeof start);
    file.SeekToBegin();
    const std::string_view signature(start, sizeof start);
    if (signature == "II" || signature == "MM") return ImageFormat::Tiff;
    if (signature == "\xFF\xD8") return ImageFormat::Jpeg;
    if (signature == "\x89P") return ImageFormat::Png;
    if (signature == "BM") return ImageFormat::Bmp;
    throw std::runtime_error("Unknown image format");
}

ImagePixels DecodeFile(CFile& file, ImageFormat format, std::int64_t mostPixels) {
    switch (format) {
        case ImageFormat::Tiff:
            return DecodeTiff(file, mostPixels);
        case ImageFormat::Jpeg:
            return DecodeJpeg(ReadAll(file), mostPixels);
        case ImageFormat::Png:
            return DecodePng(ReadAll(file), mostPixels);
        case ImageFormat::Bmp:
            return DecodeBmp(ReadAll(file), mostPixels);
        default:
            // DetectFormat returns a definite format or throws, so this calls itself only once.
            return DecodeFile(file, DetectFormat(file), mostPixels);
    }
}

}  // namespace

ImagePixels MakePixels(std::int64_t width, std::int64_t height, std::int32_t channels,
                       std::int64_t mostPixels) {
    // Both sides are limited before they are multiplied, so the product stays below 2^32 and
    // cannot overflow 64 bits.
    if (width < 1 || height < 1 || width > kMaxSide || height > kMaxSide || width * height > mostPixels) {
        throw std::runtime_error("The image is empty or too large");
    }
    ImagePixels pixels;
    pixels.width = static_cast<std::int32_t>(width);
    pixels.height = static_cast<std::int32_t>(height);
    pixels.channels = channels;
    pixels.samples.resize(width * height * channels);
    return pixels;
}

// A success leaves the text of an earlier failure in place, so the result has to be looked at
// first.
template <class Step>
bool CRasterImage::Try(const Step& step) {
    try {
        step();
        return true;
    } catch (const std::exception& failure) {
        m_lastError = failure.what();
        return false;
    }
}

bool CRasterImage::Load(const CString& path, ImageFormat format) {
    // Cleared first and assigned only after complete decoding, so IsValid() is false after a
    // failure.
    m_pixels = {};
    return Try([&] {
        CFile file(path, CFile::modeRead);
        m_pixels = DecodeFile(file, format, m_mostPixels);
    });
}

bool CRasterImage::Decode(std::span<const std::uint8_t> bytes, ImageFormat format) {
    m_pixels = {};
    return Try([&] {
        CMemFile file;
        file.Write(bytes.data(), bytes.size());
        file.SeekToBegin();
        m_pixels = DecodeFile(file, format, m_mostPixels);
    });
}

bool CRasterImage::SaveJpeg(const CString& path) {
    return Try([&] {
        CSafeFile file(path);
        EncodeJpeg(m_pixels, m_jpegQuality, file);
        // Reached only when encoding did not throw.
        file.Commit();
    });
}
