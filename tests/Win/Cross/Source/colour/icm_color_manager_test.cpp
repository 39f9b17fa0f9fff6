/*
 * Runs the ICC colour manager on real profile files in a temporary folder and checks its pixels
 * against Little CMS or against worked-out values. The fixture lays out a program folder with the
 * shipped profiles and empty data and config folders; Start then creates a manager, which installs
 * the profiles into data/icc. From there the tests name profiles for input, output, device or
 * monitor, convert a few pixels and look at the profile that would be embedded. Samples of 16 bits
 * run from 0 to 16383. The current device, the monitor list and the default profiles are global,
 * so the fixture's destructor clears them.
 */
#include "Win/Cross/Source/colour/icm_color_manager.h"

#include <gmock/gmock.h>
#include <lcms2.h>

#include <cmath>
#include <cstdlib>
#include <future>
#include <thread>

#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "Win/Cross/Source/colour/monitor_info.h"
#include "Win/Cross/Source/colour/profile_installation.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/streams/stream_memory.h"
#include "platform/colour/device_profiles.h"
#include "platform/colour/profile_files.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/shipped_profiles.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Kept outside the fixture because the device name source is a lambda without captures. Tests
// switch devices by assigning to it.
const char* currentDevice = "";

// A user who has never started the program.
class ICMColorManagerTest : public testing::Test {
protected:
    ICMColorManagerTest() {
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator('\\');
        // The order matters, as create_directory makes one level only: "program" has to exist
        // before "program/Profiles".
        for (const char* folder : {"data", "config", "program", "program/Profiles"}) {
            std::filesystem::create_directory(m_folder.Host(folder));
        }
        setenv("XDG_DATA_HOME", m_folder.Host("data").c_str(), 1);
        setenv("XDG_CONFIG_HOME", m_folder.Host("config").c_str(), 1);
        const std::string shipped = HostPath(ShippedProfile(""));
        for (const auto& file : std::filesystem::directory_iterator(shipped)) {
            // The shipped text files are left out, since the fixture writes an Install.txt of its
            // own below.
            if (file.path().extension() == ".txt") continue;
            std::filesystem::copy(file.path(), m_folder.Host("program/Profiles"));
        }
        // The spaces pad the word to 18 characters, the length of "Profiles installed", which
        // takes its place after an installation.
        m_folder.Write("program/Profiles/Install.txt", "Install           \r\n");
        SetCurrentDeviceNameSource([] { return CString(currentDevice); });
    }
    ~ICMColorManagerTest() override {
        SetCurrentDeviceNameSource(nullptr);
        currentDevice = "";
        gMonitorList.clear();
        // Default profiles are shared between managers, so a temporary one is enough to clear
        // those that a test has set.
        for (int kind = 1; kind < 4; ++kind) {
            CColorManager().SetDefaultProfile(ProfileKind{kind}, "");
        }
        unsetenv("XDG_DATA_HOME");
        unsetenv("XDG_CONFIG_HOME");
        CFileSpec::SetPathSeparator(':');
        ResetApplicationStandIn();
    }

    // Stands for one start of the program. Some tests drop the result at once, because the
    // installation happens in the constructor.
    std::unique_ptr<CICMColorManager> Start() {
        return std::make_unique<CICMColorManager>(m_folder.Program("program\\"));
    }
    std::string Control() const { return m_folder.Read("program/Profiles/Install.txt"); }

    TemporaryFolder m_folder;
};

CFileSpec Named(const std::string& name) {
    CFileSpec profile;
    profile.SetName(name);
    return profile;
}

// Three starts in a row: one with a control text that asks for nothing, one that installs, and one
// by a user whose profiles have changed since.
TEST_F(ICMColorManagerTest, InstallsTheShippedProfilesOnceForEachUser) {
    // Only the padded, capitalised word asks for an installation; this one leaves the data folder
    // without profiles.
    m_folder.Write("program/Profiles/Install.txt", "install");
    Start();
    EXPECT_FALSE(m_folder.Has("data/icc/sRGB Profile.icc"));

    m_folder.Write("program/Profiles/Install.txt", "Install           \r\n");
    // A broken file is reported in one message and doesn't keep the other profiles from being
    // installed.
    m_folder.Write("program/Profiles/broken.icm", "no profile");
    Start();
    EXPECT_TRUE(m_folder.Has("data/icc/sRGB Profile.icc"));
    EXPECT_TRUE(m_folder.Has("data/icc/Solvane Default.icm"));
    EXPECT_THAT(Control(), testing::StartsWith("Profiles installed"));
    EXPECT_THAT(GetApplicationStandIn().messages,
                ElementsAre(testing::AllOf(HasSubstr("Unable to install profile"), HasSubstr("broken.icm"))));

    std::filesystem::remove(m_folder.Host("program/Profiles/broken.icm"));
    // The third start keeps a file that is there, whatever it contains, but puts back one that has
    // been deleted, although the control text already says that the profiles are installed.
    m_folder.Write("data/icc/sRGB Profile.icc", "the user's own");
    std::filesystem::remove(m_folder.Host("data/icc/AdobeRGB1998.icc"));
    Start();
    EXPECT_EQ(m_folder.Read("data/icc/sRGB Profile.icc"), "the user's own");
    EXPECT_TRUE(m_folder.Has("data/icc/AdobeRGB1998.icc"));
}

