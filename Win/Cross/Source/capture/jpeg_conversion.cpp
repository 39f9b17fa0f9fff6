#include "Win/Cross/Source/capture/jpeg_conversion.h"

#include <algorithm>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/image/raster_image.h"

std::int32_t GetJpegQuality(std::int16_t qualityCode) {
    constexpr std::pair<std::int16_t, std::int32_t> qualities[] = {{-1, CRasterImage::kDefaultJpegQuality},
                                                                   {0, 20},
                                                                   {256, 30},
                                                                   {512, 40},
                                                                   {768, 60},
                                                                   {1023, 80},
                                                                   {1024, 100}};
    for (const auto& [code, quality] : qualities) {
        if (code == qualityCode) return quality;
    }
    return 75;
}

bool ConvertTIFFToJPEG(const CFileSpec& tiff, const CFileSpec& jpeg, std::int16_t qualityCode) {
    CRasterImage image;
    if (!image.Load(tiff.GetFullPath())) {
        DebugLogAlways("Failure: 3.ConvertTIFFToJPEG failed: %s", image.GetLastError().c_str());
        return false;
    }
    image.SetJpegQuality(GetJpegQuality(qualityCode));
    if (image.SaveJpeg(jpeg.GetFullPath())) return true;
    DebugLogAlways("Failure: 1.ConvertTIFFToJPEG failed: %s", image.GetLastError().c_str());
    return false;
}

bool MakeJPEG(const CFileSpec& jpeg, std::vector<std::uint8_t> rgb, std::int32_t width, std::int32_t height,
              std::vector<std::uint8_t> profile, std::int16_t qualityCode) {
    const std::int32_t keptWidth = width / 4 * 4;
    if (keptWidth <= 0 || height <= 0 || rgb.size() < 3 * std::size_t(width) * height) return false;
    const std::size_t keptBytes = 3 * std::size_t(keptWidth);
    for (std::size_t row = 1; keptWidth != width && row < std::size_t(height); ++row) {
        const auto start = rgb.begin() + 3 * row * width;
        std::copy(start, start + keptBytes, rgb.begin() + row * keptBytes);
    }
    rgb.resize(keptBytes * height);

    CRasterImage image(
        {.width = keptWidth, .height = height, .samples = std::move(rgb), .profile = std::move(profile)});
    image.SetJpegQuality(GetJpegQuality(qualityCode));
    if (image.SaveJpeg(jpeg.GetFullPath())) return true;
    DebugLogAlways("Failure: MakeJPEG failed: %s", image.GetLastError().c_str());
    return false;
}

std::vector<std::uint8_t> ConvertToSRGB(std::vector<std::uint8_t>& rgb, const CImageCorrection& correction,
                                        CColorManager& colors) {
    const CProfileHold profiles(&colors);
    CFileSpec input = correction.GetInputProfile();
    colors.ValidateProfile(kProfileInput, input);
    if (input.GetName().empty()) return {};
    for (const char* name : {"sRGB Profile.icc", "sRGB Color Space Profile.icm"}) {
        CFileSpec output;
        output.SetName(name);
        colors.ValidateProfile(kProfileRGB, output);
        if (output.GetName().empty()) continue;
        colors.ApplyColorWorld8(CColorWorld(input, output), rgb.data(),
                                static_cast<std::int32_t>(rgb.size() / 3));
        CStreamMemory profile;
        colors.FlattenProfile(&profile, output);
        return profile.GetBytes();
    }
    return {};
}
