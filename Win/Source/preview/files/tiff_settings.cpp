/*
 * Turns an opened TIFF into a setting, a correction paired with a description, that shows the
 * stored picture unchanged. Tag bytes become a profile name through FindOrInstallRGBProfile, and
 * GetInputProfile makes a resolved CFileSpec of it; opening a file and looking its profile up
 * again both take this path. The neutral correction is likewise shared by opening and by
 * resetting. The remaining functions read the application's current image for a save, or put the
 * reason why a file can't be shown into words.
 */
#include "Win/Source/preview/files/tiff_settings.h"

#include <cmath>
#include <string>

#include "Win/Cross/Source/capture/jpeg_conversion.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/colour/profile_installation.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/shell/app.h"
#include "engine/colour/color_manager.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/tag.h"
#include "platform/base/file_system.h"
#include "platform/image/tiff_obstacle.h"

namespace {

// An empty string stands for a profile that is absent or too large, and callers treat both alike.
std::string ReadProfile(const CImageFileDirectory& image) {
    std::uint32_t size = 0;
    CStream* const data = image.SeekTagData(kTagProfile, size);
    // The profiles that people use have some megabytes at most.
    constexpr std::uint32_t largestProfile = 256 << 20;
    // The limit is 256 * 1,048,576 = 268,435,456 bytes. It is tested before the string is
    // allocated, so a tag that states a huge size costs no memory, and the size fits the signed 32
    // bits of the cast below.
    if (!data || size > largestProfile) return {};
    std::string profile(size, '\0');
    // The result of the read becomes the length, so a short read leaves no zero bytes at the end.
    profile.resize(data->Read(profile.data(), static_cast<std::int32_t>(size)));
    return profile;
}

// Only 16 bits count as deep and only one sample counts as gray; whatever else comes gets an 8-bit
// or RGB mode. Three samples of 16 bits give kModeRGB16.
OutputMode FindMode(const CImageFileDirectory& image) {
    const bool isDeep = image.GetBitsPerSample() == 16;
    if (image.GetSamplesPerPixel() == 1) return isDeep ? kModeGray16 : kModeGray;
    return isDeep ? kModeRGB16 : kModeRGB;
}

// How the stored picture becomes upright: mirrored first, and then turned.
void SetOrientation(const CImageFileDirectory& image, CImageDescription& description) {
    struct Orientation {
        bool mirror;
        std::int16_t rotation;
    };
    // By the value of the tag, which begins with 1.
    constexpr Orientation orientations[] = {{false, 0},  {true, 0},   {false, 180}, {true, 180},
                                            {true, 270}, {false, 90}, {true, 90},   {false, 270}};
    const CTag* const tag = image.FindTag(kTagOrientation);
    // A missing tag counts as 1. The value 6 takes entry 5, which is a turn by 90 without a
    // mirror; 0 or 9 lie outside the table and take the first entry, which changes nothing.
    const std::uint32_t value = tag ? tag->GetValue() : 1;
    const Orientation wanted =
        value >= 1 && value <= std::size(orientations) ? orientations[value - 1] : orientations[0];
    description.SetMirror(wanted.mirror);
    description.SetRotation(wanted.rotation);
}

std::unique_ptr<CImageCorrection> MakeNeutralCorrection() {
    auto correction = std::make_unique<CImageCorrection>();
    SetNeutralLevels(*correction);
    return correction;
}

// Without a profile of its own the file is shown as by other programs.
CFileSpec GetInputProfile(const CString& profile) {
    // A file without a profile gets the sRGB one, or the default key when that search finds no
    // name. For a file with a profile the spec begins without a name, so the next test passes and
    // fills in its own.
    CFileSpec input = profile.IsEmpty() ? FindSRGBProfile(*GetApp()->GetColorManager()) : CFileSpec();
    if (input.GetName().empty())
        input.SetName(profile.IsEmpty() ? std::string(kDefaultRGBKey) : profile.String());
    // By its name, which users read.
    return GetApp()->GetColorManager()->ResolveProfileKey(input, kProfileRGB);
}

}  // namespace

// ResetLevels runs first, so that the gamma and the shadows set after it have the last word.
void SetNeutralLevels(CImageCorrection& correction) {
    correction.ResetLevels();
    // This gamma leaves all levels as they are.
    correction.SetGamma(2);
    for (std::int32_t channel = 0; channel < 4; ++channel)
        correction.SetShadow(channel, 0);
}