TEST_F(ICMColorManagerTest, ConvertsLinesAsTheLibraryDoes) {
    const auto colors = Start();
    colors->SetProfileByName(kProfileInput, "AdobeRGB1998.icc");
    colors->SetProfileByName(kProfileRGB, "srgb profile");
    std::vector<std::uint16_t> line;
    for (std::uint32_t i = 0; i < 3 * 20000; ++i) {
        // The product wraps at 32 bits and the shift leaves the upper 14, so the samples are
        // scattered over 0 to 16383; i = 1, for example, gives 10125.
        line.push_back(static_cast<std::uint16_t>(i * 2654435761U >> 18));
    }
    const std::vector<std::uint16_t> original = line;
    const auto width = static_cast<std::int32_t>(line.size() / 3);
    // Conversion is off until SetConvert, and the line must come back unchanged.
    colors->RGBToRGB(kSourceDestination, line.data(), width, kOutRGB);
    EXPECT_EQ(line, original);

    colors->SetConvert(true);
    colors->RGBToRGB(kSourceDestination, line.data(), width, kOutRGB);
    const cmsHPROFILE from = cmsOpenProfileFromFile(m_folder.Host("data/icc/AdobeRGB1998.icc").c_str(), "r");
    const cmsHPROFILE to = cmsOpenProfileFromFile(m_folder.Host("data/icc/sRGB Profile.icc").c_str(), "r");
    // Without optimisation the library calculates each pixel through the full pipeline, which
    // makes it the exact reference.
    const cmsHTRANSFORM direct =
        cmsCreateTransform(from, TYPE_RGB_16, to, TYPE_RGB_16, INTENT_PERCEPTUAL, cmsFLAGS_NOOPTIMIZE);
    std::vector<std::uint16_t> expected = original;
    for (std::uint16_t& sample : expected) {
        // The manager's 14 bits are moved to the top of the library's 16, so 16383 becomes 65532.
        // The comparison shifts back by 2 and allows a difference of one level.
        sample = static_cast<std::uint16_t>(sample << 2);
    }
    cmsDoTransform(direct, expected.data(), expected.data(), static_cast<cmsUInt32Number>(width));
    cmsDeleteTransform(direct);
    cmsCloseProfile(from);
    cmsCloseProfile(to);
    int largest = 0;
    for (std::size_t i = 0; i < line.size(); ++i) {
        largest = std::max(largest, std::abs(line[i] - (expected[i] >> 2)));
    }
    EXPECT_LE(largest, 1);
}

TEST_F(ICMColorManagerTest, FallsBackToPlainFormulasWithoutProfiles) {
    const auto colors = Start();
    colors->SetProfileByName(kProfileInput, "sRGB Profile");
    colors->SetCMYKProfile(Named("missing"));
    colors->SetConvert(true);
    const std::uint16_t black[3] = {};
    std::uint8_t inks[4] = {};
    colors->RGBToCMYK(kSourceDestination, black, inks, 1);
    EXPECT_THAT(inks, ElementsAre(243, 243, 243, 255));
    // A profile for other colours doesn't help either.
    colors->SetCMYKProfile(Named("AdobeRGB1998.icc"));
    colors->RGBToCMYK(kSourceDestination, black, inks, 1);
    EXPECT_THAT(inks, ElementsAre(243, 243, 243, 255));
    colors->SetCMYKProfile(Named("Generic CMYK Profile"));
    colors->RGBToCMYK(kSourceDestination, black, inks, 1);
    // The formula's black, 243 for each colour and 255 for the key, would pass the first check but
    // not the second, so the two together show that the profile was used.
    EXPECT_GT(inks[3], 200);
    EXPECT_LT(inks[0], 220);
}

