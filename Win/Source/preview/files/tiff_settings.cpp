#include "Win/Source/preview/files/tiff_settings.h"

#include <cmath>
#include <string>

#include "Win/Cross/Source/colour/profile_installation.h"
#include "engine/colour/color_manager.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/tag.h"

namespace {

std::string ReadProfile(const CImageFileDirectory& image) {
    std::uint32_t size = 0;
    CStream* const data = image.SeekTagData(kTagProfile, size);
    // The profiles that people use have some megabytes at most.
    constexpr std::uint32_t largestProfile = 256 << 20;
    if (!data || size > largestProfile) return {};
    std::string profile(size, '\0');
    profile.resize(data->Read(profile.data(), static_cast<std::int32_t>(size)));
    return profile;
}

// Inks are read as RGB.
OutputMode FindMode(const CImageFileDirectory& image) {
    const bool isDeep = image.GetBitsPerSample() == 16;
    if (image.GetSamplesPerPixel() == 1) return isDeep ? kModeGray16 : kModeGray;
    return isDeep ? kModeRGB16 : kModeRGB;
}

std::unique_ptr<CImageCorrection> MakeNeutralCorrection() {
    auto correction = std::make_unique<CImageCorrection>();
    // This gamma leaves all levels as they are.
    correction->SetGamma(2);
    for (std::int32_t channel = 0; channel < 4; ++channel)
        correction->SetShadow(channel, 0);
    return correction;
}

}  // namespace

std::unique_ptr<CImageSetting> MakeSettingOfTiff(const CScannerTIFF& file, const CImageDescription& current) {
    const CImageFileDirectory& image = *file.GetDirectory();
    std::unique_ptr<CImageCorrection> correction = MakeNeutralCorrection();
    correction->SetMode(FindMode(image));
    // The colours stay in the file's own profile. Without one they are shown like those of most pictures.
    const CString profile = FindOrInstallRGBProfile(ReadProfile(image));
    CFileSpec input;
    input.SetName(profile.IsEmpty() ? std::string(kDefaultRGBKey) : profile.String());
    correction->SetInputProfile(input);
    correction->SetEmbedProfile(!profile.IsEmpty());

    auto description = std::make_unique<CImageDescription>(current);
    description->SetCrop(0, 0, 0, 0);
    description->SetRotation(0);
    description->SetMirror(false);
    const float resolution = file.GetFileResolution();
    description->SetResolution(static_cast<std::uint16_t>(std::lround(resolution)));
    description->SetZoom(100 * resolution / description->GetResolution());
    return std::make_unique<CImageSetting>(std::move(correction), std::move(description));
}