// Reads the file anew, but takes the same steps as MakeSettingOfTiff, so the two results can be
// compared. A readable file without a profile gives the sRGB profile, not an empty spec.
CFileSpec FindProfileOfTiff(const CFileSpec& file) {
    CScannerTIFF tiff;
    if (!tiff.OpenFile(file)) return CFileSpec();
    return GetInputProfile(FindOrInstallRGBProfile(ReadProfile(*tiff.GetDirectory())));
}

// The file must be open already, since its directory is used at once. The caller owns the result.
std::unique_ptr<CImageSetting> MakeSettingOfTiff(const CScannerTIFF& file, const CImageDescription& current) {
    const CImageFileDirectory& image = *file.GetDirectory();
    std::unique_ptr<CImageCorrection> correction = MakeNeutralCorrection();
    correction->SetMode(FindMode(image));
    // The colours stay in the file's own profile.
    const CString profile = FindOrInstallRGBProfile(ReadProfile(image));
    correction->SetInputProfile(GetInputProfile(profile));
    // An empty name means that the profile set above is only assumed for the file, and then it
    // isn't embedded.
    correction->SetEmbedProfile(!profile.IsEmpty());

    auto description = std::make_unique<CImageDescription>(current);
    // Four zeros mean no crop. The copied one belongs to the picture that was current before.
    description->SetCrop(0, 0, 0, 0);
    SetOrientation(image, *description);
    const float resolution = file.GetFileResolution();
    description->SetResolution(static_cast<std::uint16_t>(std::lround(resolution)));
    // The description holds whole numbers, and the zoom makes up for the rounding: 299.6 is stored
    // as 300 with a zoom of about 99.87. The resolution must be set first, because it is read back
    // here.
    description->SetZoom(100 * resolution / description->GetResolution());
    return std::make_unique<CImageSetting>(std::move(correction), std::move(description));
}

// Carries the neutral values over group by group through an archive in memory, instead of
// assigning the whole object. What belongs to no group therefore keeps its value.
void ResetCorrectionsOfTiff(CImageCorrection& correction) {
    const std::unique_ptr<CImageCorrection> neutral = MakeNeutralCorrection();
    const std::unique_ptr<CKeyCoder> archive = gStreamFactory->CreateKeyCoder(nullptr, 0);
    for (std::int32_t group = 0; group < kGroupCount; ++group) {
        neutral->WriteTaggedGroup(CorrectionGroup{group}, *archive);
        correction.ReadTaggedGroup(CorrectionGroup{group}, *archive);
    }
}

// Needs image data to exist, as it is used without a test.
std::unique_ptr<CImageSetting> CopyOutputSettingsOfTiff() {
    // A save gives a picture without a crop its whole area.
    const CImageDescription description = GetImageData()->DescribeOutput();
    std::unique_ptr<CImageSetting> setting =
        CSetupHandler::MakeImageSetting(GetImageCorrection(), &description);
    // Soft proofing belongs to how the picture is looked at, so it must not make two outputs
    // differ.
    setting->GetCorrection()->SetSoftProof(false);
    return setting;
}

CString DescribeTiffObstacle(const CFileSpec& file) {
    switch (FindTiffObstacle(file.GetFullPath().c_str())) {
        case TiffObstacle::OnlyPreview:
            return GetLocalizedString(
                "The full picture is stored in a form that cannot be opened, such as a camera's raw data.",
                62200);
        case TiffObstacle::BigTiff:
            return GetLocalizedString("BigTIFF files cannot be opened.", 62213);
        case TiffObstacle::Compressed:
            return GetLocalizedString("Only files without compression can be opened.", 62201);
        case TiffObstacle::Scattered:
            return GetLocalizedString("Only files that hold their picture row by row can be opened.", 62202);
        case TiffObstacle::OtherColours:
            return GetLocalizedString("Only files with RGB or gray colors can be opened.", 62203);
        case TiffObstacle::OtherSamples:
            return GetLocalizedString("Only files with 8 or 16 bits for each color can be opened.", 62204);
        case TiffObstacle::Incomplete:
            return GetLocalizedString("The file is damaged, or ends before its picture does.", 62205);
        // A file that is gone gives an empty text, as a readable one does. Given an empty reason,
        // ReportNotLoaded looks for the file itself and then says that it doesn't exist.
        case TiffObstacle::NotReadable:
            return FileOrFolderExists(file.GetFullPath())
                       ? GetLocalizedString("It is neither a capture nor a TIFF file.", 62211)
                       : "";
        default:
            return {};
    }
}