TEST_F(ICMColorManagerTest, NeverEmbedsAProfileOfAnotherColourSpace) {
    const auto colors = Start();
    colors->SetConvert(true);
    colors->SetProfileByName(kProfileInput, "Solvane Default.icm");
    // A CMYK profile cannot serve as the RGB output.
    colors->SetProfileByName(kProfileRGB, "Generic CMYK Profile.icm");
    CFileSpec embedded;
    ProfileKind kind{};
    // The pixels stay unconverted, so the file carries the profile that they came with.
    ASSERT_TRUE(colors->GetProfileToEmbed(kModeRGB, embedded, kind));
    EXPECT_EQ(embedded.GetName(), "Solvane Default.icm");
    // For CMYK there is no such way out, as the RGB input profile cannot describe inks. An RGB
    // profile and a missing one both mean that nothing is embedded.
    for (const char* unusable : {"sRGB Profile.icc", "missing.icc"}) {
        colors->SetProfileByName(kProfileCMYK, unusable);
        EXPECT_FALSE(colors->GetProfileToEmbed(kModeCMYK, embedded, kind)) << unusable;
    }
}

TEST_F(ICMColorManagerTest, TheGrayProfileFollowsTheInputProfile) {
    const auto colors = Start();
    // Takes the gray profile that would be embedded for this input and reads its tone curve at one
    // half. A gamma of 2.2 gives 0.5 to the power of 2.2, about 0.22, and a straight line gives
    // 0.5.
    const auto grayProfileFor = [&](const char* input) {
        colors->SetProfileByName(kProfileInput, input);
        CStreamMemory stream;
        colors->FlattenProfileToEmbedEx(stream, kModeGray);
        const cmsHPROFILE profile = cmsOpenProfileFromMem(stream.GetBytes().data(), stream.GetBytes().size());
        const float middle =
            cmsEvalToneCurveFloat(static_cast<cmsToneCurve*>(cmsReadTag(profile, cmsSigGrayTRCTag)), 0.5f);
        cmsCloseProfile(profile);
        return middle;
    };
    const cmsHPROFILE linear =
        cmsOpenProfileFromFile(HostPath(ShippedProfile("sRGB Profile.icc")).c_str(), "r");
    cmsToneCurve* const straight = cmsBuildGamma(nullptr, 1.0);
    for (const auto tag : {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag}) {
        // The library stores a copy of the curve, so it can be freed once the profile is saved.
        // The shipped file is only read; the changed profile is saved under another name in the
        // data folder.
        cmsWriteTag(linear, tag, straight);
    }
    cmsSaveProfileToFile(linear, m_folder.Host("data/icc/Linear.icc").c_str());
    cmsFreeToneCurve(straight);
    cmsCloseProfile(linear);
    EXPECT_NEAR(grayProfileFor("Solvane Default.icm"), 0.22, 0.03);
    EXPECT_NEAR(grayProfileFor("Linear.icc"), 0.5, 0.01);
}

TEST_F(ICMColorManagerTest, GrayKeepsItsTonesThroughTheFittedProfile) {
    const auto colors = Start();
    colors->SetProfileByName(kProfileInput, "AdobeRGB1998");
    colors->SetProfileByName(kProfileGray, "Generic Gray Profile");
    colors->SetConvert(true);
    std::uint16_t gray[] = {0, 4000, 8000, 12000, 16383};
    colors->GrayToGray(gray, 5);
    // Both have a gamma of about 2.2.
    const int expected[] = {0, 4000, 8000, 12000, 16383};
    for (int i = 0; i < 5; ++i) {
        EXPECT_NEAR(gray[i], expected[i], 30);
    }
    // The conversion has left its fitted gray profile as a file, named in its description after
    // the input profile.
    const std::string profile = m_folder.Read("data/icc/Korvelunde GrayProfile Input.icm");
    EXPECT_THAT(profile, HasSubstr("AdobeRGB1998 Gray"));
    // In a curve with a single value, the gamma follows 12 bytes of signature, reserved space and
    // count. 2.2 times 256 is 563.2, cut to 563, which is 0x0233.
    const CString path = m_folder.Program("data\\icc\\Korvelunde GrayProfile Input.icm");
    // Steps of 0.05 from 1.2, cut to 8 bits after the point.
    EXPECT_EQ(CColorProfile::Open(path)->GetElement(ProfileSignature("kTRC")).substr(12, 2), "\x02\x33");

    CStreamMemory stream;
    // With conversion off, the pixels keep the input's tones, so the fitted profile is embedded
    // byte for byte, and the result is its size.
    colors->SetConvert(false);
    EXPECT_EQ(colors->FlattenProfileToEmbedEx(stream, kModeGray), static_cast<std::int32_t>(profile.size()));
    EXPECT_EQ(std::string(stream.GetBytes().begin(), stream.GetBytes().end()), profile);
}

