/*
 * Writes JPEG files from an image file or from RGB samples in memory, and converts samples to
 * sRGB. Both writers map the chosen quality to an encoder number in the same way and report
 * failure by returning false.
 */
#include "Win/Cross/Source/capture/jpeg_conversion.h"

#include <algorithm>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/image/raster_image.h"

std::int32_t GetEncoderQuality(const JpegOptions& options) {
    switch (options.quality) {
        case JpegQuality::kNotChosen:
            return CRasterImage::kDefaultJpegQuality;
        case JpegQuality::kMinimum:
            return 20;
        case JpegQuality::kLow:
            return 30;
        case JpegQuality::kNormal:
            return 40;
        case JpegQuality::kHigh:
            return 60;
        case JpegQuality::kMaximum:
            return 80;
        case JpegQuality::kLossless:
            return 100;
    }
    // Reached only by a value that matches none of the cases.
    return 75;
}

bool ConvertTIFFToJPEG(const CFileSpec& tiff, const CFileSpec& jpeg, const JpegOptions& options) {
    CRasterImage image;
    if (!image.Load(tiff.GetFullPath())) {
        DebugLogAlways("Failure: 3.ConvertTIFFToJPEG failed: %s", image.GetLastError().c_str());
        return false;
    }
    image.SetJpegQuality(GetEncoderQuality(options));
    if (image.SaveJpeg(jpeg.GetFullPath())) return true;
    DebugLogAlways("Failure: 1.ConvertTIFFToJPEG failed: %s", image.GetLastError().c_str());
    return false;
}

bool MakeJPEG(const CFileSpec& jpeg, ImagePixels pixels, const JpegOptions& options) {
    const std::int32_t width = pixels.width;
    const std::int32_t height = pixels.height;
    // Rounds down: 1003 becomes 1000, and a width below 4 becomes 0 and is refused.
    const std::int32_t keptWidth = width / 4 * 4;
    std::vector<std::uint8_t>& rgb = pixels.samples;
    // The signs are tested first, so a negative size never reaches the unsigned product.
    if (keptWidth <= 0 || height <= 0 || rgb.size() < 3 * std::size_t(width) * height) return false;
    const std::size_t keptBytes = 3 * std::size_t(keptWidth);
    // Closes the gaps that the cut columns leave. With width 1003, row 1 moves from byte 3009 to
    // byte 3000. Row 0 is in place already, and since each row moves towards the front, a forward
    // copy is right even where source and target overlap.
    for (std::size_t row = 1; keptWidth != width && row < std::size_t(height); ++row) {
        const auto start = rgb.begin() + 3 * row * width;
        std::copy(start, start + keptBytes, rgb.begin() + row * keptBytes);
    }
    rgb.resize(keptBytes * height);
    pixels.width = keptWidth;

    CRasterImage image(std::move(pixels));
    image.SetJpegQuality(GetEncoderQuality(options));
    if (image.SaveJpeg(jpeg.GetFullPath())) return true;
    DebugLogAlways("Failure: MakeJPEG failed: %s", image.GetLastError().c_str());
    return false;
}

CFileSpec FindSRGBProfile(CColorManager& colors) {
    for (const char* name : {"sRGB Profile.icc", "sRGB Color Space Profile.icm"}) {
        CFileSpec profile;
        profile.SetName(name);
        // A profile counts as found when its name is still set after this call.
        colors.ValidateProfile(kProfileRGB, profile);
        if (!profile.GetName().empty()) return profile;
    }
    return {};
}

std::vector<std::uint8_t> ConvertToSRGB(std::vector<std::uint8_t>& rgb, const CImageCorrection& correction,
                                        CColorManager& colors) {
    const CProfileHold profiles(&colors);
    CFileSpec input = correction.GetInputProfile();
    colors.ValidateProfile(kProfileInput, input);
    const CFileSpec output = FindSRGBProfile(colors);
    // Both profiles are settled before a sample is touched, so an empty result means unchanged
    // pixels.
    if (input.GetName().empty() || output.GetName().empty()) return {};
    // Converts in place; the count is in pixels, so 3000 bytes are 1000.
    colors.ApplyColorWorld8(CColorWorld(input, output), rgb.data(),
                            static_cast<std::int32_t>(rgb.size() / 3));
    CStreamMemory profile;
    colors.FlattenProfile(&profile, output);
    return profile.GetBytes();
}
