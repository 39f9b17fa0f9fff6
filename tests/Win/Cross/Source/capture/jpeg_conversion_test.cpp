/*
 * Converts a preview's pixels to sRGB and writes them as a JPEG that carries the profile returned
 * by the conversion. The data folder is redirected before the profiles are installed, so that they
 * land in the temporary folder, where the colour manager then looks for them. The finished file is
 * examined with ImageMagick's identify.
 */
#include "Win/Cross/Source/capture/jpeg_conversion.h"

#include <gmock/gmock.h>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/colour/profile_files.h"
#include "platform/image/raster_image.h"
#include "tests/Win/Cross/Source/catalogue_fixture.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/shipped_profiles.h"

using JpegConversionTest = CatalogueFixture;

TEST_F(JpegConversionTest, APreviewIsConvertedToTheProfileThatItCarries) {
    const TemporaryFolder folder;
    setenv("XDG_DATA_HOME", folder.Host("").c_str(), 1);
    ASSERT_TRUE(InstallColorProfile(ShippedProfile("sRGB Profile.icc")));
    ASSERT_TRUE(InstallColorProfile(ShippedProfile("AdobeRGB1998.icc")));
    CICMColorManager colors;
    CImageCorrection correction;
    std::vector<std::uint8_t> rgb;
    for (int i = 0; i < 7 * 2; ++i)
        rgb.insert(rgb.end(), {100, 160, 90});

    // An input profile that cannot be found gives an empty result instead of a profile to embed.
    correction.SetInputProfile(CFileSpec("missing.icc", 0, 0, false, 0, 0));
    EXPECT_TRUE(ConvertToSRGB(rgb, correction, colors).empty());
    correction.SetInputProfile(CFileSpec("AdobeRGB1998.icc", 0, 0, false, 0, 0));
    const std::vector<std::uint8_t> profile = ConvertToSRGB(rgb, correction, colors);
    EXPECT_EQ(std::string(profile.begin(), profile.end()), folder.Read("icc/sRGB Profile.icc"));
    // The same green needs less red in sRGB than in the wider Adobe RGB, so 100 drops below 80.
    // This shows that the pixels were converted in place.
    EXPECT_LT(rgb[0], 80);

    const auto make = [&](std::int32_t width) {
        return MakeJPEG(MakeFileSpec(folder.Program("a.jpg")),
                        {.width = width, .height = 2, .samples = rgb, .profile = profile},
                        {JpegQuality::kHigh});
    };
    // The samples must fit the size: 3 by 2 pixels need 18 bytes, but there are 42, which is just
    // 7 by 2 by 3.
    EXPECT_FALSE(make(3));
    ASSERT_TRUE(make(7));
    const std::string command =
        "identify -format '%w %Q %[profiles]' " + folder.Host("a.jpg") + " > " + folder.Host("facts");
    ASSERT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(folder.Read("facts"), "4 60 icc");
    unsetenv("XDG_DATA_HOME");
}