TEST_F(ICMColorManagerTest, TheShippedProfilesServeWhereNothingCanBeWritten) {
    // /dev/null is no directory, so no folder can be created below it, whatever rights the user
    // has. Every named profile then has to come from the program's own folder.
    setenv("XDG_DATA_HOME", "/dev/null/data", 1);
    setenv("XDG_CONFIG_HOME", "/dev/null/config", 1);
    const auto colors = Start();
    currentDevice = "scanner";
    colors->SetInputProfile(Named(kDeviceProfileKey));
    EXPECT_EQ(colors->SelectDevice("Solvane Default", "Scscanner", true), 0);
    colors->SetProfileByName(kProfileRGB, "sRGB Profile");
    colors->SetProfileByName(kProfileGray, "Generic Gray Profile");
    colors->SetConvert(true);
    std::uint16_t pixel[] = {4000, 12000, 4000};
    colors->RGBToRGB(kSourceDestination, pixel, 1, kOutRGB);
    // This input's strong green needs far less red in sRGB. An unconverted pixel would still have
    // 4000.
    EXPECT_LT(pixel[0], 1000);
    EXPECT_TRUE(colors->PrepareTransform(kSourceDestination, kOutGray));
    EXPECT_TRUE(colors->PrepareTransform(kSourceSystem, kOutRGB));
    EXPECT_THAT(GetApplicationStandIn().messages, IsEmpty());
    EXPECT_GT(FindInstalledProfiles().size(), 5U);
}

TEST_F(ICMColorManagerTest, AGrayProfileThatCannotBeWrittenIsReportedAndTriedAgain) {
    const auto colors = Start();
    // A directory with the file's name blocks the writing even for root. The failure gives 0 and
    // must not be remembered, as the same call has to succeed once the directory is gone.
    std::filesystem::create_directory(m_folder.Host("data/icc/Korvelunde GrayProfile Output.icm"));
    colors->SetProfileByName(kProfileInput, "AdobeRGB1998");
    EXPECT_EQ(colors->FlattenProfile(nullptr, Named(kGrayInputKey)), 0);
    std::filesystem::remove(m_folder.Host("data/icc/Korvelunde GrayProfile Output.icm"));
    EXPECT_GT(colors->FlattenProfile(nullptr, Named(kGrayInputKey)), 0);
}

TEST_F(ICMColorManagerTest, FindsProfilesByTheNamesThatSettingsHold) {
    const auto colors = Start();
    std::filesystem::copy(m_folder.Host("data/icc/sRGB Profile.icc"), m_folder.Host("data/icc/Film 6-7.icc"));
    colors->SetDefaultProfile(kProfileCMYK, "Generic CMYK Profile");
    // Case, a missing ending, the "Device: " prefix, spaces and brackets don't matter, and a slash
    // matches the hyphen in the file's name. What comes back is the name as it was asked for, not
    // the file's.
    for (const char* name : {"film 6/7", "FILM 6-7.ICC", "Device: film 6-7", "adobe rgb (1998)"}) {
        EXPECT_EQ(colors->GetProfileFileLocation(name).GetName(), name);
    }
    // An ending that is given has to be right: the file ends in .icc, so asking for .icm finds
    // nothing.
    EXPECT_EQ(colors->GetProfileFileLocation("film 6/7.icm").GetName(), "");
    EXPECT_EQ(colors->GetProfileFileLocation(kDefaultCMYKKey).GetName(), kDefaultCMYKKey);
    // The placeholder leads to the default CMYK profile set above, while the gray one has no
    // default and gives 0.
    EXPECT_GT(colors->FlattenProfile(nullptr, Named(kDefaultCMYKKey)), 100000);
    EXPECT_EQ(colors->FlattenProfile(nullptr, Named(kDefaultGrayKey)), 0);
}

TEST_F(ICMColorManagerTest, AProfileThatWasCutShortIsNotThere) {
    const auto colors = Start();
    for (const char* name : {"AdobeRGB1998.icc", "Generic CMYK Profile.icm", "Generic Gray Profile.icm"}) {
        const std::string path = m_folder.Host("data/icc/") + name;
        // Found here and no longer after the cut: the first answer isn't reused, and the whole
        // copy in the program's folder doesn't step in.
        EXPECT_EQ(colors->GetProfileFileLocation(name).GetName(), name);
        // The header and the table of its elements are whole.
        std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2 + 100);
        EXPECT_EQ(colors->GetProfileFileLocation(name).GetName(), "");
    }
}

TEST_F(ICMColorManagerTest, ConvertsPicturesBetweenNamedProfiles) {
    const auto colors = Start();
    std::uint8_t pixels[] = {10, 10, 10, 128, 128, 128, 250, 250, 250};
    colors->ApplyColorWorld8(CColorWorld(Named("sRGB Profile"), Named("SRGB profile")), pixels, 3);
    for (int i = 0; i < 9; ++i) {
        // Three gray pixels, 10, 128 and 250, go from a profile to itself and may differ by one
        // level of rounding.
        EXPECT_NEAR(pixels[i], i < 3 ? 10 : i < 6 ? 128 : 250, 1);
    }
    std::uint8_t green[] = {0, 255, 0};
    // One of the two profiles is missing, so the pixel stays as it is. The same object is used
    // again below and has to find the file that has arrived in the meantime.
    const CColorWorld missing(Named("AdobeRGB1998"), Named("not there yet"));
    colors->ApplyColorWorld8(missing, green, 1);
    EXPECT_THAT(green, ElementsAre(0, 255, 0));
    std::filesystem::copy(m_folder.Host("data/icc/sRGB Profile.icc"),
                          m_folder.Host("data/icc/not there yet.icc"));
    // A green of 255 could not rise any further; from 200 a rise can be seen.
    green[1] = 200;
    colors->ApplyColorWorld8(missing, green, 1);
    EXPECT_GT(green[1], 200);
}

TEST_F(ICMColorManagerTest, ColoursFollowTheProfilesBehindPlaceholders) {
    const auto colors = Start();
    // The second manager is never told of a change. It must notice by itself that the default
    // behind the placeholder is another one.
    CICMColorManager ofJobs;
    for (CICMColorManager* manager : {colors.get(), &ofJobs}) {
        manager->SetConvert(true);
        manager->SetProfileByName(kProfileInput, "AdobeRGB1998");
        manager->SetRGBProfile(Named(kDefaultRGBKey));
    }
    // Returns the red of a green pixel: 8000 while input and output are both Adobe RGB, below 7000
    // when the output is sRGB.
    const auto convert = [](CICMColorManager& manager) {
        std::uint16_t pixel[] = {8000, 12000, 8000};
        manager.RGBToRGB(kSourceDestination, pixel, 1, kOutRGB);
        return pixel[0];
    };
    colors->SetDefaultProfile(kProfileRGB, "AdobeRGB1998");
    EXPECT_NEAR(convert(*colors), 8000, 1);
    EXPECT_NEAR(convert(ofJobs), 8000, 1);
    colors->SetDefaultProfile(kProfileRGB, "sRGB Profile");
    EXPECT_LT(convert(*colors), 7000);
    EXPECT_LT(convert(ofJobs), 7000);

    const auto show = [&] {
        std::uint8_t pixel[] = {120, 190, 120};
        colors->ApplyColorWorld8(CColorWorld(Named("AdobeRGB1998"), Named(kMonitorProfileKey)), pixel, 1);
        return pixel[0];
    };
    colors->SetMonitorProfile(Named("AdobeRGB1998.icc"));
    EXPECT_NEAR(show(), 120, 1);
    colors->SetMonitorProfile(Named("sRGB Profile.icc"));
    EXPECT_LT(show(), 110);

    // Who only looks at a device's profile doesn't choose it.
    currentDevice = "scanner";
    colors->SetInputProfile(Named(kDeviceProfileKey));
    EXPECT_EQ(colors->GetProfileFileLocation("Device: sRGB Profile").GetName(), "Device: sRGB Profile");
    colors->SelectDevice("Solvane Default", "Scscanner", true);
    // Had the look-up chosen sRGB for the device, input and output would be the same and the red
    // would stay at 8000.
    EXPECT_LT(convert(*colors), 7000);
}

TEST_F(ICMColorManagerTest, ADevicesProfilesLastAndTheNewestCounts) {
    const auto colors = Start();
    currentDevice = "{6BDD1FC6}\\0001";
    // The second argument is the device's name with "Sc" before it, and 0 means success.
    EXPECT_EQ(colors->SelectDevice("Rolvenfax Birch", "Sc{6BDD1FC6}\\0001", true), 0);
    EXPECT_EQ(colors->GetDeviceProfile().GetName(), "Rolvenfax Birch.icm");
    EXPECT_TRUE(IsProfileAssociated("ROLVENFAX birch.icm", currentDevice));
    EXPECT_FALSE(AssociateProfileWithDevice("no such profile", currentDevice));
    EXPECT_TRUE(AssociateProfileWithDevice("sRGB Profile", currentDevice));
    // The profile that was associated last comes first.
    EXPECT_THAT(GetDeviceProfiles(currentDevice), ElementsAre("sRGB Profile.icc", "Rolvenfax Birch.icm"));

    CString name;
    // With false the name is the one that SelectDevice was given, without an ending, and the
    // result is 1. With true it is the first file in the device's list, and the result is 0.
    EXPECT_EQ(colors->GetCurrentDeviceProfileName(name, false), 1);
    EXPECT_EQ(name, "Rolvenfax Birch");
    EXPECT_EQ(colors->GetCurrentDeviceProfileName(name, true), 0);
    EXPECT_EQ(name, "sRGB Profile.icc");

    colors->SetDeviceProfileCaching(true);
    // Called only to fill the cache. The profile is then still returned after the device has lost
    // its associations, until caching is switched off.
    colors->GetDeviceProfile();
    EXPECT_TRUE(DisassociateProfileFromDevice(currentDevice, ""));
    EXPECT_THAT(GetDeviceProfiles(currentDevice), IsEmpty());
    EXPECT_EQ(colors->GetDeviceProfile().GetName(), "sRGB Profile.icc");
    colors->SetDeviceProfileCaching(false);
    EXPECT_EQ(colors->GetDeviceProfile().GetName(), "");
}

TEST_F(ICMColorManagerTest, ALineIsConvertedOnceTheDeviceHasAProfile) {
    const auto colors = Start();
    colors->SetConvert(true);
    colors->SetInputProfile(Named(kDeviceProfileKey));
    colors->SetProfileByName(kProfileRGB, "sRGB Profile");
    std::uint16_t pixel[] = {4000, 12000, 4000};
    // Without a profile for the device the pixel passes unchanged. This must not be remembered as
    // the final answer, since the same settings convert it once SelectDevice has supplied one.
    colors->RGBToRGB(kSourceDestination, pixel, 1, kOutRGB);
    EXPECT_THAT(pixel, ElementsAre(4000, 12000, 4000));
    currentDevice = "scanner";
    colors->SelectDevice("Solvane Default", "Scscanner", true);
    colors->RGBToRGB(kSourceDestination, pixel, 1, kOutRGB);
    EXPECT_LT(pixel[0], 1000);
}

TEST_F(ICMColorManagerTest, ATransformEndsWithEachOfItsProfiles) {
    const auto colors = Start();
    colors->SetConvert(true);
    // From sRGB to Adobe RGB the red of this pixel rises above 8300, and between equal profiles it
    // stays at 8000. Each step below changes one profile and would show the old value if the
    // earlier transform were still in use.
    const auto convert = [&](ColorTarget target) {
        std::uint16_t pixel[] = {8000, 12000, 8000};
        colors->RGBToRGB(target, pixel, 1, kOutRGB);
        return pixel[0];
    };
    colors->SetProfileByName(kProfileRGB, "AdobeRGB1998");
    colors->SetProfileByName(kProfileInput, "sRGB Profile");
    EXPECT_GT(convert(kSourceDestination), 8300);
    colors->SetProfileByName(kProfileInput, "AdobeRGB1998");
    EXPECT_NEAR(convert(kSourceDestination), 8000, 1);

    colors->SetInputProfile(Named(kDeviceProfileKey));
    currentDevice = "first";
    // The input remains the same placeholder for both devices; only the profile behind it changes.
    colors->SelectDevice("sRGB Profile", "Scfirst", true);
    EXPECT_GT(convert(kSourceDestination), 8300);
    currentDevice = "second";
    colors->SelectDevice("AdobeRGB1998", "Scsecond", true);
    EXPECT_NEAR(convert(kSourceDestination), 8000, 1);

    // The display counts as sRGB here, so the Adobe RGB input of the second device loses red.
    EXPECT_LT(convert(kSourceSystem), 7000);
    // The display's profile changes.
    std::filesystem::copy(m_folder.Host("data/icc/AdobeRGB1998.icc"),
                          m_folder.Host("data/icc/sRGB Profile.icc"),
                          std::filesystem::copy_options::overwrite_existing);
    colors->SetMonitorProfile(Named("AdobeRGB1998"));
    EXPECT_NEAR(convert(kSourceSystem), 8000, 1);
}

TEST_F(ICMColorManagerTest, APictureCarriesTheVeryProfileThatItWasConvertedWith) {
    const auto colors = Start();
    colors->SetConvert(true);
    colors->SetProfileByName(kProfileInput, "AdobeRGB1998");
    // The output keeps its name and only the file's content changes, so comparing names would not
    // notice the exchange.
    const auto replaceBy = [&](const char* profile) {
        std::filesystem::copy(m_folder.Host("program/Profiles/") + profile,
                              m_folder.Host("data/icc/Output.icc"),
                              std::filesystem::copy_options::overwrite_existing);
    };
    // The red of a green pixel: 8000 when it stays as it is, less in sRGB.
    const auto expectColours = [&](const char* profile, int lowest, int highest) {
        std::uint16_t pixel[] = {8000, 12000, 8000};
        colors->RGBToRGB(kSourceDestination, pixel, 1, kOutRGB);
        EXPECT_GE(pixel[0], lowest) << profile;
        EXPECT_LE(pixel[0], highest) << profile;
        CStreamMemory embedded;
        colors->FlattenProfileToEmbedEx(embedded, kModeRGB);
        EXPECT_EQ(std::string(embedded.GetBytes().begin(), embedded.GetBytes().end()),
                  m_folder.Read(std::string("program/Profiles/") + profile));
    };
    replaceBy("AdobeRGB1998.icc");
    colors->SetProfileByName(kProfileRGB, "Output");
    {
        // As long as a hold exists, the manager stays with the profile that it has read. Pixels
        // and embedded bytes still agree after the file has been replaced halfway through.
        const CProfileHold hold(colors.get());
        expectColours("AdobeRGB1998.icc", 7999, 8001);
        replaceBy("sRGB Profile.icc");
        expectColours("AdobeRGB1998.icc", 7999, 8001);
    }
    {
        // A new hold reads the file afresh and finds sRGB. Deleting the file then makes no
        // difference until this hold ends as well.
        const CProfileHold hold(colors.get());
        expectColours("sRGB Profile.icc", 0, 7000);
        std::filesystem::remove(m_folder.Host("data/icc/Output.icc"));
        expectColours("sRGB Profile.icc", 0, 7000);
    }
    // Pixels that cannot be converted belong to the input profile.
    const CProfileHold hold(colors.get());
    // The output profile is gone, so the red must be exactly 8000, with no rounding allowed, and
    // the input profile is embedded.
    expectColours("AdobeRGB1998.icc", 8000, 8000);
}

TEST_F(ICMColorManagerTest, AProofShowsAPrintsBlackAsItIs) {
    const auto colors = Start();
    colors->SetConvert(true);
    colors->SetProfileByName(kProfileInput, "AdobeRGB1998");
    colors->SetProfileByName(kProfileCMYK, "Generic CMYK Profile");
    // Of the fourth version, whose perceptual intent would darken the ink to the monitor's own black.
    const cmsHPROFILE monitor = cmsCreate_sRGBProfile();
    // Takes the place of the profile that serves for the display, as no monitor profile has been
    // set.
    cmsSaveProfileToFile(monitor, m_folder.Host("data/icc/sRGB Profile.icc").c_str());
    cmsCloseProfile(monitor);
    std::uint16_t black[3] = {};
    colors->RGBToRGB(kSoftProof, black, 1, kOutCMYK);
    // 1800 is about 11 percent of 16383: the proof shows the printed black as a dark gray rather
    // than as the screen's black.
    EXPECT_GT(black[1], 1800);
}

TEST_F(ICMColorManagerTest, GrayFollowsANewOutputProfile) {
    const auto colors = Start();
    cmsToneCurve* const straight = cmsBuildGamma(nullptr, 1);
    const cmsHPROFILE linear = cmsCreateGrayProfile(cmsD50_xyY(), straight);
    cmsFreeToneCurve(straight);
    cmsSaveProfileToFile(linear, m_folder.Host("data/icc/Linear Gray.icc").c_str());
    cmsCloseProfile(linear);
    colors->SetConvert(true);
    colors->SetProfileByName(kProfileInput, "AdobeRGB1998");
    // One manager converts to both output profiles, so the second call fails if the gray transform
    // of the first is kept.
    const auto convert = [&](const char* profile) {
        colors->SetProfileByName(kProfileGray, profile);
        std::uint16_t gray = 8000;
        colors->GrayToGray(&gray, 1);
        return gray;
    };
    EXPECT_NEAR(convert("Generic Gray Profile"), 8000, 30);
    // The input's gamma of about 2.2 goes to a straight curve, which turns 8000 into roughly 3385.
    EXPECT_NEAR(convert("Linear Gray"), 16383 * std::pow(8000.0 / 16383, 2.2), 60);
}

TEST_F(ICMColorManagerTest, OnlyTheThreadThatLockedTransformsCanUnlockThem) {
    const auto colors = Start();
    // Unlocking without a lock has to do nothing.
    colors->UnlockTransforms();
    colors->LockTransforms();
    std::thread([&] { colors->UnlockTransforms(); }).join();
    // GetConvert needs the same lock and so cannot return while this thread holds it. The timeout
    // proves that the other thread's unlocking had no effect.
    std::future<bool> setting = std::async(std::launch::async, [&] { return colors->GetConvert(); });
    EXPECT_EQ(setting.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    // Has to come before get, which would otherwise wait forever.
    colors->UnlockTransforms();
    EXPECT_FALSE(setting.get());
}

TEST_F(ICMColorManagerTest, TakesTheProfileOfTheMonitorBelowTheWindow) {
    const auto colors = Start();
    const CString path = GetColorDirectory() + "\\AdobeRGB1998.icc";
    // Two monitors side by side, of which only the right one names a profile.
    gMonitorList = {CMonitorInfo(CRect(0, 0, 100, 100), ""), CMonitorInfo(CRect(100, 0, 200, 100), path)};
    EXPECT_FALSE(colors->GetMonitorProfileAt(CXRect(40, 40, 60, 60)));
    EXPECT_FALSE(colors->GetMonitorProfileAt(CXRect(240, 40, 260, 60)));
    // The window covers 20 columns of the left monitor and 80 of the right, so the right one
    // counts.
    EXPECT_TRUE(colors->GetMonitorProfileAt(CXRect(80, 40, 180, 60)));
    // Still mostly on the right monitor, whose profile has already been taken. The result tells of
    // a change, not of a monitor found.
    EXPECT_FALSE(colors->GetMonitorProfileAt(CXRect(90, 40, 180, 60)));
    EXPECT_EQ(colors->GetMonitorProfile().GetName(), "AdobeRGB1998.icc");
    EXPECT_GT(colors->FlattenProfile(nullptr, Named(kMonitorProfileKey)), 0);
    colors->SetProfileByName(kProfileInput, "sRGB Profile");
    EXPECT_TRUE(colors->RebuildDisplayTransforms());
}

// Builds an sRGB profile in memory that differs from others by its description, and returns its
// bytes.
std::string MakeRGBProfile(const std::string& description) {
    const cmsHPROFILE profile = cmsCreate_sRGBProfile();
    cmsMLU* const text = cmsMLUalloc(nullptr, 1);
    cmsMLUsetASCII(text, "en", "US", description.c_str());
    cmsWriteTag(profile, cmsSigProfileDescriptionTag, text);
    cmsMLUfree(text);
    cmsUInt32Number size = 0;
    // The first call, without a buffer, only reports the size; the second fills the string.
    cmsSaveProfileToMem(profile, nullptr, &size);
    std::string bytes(size, '\0');
    cmsSaveProfileToMem(profile, bytes.data(), &size);
    cmsCloseProfile(profile);
    return bytes;
}

TEST_F(ICMColorManagerTest, InstallsAPicturesProfileOnceUnderANameOfItsOwn) {
    Start();
    const std::string shipped = m_folder.Read("data/icc/sRGB Profile.icc");
    // The same bytes are already installed, so the existing file's name comes back and nothing new
    // is written.
    EXPECT_STREQ(FindOrInstallRGBProfile(shipped), "sRGB Profile.icc");

    const std::string profile = MakeRGBProfile("../../Lab: slides");
    // The slashes and the colon become hyphens, which keeps the file inside the profile folder.
    // The second round must find the first one's file instead of adding a numbered copy.
    for (int time = 0; time < 2; ++time)
        EXPECT_STREQ(FindOrInstallRGBProfile(profile), "..-..-Lab- slides.icc");
    EXPECT_EQ(m_folder.Read("data/icc/..-..-Lab- slides.icc"), profile);

    // Two that begin alike, and are too long for a file's name.
    const std::string longName(255, 'n');
    EXPECT_STREQ(FindOrInstallRGBProfile(MakeRGBProfile(longName)),
                 (longName.substr(0, 200) + ".icc").c_str());
    // 254 letters are cut to the same 200 as the 255 before them. The profiles differ, so the
    // second one gets a number.
    EXPECT_STREQ(FindOrInstallRGBProfile(MakeRGBProfile(longName.substr(1))),
                 (longName.substr(0, 200) + " 2.icc").c_str());

    EXPECT_STREQ(FindOrInstallRGBProfile("no profile"), "");
}

TEST_F(ICMColorManagerTest, AGrayPicturesProfileComesBackWithIt) {
    const auto colors = Start();
    cmsToneCurve* const dark = cmsBuildGamma(nullptr, 1.4);
    const cmsHPROFILE made = cmsCreateGrayProfile(cmsD50_xyY(), dark);
    cmsFreeToneCurve(dark);
    cmsSaveProfileToFile(made, m_folder.Host("own.icc").c_str());
    cmsCloseProfile(made);
    const std::string own = m_folder.Read("own.icc");

    // Gray profiles are accepted too, and a second call finds the same file again.
    const CString name = FindOrInstallRGBProfile(own);
    EXPECT_FALSE(name.IsEmpty());
    EXPECT_EQ(FindOrInstallRGBProfile(own), name);
    colors->SetProfileByName(kProfileInput, name.String());
    CStreamMemory embedded;
    colors->FlattenProfileToEmbedEx(embedded, kModeGray);
    // The picture's own profile is embedded byte for byte, not a gray profile fitted to it.
    EXPECT_EQ(std::string(embedded.GetBytes().begin(), embedded.GetBytes().end()), own);
    // The screen shows the same tones.
    std::uint16_t pixel[] = {6000, 6000, 6000};
    colors->RGBToRGB(kSourceSystem, pixel, 1, kOutRGB);
    const double brightness = std::pow(6000.0 / 16383, 1.4);
    // The profile's gamma of 1.4 makes 6000 a brightness of about 0.245, and the sRGB curve turns
    // that into a level near 8719 for all three colours.
    const double shown = 1.055 * std::pow(brightness, 1 / 2.4) - 0.055;
    for (const std::uint16_t level : pixel) {
        EXPECT_NEAR(level, 16383 * shown, 40);
    }
}

}  // namespace
